// A piece of a coroutine, in a function of its own: what the loops that read and write are made of.
//
//   Step<std::size_t> Socket::Read(Bytes into) { ... co_return count; }
//   const std::size_t count = co_await socket.Read(buffer);
//
// It starts when it is awaited, which happens once and on the I/O thread, and its caller goes on
// directly when it ends. That costs a twentieth of a Task (task.h), and references to the caller's
// variables stay good. Take a Task for work that runs beside its caller or crosses threads.
#pragma once

#include <coroutine>
#include <exception>
#include <optional>
#include <utility>

namespace oxu {
namespace detail {

// The half of a promise that keeps how its coroutine ended.
template <class Result>
struct Outcome {
  template <class Value = Result>
  void return_value(Value&& result) {
    value.emplace(std::forward<Value>(result));
  }
  void unhandled_exception() noexcept { error = std::current_exception(); }
  Result TakeResult() {
    if (error) std::rethrow_exception(error);
    return std::move(*value);
  }

  std::optional<Result> value;
  std::exception_ptr error;
};

template <>
struct Outcome<void> {
  void return_void() noexcept {}
  void unhandled_exception() noexcept { error = std::current_exception(); }
  void TakeResult() {
    if (error) std::rethrow_exception(error);
  }

  std::exception_ptr error;
};

}  // namespace detail

template <class Result = void>
class [[nodiscard]] Step {
 public:
  struct promise_type;
  using Handle = std::coroutine_handle<promise_type>;

  struct promise_type : detail::Outcome<Result> {
    struct ResumeCaller : std::suspend_always {
      std::coroutine_handle<> await_suspend(Handle step) noexcept { return step.promise().caller; }
    };

    Step get_return_object() { return Step(Handle::from_promise(*this)); }
    std::suspend_always initial_suspend() noexcept { return {}; }
    ResumeCaller final_suspend() noexcept { return {}; }

    std::coroutine_handle<> caller = std::noop_coroutine();
  };

  Step(Step&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  ~Step() {
    if (handle_) handle_.destroy();
  }

  // A step that ends without waiting returns like a function, so that a loop of such steps needs no
  // stack, also where the compiler makes no tail calls.
  bool await_ready() {
    handle_.resume();
    return handle_.done();
  }
  void await_suspend(std::coroutine_handle<> caller) { handle_.promise().caller = caller; }
  Result await_resume() { return handle_.promise().TakeResult(); }

 private:
  explicit Step(Handle handle) : handle_(handle) {}

  Handle handle_;
};

}  // namespace oxu
