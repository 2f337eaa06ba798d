// Text that is held elsewhere, and what all texts can do: searching and comparing.
//
//   void Log(string_view_t text);  // takes C text, our strings, standard strings and views
//
// A view owns nothing: whoever makes one keeps the text alive. It need not end in a terminator.
#pragma once

#include <algorithm>
#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>

#include <oxu/runtime/text/ascii.h>

namespace oxu {

// What a search answers when nothing is found, and "up to the end" where a count is asked for.
inline constexpr std::size_t npos = 0xFFFFFFFF;

// Anything that holds characters in one piece: strings, views, ranges, vectors of characters.
template <class T, class Char>
concept HoldsText = requires(const T& text) {
  requires std::is_same_v<std::remove_cvref_t<decltype(*text.data())>, Char>;
  requires std::is_pointer_v<decltype(text.data())>;
  { text.size() } -> std::convertible_to<std::size_t>;
};

// The same, or C text.
template <class T, class Char>
concept TextOf = HoldsText<T, Char> || std::is_convertible_v<const T&, const Char*>;

// Where values write themselves as narrow text with <<: standard streams and trace lines.
template <class Stream>
concept TextStream = std::same_as<typename Stream::char_type, char>;

template <class Char>
class basic_string_view_t;

// The reading half of Self, a view or a string, which has data() and size(). Characters compare as
// unsigned numbers, and a text orders before the longer ones that it begins.
template <class Char, class Self>
class ReadableText {
  using View = basic_string_view_t<Char>;
  using StandardView = std::basic_string_view<Char>;

 public:
  using traits_type = std::char_traits<Char>;
  using value_type = Char;
  using size_type = std::size_t;
  using difference_type = std::ptrdiff_t;
  using const_pointer = const Char*;
  using const_reference = const Char&;
  using const_iterator = const Char*;

  static constexpr std::size_t npos = oxu::npos;

  constexpr std::size_t length() const { return self().size(); }
  constexpr bool empty() const { return self().size() == 0; }

  constexpr const Char* begin() const { return self().data(); }
  constexpr const Char* end() const { return self().data() + self().size(); }
  constexpr const Char* cbegin() const { return begin(); }
  constexpr const Char* cend() const { return end(); }

  constexpr const Char& operator[](std::size_t index) const { return self().data()[index]; }
  constexpr const Char& front() const { return self().data()[0]; }
  constexpr const Char& back() const { return self().data()[self().size() - 1]; }

  constexpr operator StandardView() const { return {self().data(), self().size()}; }

  // -1, 0 or 1.
  constexpr int compare(View other) const {
    const std::strong_ordering order = self() <=> other;
    return (order > 0) - (order < 0);
  }
  constexpr int compare(const Char* text, std::size_t length) const {
    return compare(View(text, length));
  }

  // Searches answer where what they found begins, or npos. They find nothing at npos or beyond it,
  // however long the text.
  constexpr std::size_t find(Char ch, std::size_t from = 0) const {
    return Found(standard().find(ch, from));
  }
  constexpr std::size_t find(View text, std::size_t from = 0) const {
    return Found(standard().find(text, from));
  }
  // Beware: the count comes before the position, unlike in the standard strings.
  constexpr std::size_t find(const Char* text, std::size_t count, std::size_t from) const {
    return find(View(text, count), from);
  }
  constexpr std::size_t rfind(Char ch, std::size_t from = npos) const {
    return Found(standard().rfind(ch, from));
  }
  constexpr std::size_t rfind(View text, std::size_t from = npos) const {
    return Found(standard().rfind(text, from));
  }
  constexpr std::size_t find_first_of(View set, std::size_t from = 0) const {
    return Found(standard().find_first_of(set, from));
  }
  constexpr std::size_t find_first_not_of(View set, std::size_t from = 0) const {
    return Found(standard().find_first_not_of(set, from));
  }
  constexpr std::size_t find_last_of(View set, std::size_t from = npos) const {
    return Found(standard().find_last_of(set, from));
  }
  constexpr std::size_t find_last_not_of(View set, std::size_t from = npos) const {
    return Found(standard().find_last_not_of(set, from));
  }

  constexpr bool contains(Char ch) const { return find(ch) != npos; }
  constexpr bool contains(View text) const { return find(text) != npos; }
  constexpr bool starts_with(Char ch) const { return standard().starts_with(ch); }
  constexpr bool starts_with(View prefix) const { return standard().starts_with(prefix); }
  constexpr bool ends_with(Char ch) const { return standard().ends_with(ch); }
  constexpr bool ends_with(View suffix) const { return standard().ends_with(suffix); }

  // Two of a class derived from Self, such as a password, compare as two of Self: a template would
  // take them either way round, which compilers call ambiguous.
  friend constexpr bool operator==(const Self& a, const Self& b) { return Equal(a, b); }
  friend constexpr std::strong_ordering operator<=>(const Self& a, const Self& b) {
    return Order(a, b);
  }
  template <TextOf<Char> Other>
    requires(!std::derived_from<Other, Self>)
  friend constexpr bool operator==(const Self& a, const Other& b) {
    return Equal(a, b);
  }
  template <TextOf<Char> Other>
    requires(!std::derived_from<Other, Self>)
  friend constexpr std::strong_ordering operator<=>(const Self& a, const Other& b) {
    return Order(a, b);
  }

 private:
  constexpr const Self& self() const { return static_cast<const Self&>(*this); }
  constexpr StandardView standard() const { return *this; }
  static constexpr std::size_t Found(std::size_t position) { return std::min(position, npos); }

  static constexpr bool Equal(View a, View b) {
    return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin());
  }
  static constexpr std::strong_ordering Order(View a, View b) {
    const StandardView left = a, right = b;
    if constexpr (sizeof(Char) == 1) return left <=> right;
    // The standard comparison goes unit by unit; what is equal is passed over word by word.
    constexpr std::size_t kStep = 8 / sizeof(Char);
    const std::size_t common = std::min(left.size(), right.size());
    std::size_t i = 0;
    if (!std::is_constant_evaluated()) {
      while (common - i >= kStep && std::memcmp(&left[i], &right[i], 8) == 0) i += kStep;
    }
    for (; i < common; ++i) {
      if (left[i] != right[i]) return left[i] <=> right[i];
    }
    return left.size() <=> right.size();
  }
};

template <class Char>
class basic_string_view_t : public ReadableText<Char, basic_string_view_t<Char>> {
 public:
  constexpr basic_string_view_t() = default;
  constexpr basic_string_view_t(const Char* text, std::size_t length)
      : data_(text), size_(length) {}
  template <std::same_as<Char> C>  // so that a length of 0 is no null pointer
  constexpr basic_string_view_t(const C* first, const C* last)
      : data_(first), size_(static_cast<std::size_t>(last - first)) {}
  // Text up to its terminator. A null pointer gives an empty view.
  constexpr basic_string_view_t(const Char* text)
      : data_(text), size_(text ? std::char_traits<Char>::length(text) : 0) {}
  template <HoldsText<Char> Text>
  constexpr basic_string_view_t(const Text& text) : data_(text.data()), size_(text.size()) {}

  constexpr const Char* data() const { return data_; }
  constexpr std::size_t size() const { return size_; }

  constexpr void remove_prefix(std::size_t count) {
    data_ += count;
    size_ -= count;
  }
  constexpr void remove_suffix(std::size_t count) { size_ -= count; }

  // Raises std::out_of_range when `position` is beyond the end.
  constexpr basic_string_view_t substr(std::size_t position, std::size_t count = npos) const {
    const std::basic_string_view<Char> rest = std::basic_string_view<Char>(*this).substr(position);
    return count < npos ? rest.substr(0, count) : rest;
  }

 private:
  const Char* data_ = nullptr;
  std::size_t size_ = 0;
};

using string_view_t = basic_string_view_t<char>;
using wstring_view_t = basic_string_view_t<char16_t>;  // UTF-16

// Comparisons that take A to Z for a to z, and no other characters for each other.
namespace text {

// -1, 0 or 1. Bytes compare as signed numbers: those above 0x7F order before all of ASCII.
constexpr int CompareIgnoreCaseAscii(string_view_t a, string_view_t b) {
  const std::size_t common = std::min(a.size(), b.size());
  for (std::size_t i = 0; i < common; ++i) {
    const auto left = static_cast<signed char>(ToLowerAscii(a[i]));
    const auto right = static_cast<signed char>(ToLowerAscii(b[i]));
    if (left != right) return left < right ? -1 : 1;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

constexpr bool EqualsIgnoreCaseAscii(string_view_t a, string_view_t b) {
  return a.size() == b.size() && CompareIgnoreCaseAscii(a, b) == 0;
}

constexpr bool StartsWithIgnoreCaseAscii(string_view_t text, string_view_t prefix) {
  return text.size() >= prefix.size() &&
         CompareIgnoreCaseAscii(text.substr(0, prefix.size()), prefix) == 0;
}

}  // namespace text

}  // namespace oxu

// Equal texts have equal hashes, whatever holds them.
template <class Char>
struct std::hash<oxu::basic_string_view_t<Char>> : std::hash<std::basic_string_view<Char>> {};
