// The one header that knows the task library. It makes Task a coroutine type:
//
//   Task<Answer> Client::Ask(Question question, CancellationToken stop) {
//     const auto self = shared_from_this();
//     const Address address = co_await resolver_->Resolve(question.host, stop);   // any Task
//     const auto [error, count] = co_await socket_.async_send_to(..., kAwait);    // await_asio.h
//     co_return co_await ReadAnswer();                                            // step.h
//   }
//
//   Task<Answer> answer = RunOn(*io, [=] { return client->Ask(question, stop); });  // any thread
//
// - A coroutine starts at once, on the thread that calls it. One that awaits a task on an I/O
//   thread goes on there, in a turn of its own: never inside the call that completed the task.
// - What it raises fails its task, and is raised again by co_await or get(). A task that the
//   library has cancelled raises eCancelled. Any task may be dropped, also a failed one.
// - Its task ends after its variables and parameters are gone.
// - It outlives its call, so it takes parameters by value and holds on to its object. The captures
//   of a lambda are not kept: give such a lambda to RunOn, which keeps it.
// - Results must be copyable and have a default constructor.
//
// g++ 12 miscompiles co_await inside `?:` and in the conditions of `if` and `while`, and destroys
// twice an aggregate or lambda that is made in the operand of co_await. Give each co_await a
// statement of its own, and such arguments a name.
#pragma once

#ifdef PPLXTASKS_H
#error "Include this header in place of the task library's, and before those of cpprest"
#endif
// The library's own answer to a failure that nobody has looked at is to end the process.
#define _REPORT_PPLTASK_UNOBSERVED_EXCEPTION() static_cast<void>(0)
#define _TURN_OFF_PLATFORM_STRING  // a macro named U

#include <atomic>
#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

#include <pplx/pplxtasks.h>

#include <oxu/runtime/exception.h>
#include <oxu/threading/task.h>

#include "oxu/runtime/sync/cancellation.h"
#include "oxu/runtime/sync/insist.h"
#include "oxu/threading/io_context/io_context_provider.h"
#include "oxu/threading/io_context/step.h"

namespace oxu {

using TaskScheduler = std::shared_ptr<pplx::scheduler_interface>;

// The other end of a task, for results that come through a callback. Copies stand for the same
// one, on any thread. The first outcome counts; when the last copy goes without one, the task is
// cancelled.
template <class Result = void>
class Completion {
 public:
  // The task's continuations run on the calling I/O thread; without one, where it is completed.
  Completion() : Completion(CurrentIoScheduler()) {}
  explicit Completion(IIoContextProvider& io) : Completion(io.GetWeakScheduler()) {}
  explicit Completion(const TaskScheduler& scheduler)
      : state_(std::make_shared<State>(scheduler)) {}

  Task<Result> GetTask() const { return state_->task; }
  bool IsDone() const { return state_->done; }

  // Both answer whether this was the first outcome.
  template <class... Value>
  bool Set(const Value&... value) const {
    const auto state = state_;  // a continuation may destroy this copy
    if (state->done.exchange(true)) return false;
    // An event that has no memory left to pass on its value would forget the task.
    if constexpr (std::is_void_v<Result>) {
      state->task._GetImpl()->_FinalizeAndRunContinuations({});
    } else {
      Insist([&] { state->task._GetImpl()->_FinalizeAndRunContinuations(value...); });
    }
    return true;
  }
  bool Fail(const std::exception_ptr& error) const {
    const auto state = state_;
    if (state->done.exchange(true)) return false;
    state->Cancel([&] { state->event.set_exception(error); });
    return true;
  }
  bool Fail(result_t code, SourcePosition at = SourcePosition::Here()) const {
    return Fail(std::make_exception_ptr(ResultCodeException(code, at)));
  }

 private:
  struct State {
    explicit State(const TaskScheduler& scheduler)
        : task(event, scheduler ? pplx::task_options(scheduler) : pplx::task_options()) {}
    ~State() {
      if (!done) Cancel([this] { event._Cancel(); });
    }

    template <class Function>
    void Cancel(const Function& cancel) {
      Insist(cancel);
      task._GetImpl()->_RunTaskContinuations();  // which that leaves out when it has no memory
    }

    pplx::task_completion_event<Result> event;
    Task<Result> task;
    std::atomic<bool> done = false;
  };

  std::shared_ptr<State> state_;
};

// Tasks that have ended already.
inline Task<> ReadyTask() {
  const Completion<> completion;
  completion.Set();
  return completion.GetTask();
}
template <class Result>
Task<Result> ReadyTask(Result result) {
  const Completion<Result> completion;
  completion.Set(std::move(result));
  return completion.GetTask();
}
template <class Result = void>
Task<Result> FailedTask(std::exception_ptr error) {
  const Completion<Result> completion;
  completion.Fail(std::move(error));
  return completion.GetTask();
}
template <class Result = void>
Task<Result> FailedTask(result_t code, SourcePosition at = SourcePosition::Here()) {
  return FailedTask<Result>(std::make_exception_ptr(ResultCodeException(code, at)));
}

// Waits for the task, on no I/O thread unless it has ended, and gives its result or raises its
// failure.
template <class Result>
Result GetResult(const Task<Result>& task) {
  try {
    return task.get();
  } catch (const pplx::task_canceled&) {
    throw ResultCodeException(eCancelled);
  }
}

// Calls `function(task)`, which must not raise, when the task has ended: on the thread that ends it
// or at once.
template <class Result, class Function>
void WhenEnded(const Task<Result>& task, Function function) {
  // The library copies a continuation before it calls it. That takes no memory when it is as small
  // as a pointer and answers something.
  auto kept = std::make_unique<Function>(std::move(function));
  task.then(
      [function = kept.get()](Task<Result> ended) noexcept {
        (*std::unique_ptr<Function>(function))(std::move(ended));
        return true;
      },
      pplx::task_options(pplx::get_ambient_scheduler()));
  kept.release();
}

namespace detail {

inline void Resume(void* coroutine) { std::coroutine_handle<>::from_address(coroutine).resume(); }

template <class Result>
void PassOn(const Task<Result>& ended, const Completion<Result>& completion) {
  try {
    if constexpr (std::is_void_v<Result>) {
      GetResult(ended);
      completion.Set();
    } else {
      completion.Set(GetResult(ended));
    }
  } catch (...) {
    completion.Fail(std::current_exception());
  }
}

template <class Result>
class TaskAwaiter {
 public:
  explicit TaskAwaiter(Task<Result> task) : task_(std::move(task)) {}

  // The library's is_done() reads without a lock what another thread may be writing.
  bool await_ready() const noexcept { return false; }
  bool await_suspend(std::coroutine_handle<> coroutine) {
    // Who goes on takes the task for ended, and what it uses for his own again.
    Insist([&] {
      WhenEnded(task_, [this, coroutine, home = CurrentIoScheduler()](const Task<Result>&) {
        if (!Arrive()) return;
        if (home) return home->schedule(Resume, coroutine.address());
        coroutine.resume();
      });
    });
    return !Arrive();
  }
  Result await_resume() const { return GetResult(task_); }

 private:
  // Of the suspension and the task's end, true for the later one: that goes on. So a loop over
  // tasks that have ended needs no stack.
  bool Arrive() { return arrived_.exchange(true, std::memory_order_acq_rel); }

  Task<Result> task_;
  std::atomic<bool> arrived_ = false;
};

template <class Result>
class TaskPromise : public Outcome<Result> {
 public:
  struct Complete : std::suspend_always {
    void await_suspend(std::coroutine_handle<TaskPromise> coroutine) noexcept {
      const Completion<Result> completion = std::move(coroutine.promise().completion_);
      Outcome<Result> outcome = std::move(coroutine.promise());
      coroutine.destroy();
      if (outcome.error) {
        completion.Fail(std::move(outcome.error));
      } else if constexpr (std::is_void_v<Result>) {
        completion.Set();
      } else {
        completion.Set(std::move(*outcome.value));
      }
    }
  };

  TaskPromise() {}  // no aggregate: it would be made from the coroutine's arguments
  // A coroutine whose first parameter is a Completion ends the task of that.
  template <class... Others>
  explicit TaskPromise(const Completion<Result>& completion, const Others&...)
      : completion_(completion) {}

  Task<Result> get_return_object() { return completion_.GetTask(); }
  std::suspend_never initial_suspend() noexcept { return {}; }
  Complete final_suspend() noexcept { return {}; }

 private:
  Completion<Result> completion_;
};

template <class Awaitable>
struct ResultOf;
template <class Result>
struct ResultOf<Task<Result>> : std::type_identity<Result> {};
template <class Result>
struct ResultOf<Step<Result>> : std::type_identity<Result> {};

}  // namespace detail
}  // namespace oxu

template <class Result, class... Arguments>
struct std::coroutine_traits<pplx::task<Result>, Arguments...> {
  using promise_type = oxu::detail::TaskPromise<Result>;
};

namespace pplx {

template <class Result>
oxu::detail::TaskAwaiter<Result> operator co_await(task<Result> awaited) {
  return oxu::detail::TaskAwaiter<Result>(std::move(awaited));
}

}  // namespace pplx

namespace oxu {

// `co_await ResumeOn(io)` goes on in a new turn of that thread: from another thread to get there,
// and on it to let others have their turn. Not for a Step to change threads with.
class ResumeOn : public std::suspend_always {
 public:
  explicit ResumeOn(IIoContextProvider& io) : scheduler_(io.GetWeakScheduler()) {}

  void await_suspend(std::coroutine_handle<> coroutine) {
    const TaskScheduler scheduler = std::move(scheduler_);  // this object may be gone at once
    scheduler->schedule(detail::Resume, coroutine.address());
  }

 private:
  TaskScheduler scheduler_;
};

namespace detail {

template <class Result, class Function>
Task<Result> CallOn(Completion<Result>, IIoContextProvider& io, Function function) {
  co_await ResumeOn(io);
  co_return co_await function();
}

}  // namespace detail

// The way in from other threads: calls `function`, which gives a Task or a Step, in a new turn of
// the I/O thread, and keeps it until that has ended.
template <class Function,
          class Result = typename detail::ResultOf<std::invoke_result_t<Function&>>::type>
Task<Result> RunOn(IIoContextProvider& io, Function function) {
  return detail::CallOn(Completion<Result>(io), io, std::move(function));
}

// What runs beside its caller on the I/O thread, for a fraction of a Task's price: it starts at
// once, and may be dropped, or awaited once. As with a Task, who waits for it goes on in a turn of
// his own.
template <class Result = void>
class Branch {
 public:
  struct promise_type;
  using Handle = std::coroutine_handle<promise_type>;

  struct promise_type : detail::Outcome<Result> {
    struct End : std::suspend_always {
      void await_suspend(Handle branch) noexcept {
        promise_type& promise = branch.promise();
        promise.has_ended = true;
        if (promise.is_dropped) return branch.destroy();
        if (promise.caller) promise.home->schedule(detail::Resume, promise.caller.address());
      }
    };

    Branch get_return_object() { return Branch(Handle::from_promise(*this)); }
    std::suspend_never initial_suspend() noexcept { return {}; }
    End final_suspend() noexcept { return {}; }

    bool has_ended = false;
    bool is_dropped = false;
    std::coroutine_handle<> caller;  // once it waits
    TaskScheduler home;              // the caller's
  };

  Branch(Branch&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  ~Branch() {
    if (!handle_) return;
    handle_.promise().is_dropped = true;
    if (handle_.promise().has_ended) handle_.destroy();
  }

  bool await_ready() const noexcept { return handle_.promise().has_ended; }
  void await_suspend(std::coroutine_handle<> caller) {
    handle_.promise().home = CurrentIoScheduler();
    handle_.promise().caller = caller;
  }
  Result await_resume() { return handle_.promise().TakeResult(); }

 private:
  explicit Branch(Handle handle) : handle_(handle) {}

  Handle handle_;
};

// Awaits a Task or a Step and gives what it raised, or null: a handler can't await, so this is how
// to clean up asynchronously after a failure.
template <class Awaitable>
Step<std::exception_ptr> CatchFailure(Awaitable awaitable) {
  try {
    co_await awaitable;
  } catch (...) {
    co_return std::current_exception();
  }
  co_return nullptr;
}

// Ends as the task does, or with eCancelled as soon as stop is requested; the task then runs on
// unheeded. For tasks that don't know the token, and for the host's, which may ignore it.
template <class Result>
Task<Result> UntilStopped(const Task<Result>& task, const CancellationToken& stop) {
  const Completion<Result> completion;
  const auto registration = std::make_shared<CancellationRegistration>(
      stop, [completion] { completion.Fail(eCancelled); });
  WhenEnded(task, [completion, registration](const Task<Result>& ended) {
    detail::PassOn(ended, completion);
  });
  return completion.GetTask();
}

}  // namespace oxu
