#include "platform/threads/thread.h"

#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <ctime>

#include "platform/errors/native_error.h"
#include "platform/process/forks.h"
#include "platform/process/identity.h"
#include "platform/threads/event.h"
#include "platform/threads/lasting_priorities.h"
#include "platform/threads/signals_blocked.h"

namespace oxu::platform {
namespace {

constexpr int kOneThread = 1;  // whose I/O priority is meant

void RiseFromTheLowest(const LastingPriorities& lasting) {
  constexpr int kLowestNiceValue = 19;
  if (lasting.nice_value && CurrentThreadNiceValue() == kLowestNiceValue) {
    (void)SetThreadNiceValue(CurrentThreadId(), *lasting.nice_value);
  }
  if (lasting.io && CurrentThreadIoPriority() == 0u) {
    syscall(SYS_ioprio_set, kOneThread, 0, *lasting.io);
  }
}

}  // namespace

// Shared by the holder and the running thread.
struct Thread::State {
  pthread_t handle{};
  const std::uint32_t process = Generation();
  std::atomic<std::uint32_t> id{0};  // 0 until the thread runs
  std::unique_ptr<Task> task;
  const LastingPriorities of_creator = OwnLastingPriorities();
  Event ended{Event::kManualReset};
};

void* Thread::Main(void* start) {
  const std::unique_ptr<std::shared_ptr<State>> owned(static_cast<std::shared_ptr<State>*>(start));
  State& state = **owned;
  // Also when the task ends the thread by itself.
  const struct End {
    State& state;
    ~End() {
      state.task.reset();
      state.ended.Set();
    }
  } end{state};
  ThisThread().is_own = true;
  RiseFromTheLowest(state.of_creator);
  state.id = CurrentThreadId();
  state.id.notify_all();
  state.task->Run();
  return nullptr;
}

Error Thread::StartTask(std::unique_ptr<Task> task) {
  auto state = std::make_shared<State>();
  state->task = std::move(task);
  auto start = std::make_unique<std::shared_ptr<State>>(state);
  {
    // A new thread takes over its creator's signal mask and user.
    const SignalsBlocked mask({SIGPROF});
    const ActAsProcess user;
    const int failure = pthread_create(&state->handle, nullptr, &Thread::Main, start.get());
    if (failure == EAGAIN) return kInsufficientResources;
    if (failure != 0) return TranslateErrno(failure);
  }
  (void)start.release();  // the new thread's
  Detach();
  state_ = std::move(state);
  return kNoError;
}

Thread& Thread::operator=(Thread&& other) noexcept {
  if (this != &other) {
    Detach();
    state_ = std::move(other.state_);
  }
  return *this;
}

bool Thread::held() const { return state_ && state_->process == Generation(); }

std::uint32_t Thread::id() const {
  if (!held()) return 0;
  state_->id.wait(0);
  return state_->id;
}

bool Thread::Join(std::uint32_t milliseconds) {
  if (!held()) return true;
  if (pthread_equal(state_->handle, pthread_self())) {
    Detach();
    return true;
  }
  if (!state_->ended.Wait(milliseconds)) return false;
  pthread_join(state_->handle, nullptr);
  state_.reset();
  return true;
}

void Thread::Detach() {
  if (!held()) return;
  pthread_detach(state_->handle);
  state_.reset();
}

std::shared_ptr<Waitable> Thread::end() const {
  if (!held()) return nullptr;
  return {state_, &state_->ended};
}

std::uint32_t CurrentThreadId() {
  std::uint32_t& id = ThisThread().id;
  if (id == 0) id = static_cast<std::uint32_t>(gettid());
  return id;
}

void SetCurrentThreadName(std::string_view name) {
  constexpr std::size_t kLongest = 15;
  if (name.size() > kLongest) {
    std::size_t end = kLongest;
    while (end > 0 && (name[end] & 0xC0) == 0x80) --end;
    name = name.substr(0, end);
  }
  pthread_setname_np(pthread_self(), std::string(name).c_str());
}

std::string CurrentThreadName() {
  char name[16] = "";
  pthread_getname_np(pthread_self(), name, sizeof name);
  return name;
}

LastingPriorities& OwnLastingPriorities() {
  thread_local constinit LastingPriorities priorities;
  return priorities;
}

int CurrentThreadNiceValue() {
  // Linux keeps a nice value for each thread; -1 may be one, so there is no telling a failure,
  // which can't occur for the calling thread.
  return getpriority(PRIO_PROCESS, CurrentThreadId());
}

std::optional<std::uint32_t> CurrentThreadIoPriority() {
  const long priority = syscall(SYS_ioprio_get, kOneThread, 0);
  if (priority < 0) return std::nullopt;
  const long scheduling_class = priority >> 13;
  const long level = priority & 7;  // 0 is served first
  switch (scheduling_class) {
    case 1:
      return 3;  // real time
    case 2:
      return level < 4 ? 3 : level == 4 ? 2 : 1;
    case 3:
      return 0;  // only when nobody else asks
  }
  return 2;  // none set: the system derives it
}

Error SetThreadNiceValue(std::uint32_t thread, int nice_value) {
  return setpriority(PRIO_PROCESS, thread, nice_value) == 0 ? kNoError : TranslateErrno(errno);
}

Error SetThreadIoPriority(std::uint32_t thread, std::uint32_t priority) {
  // The idle class, and three levels of the ordinary one: no change among them needs a privilege.
  constexpr int kNative[] = {3 << 13, 2 << 13 | 7, 2 << 13 | 4, 2 << 13};
  if (priority >= std::size(kNative)) return TranslateErrno(EINVAL);
  const long result = syscall(SYS_ioprio_set, kOneThread, thread, kNative[priority]);
  return result == 0 ? kNoError : TranslateErrno(errno);
}

void SleepFor(std::uint32_t milliseconds) {
  timespec left{static_cast<time_t>(milliseconds / 1000),
                static_cast<long>(milliseconds % 1000) * 1'000'000};
  while (clock_nanosleep(CLOCK_MONOTONIC, 0, &left, &left) == EINTR) {
  }
}

void YieldThread() { sched_yield(); }

}  // namespace oxu::platform
