// Memory that is held elsewhere, from its first element to the one past its last.
//
//   void Parse(range_t<const char*> text);  // takes C text, strings, views, vectors of characters
//   void Write(byte_range_t data);          // bytes to read
//   void Read(range_t<> buffer);            // bytes to write into
//
// A range owns nothing: whoever makes one keeps the memory alive.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>

namespace oxu {

// Whatever has elements in one piece that such a pointer can point at.
template <class T, class Pointer>
concept HoldsElements = requires(T& holder) {
  { holder.data() } -> std::convertible_to<Pointer>;
  { holder.size() } -> std::convertible_to<std::size_t>;
  requires std::is_same_v<std::remove_cvref_t<decltype(*holder.data())>,
                          std::remove_cv_t<std::remove_pointer_t<Pointer>>>;
};

// Named by its kind of pointer; what that points at may be const.
template <class Pointer = std::uint8_t*>
class range_t {
  static_assert(std::is_pointer_v<Pointer>);

 public:
  using element_type = std::remove_pointer_t<Pointer>;
  using value_type = std::remove_cv_t<element_type>;
  static constexpr bool kIsText = std::is_same_v<value_type, char> ||
                                  std::is_same_v<value_type, char16_t> ||
                                  std::is_same_v<value_type, char32_t>;

  constexpr range_t() = default;
  constexpr range_t(Pointer begin, Pointer end) : begin_(begin), end_(end) {}

  // Text up to its terminator, which is left out. A null pointer gives the empty range.
  constexpr range_t(Pointer text) requires kIsText
      : begin_(text),
        end_(text ? text + std::char_traits<value_type>::length(text) : nullptr) {}

  template <class Holder>
  requires HoldsElements<std::remove_reference_t<Holder>, Pointer>
  constexpr range_t(Holder&& holder) : begin_(holder.data()), end_(begin_ + holder.size()) {}

  constexpr Pointer begin() const { return begin_; }
  constexpr Pointer end() const { return end_; }
  constexpr Pointer data() const { return begin_; }
  constexpr std::size_t size() const { return static_cast<std::size_t>(end_ - begin_); }
  constexpr bool empty() const { return begin_ == end_; }
  constexpr element_type& operator[](std::size_t index) const { return begin_[index]; }

  // The first `count` elements, and all but those; `count` is at most size().
  constexpr range_t first(std::size_t count) const { return {begin_, begin_ + count}; }
  constexpr void remove_prefix(std::size_t count) { begin_ += count; }

  constexpr bool starts_with(range_t<const value_type*> head) const {
    return size() >= head.size() && std::equal(head.begin(), head.end(), begin_);
  }

  // Compares the elements, not the places.
  friend constexpr bool operator==(range_t a, range_t b) {
    return std::equal(a.begin_, a.end_, b.begin_, b.end_);
  }

 private:
  Pointer begin_ = nullptr;
  Pointer end_ = nullptr;
};

using byte_range_t = range_t<const std::uint8_t*>;

}  // namespace oxu
