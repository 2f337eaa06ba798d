// Threads of the system, and what the calling one is told about itself.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "platform/threads/waitable.h"

namespace oxu::platform {

// Holds one running thread, or none. Signals sent to the process never run on these threads: they
// are left to the host's own. A process forked by one takes them again; what is started otherwise
// inherits the block.
class Thread {
 public:
  Thread() = default;
  Thread(Thread&&) noexcept = default;
  // Detaches the thread that was held.
  Thread& operator=(Thread&& other) noexcept;
  ~Thread() { Detach(); }

  // Runs `procedure()` on a new thread, which is held in place of the former one. The procedure
  // must not raise. It is destroyed once: on the new thread when it has run, or here when the
  // thread can't be started.
  template <class Procedure>
  Error Start(Procedure procedure) {
    auto task = std::make_unique<TaskOf<Procedure>>(std::move(procedure));
    return StartTask(std::move(task));
  }

  // False in a forked process, which has none of its parent's threads.
  bool held() const;

  // The system's id of the thread, as CurrentThreadId answers on it; 0 when none is held.
  std::uint32_t id() const;

  // Waits until the thread has ended and lets go of it. False when the time was up: the thread is
  // still held then. On the thread itself, which can't wait for its own end, it detaches.
  bool Join(std::uint32_t milliseconds = kForever);

  // Lets go of the thread, which runs on.
  void Detach();

  // Signalled, for good, when the procedure has run. Outlives the holder. Null when none is held.
  std::shared_ptr<Waitable> end() const;

 private:
  struct Task {
    virtual ~Task() = default;
    virtual void Run() = 0;
  };
  template <class Procedure>
  struct TaskOf final : Task {
    explicit TaskOf(Procedure&& p) : procedure(std::move(p)) {}
    void Run() override { procedure(); }
    Procedure procedure;
  };
  struct State;

  Error StartTask(std::unique_ptr<Task> task);
  static void* Main(void* start);

  std::shared_ptr<State> state_;
};

std::uint32_t CurrentThreadId();

// The system keeps at most 15 bytes of a name; a longer one is cut between two characters.
void SetCurrentThreadName(std::string_view name);
std::string CurrentThreadName();

// The nice value of the calling thread: -20 (served first) to 19.
int CurrentThreadNiceValue();

// 0 very low (idle), 1 low, 2 normal, 3 high. None when the system does not tell.
std::optional<std::uint32_t> CurrentThreadIoPriority();

// For a thread of this process by its id; 0 is the calling one. Without the privilege, a nice value
// can be raised but not lowered again.
Error SetThreadNiceValue(std::uint32_t thread, int nice_value);
Error SetThreadIoPriority(std::uint32_t thread, std::uint32_t priority);

void SleepFor(std::uint32_t milliseconds);
void YieldThread();

// Tells the processor that the thread spins.
inline void PauseProcessor() {
#if defined(__x86_64__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

}  // namespace oxu::platform
