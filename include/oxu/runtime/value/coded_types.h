// A list of types, each with the code that names it where only numbers can.
#pragma once

#include <algorithm>
#include <cstddef>
#include <type_traits>

namespace oxu::types {

template <auto Code, class T>
struct CodedType {
  static constexpr auto kCode = Code;
  using Type = T;
};

template <class... Entries>
struct CodedTypes {
  template <class T>
  static constexpr bool kHas = (std::is_same_v<T, typename Entries::Type> || ...);

  // Of a type that is in the list.
  template <class T>
  static constexpr auto kCodeOf = [] {
    std::common_type_t<decltype(Entries::kCode)...> code{};
    ((std::is_same_v<T, typename Entries::Type> ? void(code = Entries::kCode) : void()), ...);
    return code;
  }();

  // Calls visit(std::type_identity<T>()) for the type of a code; false for an unknown code.
  template <class Code, class Visitor>
  static constexpr bool Visit(Code code, Visitor&& visit) {
    return (
        (code == Entries::kCode && (visit(std::type_identity<typename Entries::Type>()), true)) ||
        ...);
  }

  static constexpr std::size_t LargestSize() {
    return std::max({sizeof(typename Entries::Type)...});
  }
};

}  // namespace oxu::types
