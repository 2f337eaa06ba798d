// Awaiting asio's operations directly, on the I/O thread: pass kAwait in place of the handler.
//
//   const boost::system::error_code error = co_await timer.async_wait(kAwait);
//   const auto [error, count] = co_await socket.async_read_some(buffer, kAwait);
//
// The result is what the handler would have been given; errors are not raised. An operation that a
// stopped pool drops ends with operation_aborted.
#pragma once

#include <atomic>
#include <coroutine>
#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>

#include <boost/asio/async_result.hpp>
#include <boost/asio/error.hpp>

namespace oxu {

struct AwaitToken {};
inline constexpr AwaitToken kAwait;

namespace detail {

template <class Start, class... Values>
class [[nodiscard]] AsioAwaiter {
 public:
  explicit AsioAwaiter(Start start) : start_(std::move(start)) {}

  bool await_ready() const noexcept { return false; }
  bool await_suspend(std::coroutine_handle<> coroutine) {
    coroutine_ = coroutine;
    start_(Handler(this));
    return !Arrive();
  }
  auto await_resume() {
    if constexpr (sizeof...(Values) == 0) {
      return error_;
    } else {
      if constexpr ((std::is_default_constructible_v<Values> && ...)) {
        if (!values_) values_.emplace();
      }
      if (!values_) throw boost::system::system_error(error_);  // a dropped accept has no socket
      return std::tuple_cat(std::tuple(error_), std::move(*values_));
    }
  }

 private:
  class Handler {
   public:
    explicit Handler(AsioAwaiter* awaiter) : awaiter_(awaiter) {}
    Handler(Handler&& other) noexcept : awaiter_(std::exchange(other.awaiter_, nullptr)) {}
    ~Handler() {
      if (awaiter_) End(boost::asio::error::operation_aborted);
    }

    void operator()(const boost::system::error_code& error, Values... values) {
      awaiter_->values_.emplace(std::move(values)...);
      End(error);
    }

   private:
    void End(const boost::system::error_code& error) {
      AsioAwaiter* const awaiter = std::exchange(awaiter_, nullptr);
      awaiter->error_ = error;
      if (awaiter->Arrive()) awaiter->coroutine_.resume();
    }

    AsioAwaiter* awaiter_;
  };

  // Of the start's return and the handler's end, true for the later one: that goes on.
  bool Arrive() { return arrived_.exchange(true, std::memory_order_acq_rel); }

  Start start_;
  std::coroutine_handle<> coroutine_;
  std::atomic<bool> arrived_ = false;
  boost::system::error_code error_;
  std::optional<std::tuple<Values...>> values_;
};

}  // namespace detail
}  // namespace oxu

template <class Error, class... Values>
class boost::asio::async_result<oxu::AwaitToken, void(Error, Values...)> {
 public:
  template <class Initiation, class... Arguments>
  static auto initiate(Initiation initiation, oxu::AwaitToken, Arguments... arguments) {
    auto start = [initiation = std::move(initiation),
                  ... arguments = std::move(arguments)](auto handler) mutable {
      std::move(initiation)(std::move(handler), std::move(arguments)...);
    };
    return oxu::detail::AsioAwaiter<decltype(start), std::decay_t<Values>...>(std::move(start));
  }
};
