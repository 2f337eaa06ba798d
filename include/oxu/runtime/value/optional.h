// A value that may be absent. Used like std::optional, with two differences: a value that is moved
// out leaves its source empty, and the flag lies right behind the value, where type programs look
// for it.
#pragma once

#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

namespace oxu {

template <class T>
class optional_t {
 public:
  using value_type = T;

  constexpr optional_t() noexcept : nothing_() {}
  constexpr optional_t(std::nullopt_t) noexcept : optional_t() {}
  template <class U = T>
  requires(std::is_constructible_v<T, U> && !std::is_same_v<std::remove_cvref_t<U>, optional_t> &&
           !std::is_same_v<std::remove_cvref_t<U>,
                           std::nullopt_t>) constexpr explicit(!std::is_convertible_v<U, T>)
      optional_t(U&& value)
      : optional_t() {
    emplace(std::forward<U>(value));
  }
  constexpr optional_t(const optional_t& other) : optional_t() {
    if (other.engaged_) emplace(other.value_);
  }
  constexpr optional_t(optional_t&& other) noexcept(std::is_nothrow_move_constructible_v<T>)
      : optional_t() {
    Take(other);
  }
  constexpr ~optional_t() { reset(); }

  constexpr optional_t& operator=(const optional_t& other) {
    if (engaged_ && other.engaged_) {
      value_ = other.value_;
    } else if (other.engaged_) {
      emplace(other.value_);
    } else {
      reset();
    }
    return *this;
  }
  constexpr optional_t& operator=(optional_t&& other) noexcept(
      std::is_nothrow_move_constructible_v<T>&& std::is_nothrow_move_assignable_v<T>) {
    if (this == &other) return *this;
    if (engaged_ && other.engaged_) {
      value_ = std::move(other.value_);
      other.reset();
    } else {
      reset();
      Take(other);
    }
    return *this;
  }

  // Destroys the old value first. When the new one's construction raises, nothing is held.
  template <class... Arguments>
  constexpr T& emplace(Arguments&&... arguments) {
    reset();
    std::construct_at(std::addressof(value_), std::forward<Arguments>(arguments)...);
    engaged_ = true;
    return value_;
  }
  constexpr void reset() noexcept {
    if (!std::exchange(engaged_, false)) return;
    std::destroy_at(std::addressof(value_));
  }

  constexpr bool has_value() const noexcept { return engaged_; }
  constexpr explicit operator bool() const noexcept { return engaged_; }

  // The value, which must be there.
  constexpr T& operator*() noexcept { return value_; }
  constexpr const T& operator*() const noexcept { return value_; }
  constexpr T* operator->() noexcept { return std::addressof(value_); }
  constexpr const T* operator->() const noexcept { return std::addressof(value_); }

  // Raises std::bad_optional_access when nothing is held.
  constexpr T& value() { return engaged_ ? value_ : throw std::bad_optional_access(); }
  constexpr const T& value() const { return engaged_ ? value_ : throw std::bad_optional_access(); }

  template <class U>
  constexpr T value_or(U&& otherwise) const {
    return engaged_ ? value_ : static_cast<T>(std::forward<U>(otherwise));
  }

  friend constexpr bool operator==(const optional_t& a, const optional_t& b) {
    return a.engaged_ == b.engaged_ && (!a.engaged_ || a.value_ == b.value_);
  }
  friend constexpr bool operator==(const optional_t& a, std::nullopt_t) { return !a.engaged_; }

 private:
  constexpr void Take(optional_t& other) {
    if (!other.engaged_) return;
    emplace(std::move(other.value_));
    other.reset();
  }

  union {
    char nothing_;
    T value_;
  };
  bool engaged_ = false;
};

}  // namespace oxu
