// Text of limited length that is held in place and needs no memory of its own.
//
// The unit behind the text's room counts what is left of it, so that it is the terminator when the
// room is full. Records and property lists are laid out with this form.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>
#include <type_traits>

namespace oxu {

template <std::size_t Capacity, class Char = char>
class fixed_string_t {
 public:
  using value_type = Char;
  using view = std::basic_string_view<Char>;
  static_assert(Capacity <= 127, "the count must fit into one character");

  constexpr fixed_string_t() { text_[Capacity] = static_cast<Char>(Capacity); }

  // False, and nothing is changed, when the text is longer than the room left.
  constexpr bool append(view text) {
    const std::size_t old_size = size();
    if (text.size() > Capacity - old_size) return false;
    std::copy(text.begin(), text.end(), text_ + old_size);
    const std::size_t new_size = old_size + text.size();
    text_[new_size] = 0;
    text_[Capacity] = static_cast<Char>(Capacity - new_size);
    return true;
  }
  constexpr bool append(Char character) { return append(view(&character, 1)); }
  constexpr bool assign(view text) {
    if (text.size() > Capacity) return false;
    *this = Of(text);
    return true;
  }

  static constexpr std::size_t capacity() { return Capacity; }
  constexpr std::size_t size() const {
    return Capacity - std::min(static_cast<std::size_t>(text_[Capacity]), Capacity);
  }
  constexpr bool empty() const { return size() == 0; }
  constexpr const Char* data() const { return text_; }
  constexpr const Char* c_str() const { return text_; }
  constexpr const Char* begin() const { return text_; }
  constexpr const Char* end() const { return text_ + size(); }
  constexpr operator view() const { return {text_, size()}; }

  friend constexpr bool operator==(const fixed_string_t& a, const fixed_string_t& b) {
    return view(a) == view(b);
  }
  friend constexpr bool operator==(const fixed_string_t& a, view b) { return view(a) == b; }

 private:
  static constexpr fixed_string_t Of(view text) {
    fixed_string_t result;
    result.append(text);
    return result;
  }

  Char text_[Capacity + 1] = {};
};

}  // namespace oxu
