// The tree of keys and values in a version resource.
//
// A node is its length, the length of its value, in the Unicode form a type, then its key, its
// value and its children; the last two begin at multiples of four bytes. 16-bit programs have keys
// and texts of single bytes, which are widened one to one.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include <oxu/runtime/text/basic_string.h>

namespace oxu {

class VersionBlock {
 public:
  // Keys from below the root downwards, in any case.
  using Path = std::initializer_list<std::string_view>;

  explicit VersionBlock(std::vector<std::uint8_t> bytes);

  // Both are empty for a key that isn't there. A value ends with its node at the latest, a text at
  // its first NUL.
  std::span<const std::uint8_t> QueryBytes(Path path) const;
  wstring_t QueryText(Path path) const;

 private:
  struct Node {
    std::size_t key, key_end;
    std::size_t value, value_length;  // that of a text counts characters
    std::size_t children, end;
  };

  std::optional<Node> ReadNode(std::size_t at, std::size_t limit) const;
  std::optional<Node> Find(Path path) const;
  bool HasKey(const Node& node, std::string_view key) const;
  char16_t CharacterAt(std::size_t at) const;

  const std::vector<std::uint8_t> bytes_;
  const std::size_t character_size_;
};

}  // namespace oxu
