#include "platform/waitable.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <optional>
#include <vector>

#include "platform/native_error.h"

namespace oxu::platform {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::size_t kNobody = static_cast<std::size_t>(-1);

std::optional<Clock::time_point> DeadlineAfter(std::uint32_t milliseconds) {
  if (milliseconds == kForever) return std::nullopt;
  return Clock::now() + std::chrono::milliseconds(milliseconds);
}

}  // namespace

// A thread that waits. Whoever claims it first ends its wait; all others keep their signals.
//
// Its own lock is taken inside the lock of a thing, never the other way round.
struct Waitable::Waiter {
  std::mutex mutex;
  std::condition_variable woken;
  std::size_t winner = kNobody;
  int wake_descriptor = -1;  // in place of `woken` when the thread polls

  bool Claim(std::size_t index) {
    const std::lock_guard guard(mutex);
    if (winner != kNobody) return false;
    winner = index;
    if (wake_descriptor < 0) {
      woken.notify_one();
    } else {
      eventfd_write(wake_descriptor, 1);
    }
    return true;
  }

  // Claims the thread for `time_up` unless someone else was faster. Answers who has it.
  std::size_t Settle(std::size_t time_up) {
    const std::lock_guard guard(mutex);
    if (winner == kNobody) winner = time_up;
    return winner;
  }

  std::size_t Sleep(std::optional<Clock::time_point> deadline, std::size_t time_up) {
    std::unique_lock lock(mutex);
    const auto claimed = [this] { return winner != kNobody; };
    if (!deadline) {
      woken.wait(lock, claimed);
    } else if (!woken.wait_until(lock, *deadline, claimed)) {
      winner = time_up;
    }
    return winner;
  }

  // The same for a thread that also waits for descriptors.
  std::size_t Poll(std::span<const Place> places, std::optional<Clock::time_point> deadline);
};

// A waiting thread's place in the queue of one thing.
struct Waitable::Place {
  Waitable* thing = nullptr;
  Waiter* waiter = nullptr;
  std::size_t index = 0;
  bool queued = false;
  Place* before = nullptr;
  Place* after = nullptr;

  // With the thing's lock held.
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

std::size_t Waitable::Waiter::Poll(std::span<const Place> places,
                                   std::optional<Clock::time_point> deadline) {
  std::vector<pollfd> polled;
  std::vector<std::size_t> indices;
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
      return Settle(places.size());
    }
    if (deadline && Clock::now() >= *deadline) return Settle(places.size());
  }
}

bool Waitable::Give(std::uint32_t count, std::uint32_t limit) {
  const std::lock_guard guard(mutex_);
  if (count_ > limit || count > limit - count_) return false;
  while (first_ && count > 0) {
    Place* place = first_;
    place->Leave();
    if (place->waiter->Claim(place->index) && signal_ == Signal::kUsedUp) --count;
  }
  count_ += count;
  return true;
}

void Waitable::Clear() {
  const std::lock_guard guard(mutex_);
  count_ = 0;
}

Error Waitable::WaitIn(std::span<Place> places, std::size_t* which, std::uint32_t milliseconds) {
  const auto deadline = DeadlineAfter(milliseconds);
  const std::size_t time_up = places.size();
  Waiter waiter;
  std::size_t descriptors = 0;
  for (const Place& place : places) descriptors += place.thing->descriptor_ >= 0;
  if (descriptors > 0 && descriptors < places.size()) {
    waiter.wake_descriptor = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (waiter.wake_descriptor < 0) return LastError().number();
  }

  std::size_t winner = kNobody;
  for (std::size_t i = 0; i < places.size() && winner == kNobody; ++i) {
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

  // Whoever ended the wait still holds the lock of its thing while it touches `waiter`.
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

}  // namespace oxu::platform
