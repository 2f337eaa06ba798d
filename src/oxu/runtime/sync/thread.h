// The module's threads. Start each of them with one of these: the module counts them as living
// objects, and what dies on them dies safely (teardown.h).
//
//   Thread thread([this] { Loop(); });
//   JoiningThread thread([this](CancellationToken stop) { while (!stop.IsStopRequested()) Step();
//   });
//
// A holder's end waits for its thread. On that very thread, which can't wait for itself, it only
// lets go. What a thread runs must not raise.
#pragma once

#include <concepts>
#include <cstdint>
#include <type_traits>
#include <utility>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/process/live_objects.h"
#include "oxu/runtime/sync/cancellation.h"
#include "oxu/runtime/sync/scoped_handle.h"
#include "oxu/runtime/sync/teardown.h"

namespace oxu {

// What a thread runs, when it is an object.
struct ThreadProcedure {
  virtual std::uint32_t Run() = 0;
  virtual void Destroy() = 0;  // called once, also when the thread can't be started

 protected:
  ~ThreadProcedure() = default;
};

class Thread {
 public:
  Thread() = default;

  // Runs `function()` on a new thread, on which the function is destroyed too. Raises
  // ResultCodeException when the system has no thread to give.
  template <std::invocable Function>
  requires(!std::is_same_v<Function, Thread>) explicit Thread(Function function) {
    ThrowIfFailed(Run(std::move(function)));
  }

  Thread(Thread&&) noexcept = default;
  // Waits for the thread that it held.
  Thread& operator=(Thread&& other) noexcept;
  ~Thread() { Join(); }

  // Runs the procedure on a new thread, held in place of the former one, which runs on.
  result_t Start(ThreadProcedure* procedure);

  bool Joinable() const { return thread_.held(); }
  void Join() noexcept;

  std::uint32_t id() const { return thread_.id(); }

  // Signalled when the thread has done its work.
  ScopedHandle end() const { return ScopedHandle(thread_.end()); }

 private:
  template <class Function>
  platform::Error Run(Function function) {
    return thread_.Start([function = std::move(function)]() mutable {
      const LiveObject alive;
      const ModuleThreadScope scope;
      Function own = std::move(function);
      own();
    });
  }

  static void ThrowIfFailed(platform::Error error);

  platform::Thread thread_;
};

// A thread with a source of its own, which is asked to stop before it is waited for.
class JoiningThread {
 public:
  JoiningThread() = default;

  // Runs `function(token)`, else like Thread.
  template <std::invocable<CancellationToken> Function>
  explicit JoiningThread(Function function)
      : source_(CancellationSource()),
        thread_([stop = source_.GetToken(), function = std::move(function)]() mutable {
          function(std::move(stop));
        }) {}

  JoiningThread(JoiningThread&&) noexcept = default;
  // Stops and awaits the thread that it held.
  JoiningThread& operator=(JoiningThread&& other) noexcept;
  ~JoiningThread() { StopAndJoin(); }

  bool Joinable() const { return thread_.Joinable(); }
  void RequestStop() noexcept { source_.RequestStop(); }
  void Join() noexcept { thread_.Join(); }

  std::uint32_t id() const { return thread_.id(); }

 private:
  void StopAndJoin() noexcept;

  CancellationSource source_{nullptr};
  Thread thread_;
};

// The system shows the first 15 bytes of the name.
void SetCurrentThreadDescription(wstring_view_t name);

}  // namespace oxu
