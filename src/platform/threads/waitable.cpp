#include "platform/threads/waitable.h"

#include <fcntl.h>
#include <linux/futex.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <optional>
#include <vector>

#include "platform/errors/native_error.h"

namespace oxu::platform {
namespace {

using Clock = std::chrono::steady_clock;  // the system's monotonic one

constexpr std::uint32_t kNobody = 0xFFFFFFFF;

std::optional<Clock::time_point> DeadlineAfter(std::uint32_t milliseconds) {
  if (milliseconds == kForever) return std::nullopt;
  return Clock::now() + std::chrono::milliseconds(milliseconds);
}

}  // namespace

// A thread that waits. Whoever claims it first ends its wait; all others keep their signals.
struct Waitable::Waiter {
  std::atomic<std::uint32_t> winner = kNobody;  // the index of the thing that ended the wait
  int wake_descriptor = -1;                     // set when the thread polls

  // Needs the lock of the thing. A thread that sleeps is left for Wake.
  bool Claim(std::uint32_t index) {
    std::uint32_t nobody = kNobody;
    if (!winner.compare_exchange_strong(nobody, index)) return false;
    if (wake_descriptor >= 0) eventfd_write(wake_descriptor, 1);
    return true;
  }

  // Needs no lock, so that the thread doesn't wake up only to wait for that. It may be gone
  // already: the system takes the address for a name, and whatever else sleeps there looks again.
  static void Wake(Waiter* waiter) {
    syscall(SYS_futex, &waiter->winner, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
  }

  // Claims the thread for `index` unless someone else was faster. Answers who has it.
  std::uint32_t Settle(std::uint32_t index) {
    std::uint32_t winning = kNobody;
    return winner.compare_exchange_strong(winning, index) ? index : winning;
  }

  std::uint32_t Sleep(std::optional<Clock::time_point> deadline, std::uint32_t time_up) {
    timespec until{};
    if (deadline) {
      const auto since_start = std::chrono::nanoseconds(deadline->time_since_epoch()).count();
      until = {static_cast<time_t>(since_start / 1'000'000'000),
               static_cast<long>(since_start % 1'000'000'000)};
    }
    while (winner == kNobody) {
      const long woken = syscall(SYS_futex, &winner, FUTEX_WAIT_BITSET_PRIVATE, kNobody,
                                 deadline ? &until : nullptr, nullptr, FUTEX_BITSET_MATCH_ANY);
      if (woken != 0 && errno == ETIMEDOUT) return Settle(time_up);
    }
    return winner;
  }

  // The same for a thread that also waits for descriptors.
  std::uint32_t Poll(std::span<const Place> places, std::optional<Clock::time_point> deadline);
};

// A waiting thread's place in the queue of one thing.
struct Waitable::Place {
  Waitable* thing = nullptr;
  Waiter* waiter = nullptr;
  std::uint32_t index = 0;
  bool queued = false;
  Place* before = nullptr;
  Place* after = nullptr;

  // These need the thing's lock.
  void Enter() {
    before = thing->last_;
    (before ? before->after : thing->first_) = this;
    thing->last_ = this;
    queued = true;
  }
  void Leave() {
    (before ? before->after : thing->first_) = after;
    (after ? after->before : thing->last_) = before;
    queued = false;
  }
};

std::uint32_t Waitable::Waiter::Poll(std::span<const Place> places,
                                     std::optional<Clock::time_point> deadline) {
  const auto time_up = static_cast<std::uint32_t>(places.size());
  std::vector<pollfd> polled;
  std::vector<std::uint32_t> indices;
  for (const Place& place : places) {
    if (place.thing->descriptor_ < 0) continue;
    polled.push_back({place.thing->descriptor_, POLLIN, 0});
    indices.push_back(place.index);
  }
  polled.push_back({wake_descriptor, POLLIN, 0});  // poll ignores it when it is -1

  for (;;) {
    int limit = -1;
    if (deadline) {
      const auto left = std::chrono::ceil<std::chrono::milliseconds>(*deadline - Clock::now());
      limit = static_cast<int>(std::clamp<std::int64_t>(left.count(), 0, 1'000'000));
    }
    const int ready = poll(polled.data(), polled.size(), limit);
    if (ready > 0) {
      for (std::size_t i = 0; i < indices.size(); ++i) {
        if (polled[i].revents != 0) return Settle(indices[i]);
      }
      return Settle(time_up);
    }
    if (deadline && Clock::now() >= *deadline) return Settle(time_up);
  }
}

bool Waitable::Give(std::uint32_t count, std::uint32_t limit) {
  std::unique_lock lock(mutex_);
  if (count_ > limit || count > limit - count_) return false;
  Waiter* claimed = nullptr;
  while (first_ && count > 0) {
    Place* const place = first_;
    place->Leave();
    if (!place->waiter->Claim(place->index)) continue;
    if (signal_ == Signal::kUsedUp) --count;
    if (claimed) Waiter::Wake(claimed);
    claimed = place->waiter;
  }
  count_ += count;
  lock.unlock();
  if (claimed) Waiter::Wake(claimed);
  return true;
}

void Waitable::Clear() {
  const std::lock_guard guard(mutex_);
  count_ = 0;
}

Error Waitable::WaitIn(std::span<Place> places, std::size_t* which, std::uint32_t milliseconds) {
  const auto deadline = DeadlineAfter(milliseconds);
  const auto time_up = static_cast<std::uint32_t>(places.size());
  Waiter waiter;
  std::size_t descriptors = 0;
  for (const Place& place : places) descriptors += place.thing->descriptor_ >= 0;
  if (milliseconds > 0 && descriptors > 0 && descriptors < places.size()) {
    waiter.wake_descriptor = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (waiter.wake_descriptor < 0) return LastError().number();
  }

  std::uint32_t winner = kNobody;
  for (std::uint32_t i = 0; i < time_up && winner == kNobody; ++i) {
    Place& place = places[i];
    place.waiter = &waiter;
    place.index = i;
    Waitable& thing = *place.thing;
    if (thing.descriptor_ >= 0) {
      pollfd polled{thing.descriptor_, POLLIN, 0};
      if (poll(&polled, 1, 0) > 0) winner = waiter.Settle(i);
      continue;
    }
    const std::lock_guard guard(thing.mutex_);
    if (thing.count_ == 0) {
      place.Enter();
      continue;
    }
    winner = waiter.Settle(i);
    if (winner == i && thing.signal_ == Signal::kUsedUp) --thing.count_;
  }

  if (winner == kNobody) {
    winner = milliseconds == 0 ? waiter.Settle(time_up)
             : descriptors > 0 ? waiter.Poll(places, deadline)
                               : waiter.Sleep(deadline, time_up);
  }

  // Whoever ended the wait may still hold the lock of its thing and use `waiter`.
  for (Place& place : places) {
    if (!place.waiter || place.thing->descriptor_ >= 0) continue;
    const std::lock_guard guard(place.thing->mutex_);
    if (place.queued) place.Leave();
  }
  if (waiter.wake_descriptor >= 0) close(waiter.wake_descriptor);

  if (winner == time_up) return kTimeout;
  *which = winner;
  return kNoError;
}

bool Waitable::Wait(std::uint32_t milliseconds) {
  if (descriptor_ < 0) {
    const std::lock_guard guard(mutex_);
    if (count_ > 0) {
      if (signal_ == Signal::kUsedUp) --count_;
      return true;
    }
    if (milliseconds == 0) return false;
  }
  Place place{this};
  std::size_t which;
  return WaitIn({&place, 1}, &which, milliseconds) == kNoError;
}

Error WaitForAny(std::span<Waitable* const> things, std::size_t* which,
                 std::uint32_t milliseconds) {
  std::vector<Waitable::Place> places(things.size());
  for (std::size_t i = 0; i < things.size(); ++i) places[i].thing = things[i];
  return Waitable::WaitIn(places, which, milliseconds);
}

bool Descriptor::IsOpen() const { return fcntl(descriptor(), F_GETFD) != -1; }

}  // namespace oxu::platform
