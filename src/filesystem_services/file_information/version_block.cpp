/*
 * Answers queries on a version block held in memory. A query goes from the root down a path of
 * keys in Find, which parses nodes in place and keeps no index, then cuts the value out of the
 * node it reached. ReadNode clamps a node to its parent's end, so a length in the data can't lead
 * a query past the bytes.
 */
#include "filesystem_services/file_information/version_block.h"

#include <algorithm>
#include <utility>

#include "filesystem_services/file_information/image_reader.h"

namespace oxu {
namespace {

constexpr std::size_t Aligned(std::size_t offset) { return (offset + 3) / 4 * 4; }

// Where the Unicode form has its type, 0 or 1, the other has the first letter of its key.
bool IsNarrow(const std::vector<std::uint8_t>& bytes) {
  return bytes.size() > 4 && bytes[4] >= ' ';
}

}  // namespace

// bytes_ has to stay declared before character_size_, which is worked out from the bytes already
// moved in.
VersionBlock::VersionBlock(std::vector<std::uint8_t> bytes)
    : bytes_(std::move(bytes)), character_size_(IsNarrow(bytes_) ? 1 : 2) {}

std::span<const std::uint8_t> VersionBlock::QueryBytes(Path path) const {
  const std::optional<Node> node = Find(path);
  if (!node) return {};
  // An empty path gives the root's value. ReadNode keeps value at or below end, so the subtraction
  // can't wrap. The span points into bytes_.
  return std::span(bytes_).subspan(node->value,
                                   std::min(node->value_length, node->end - node->value));
}

wstring_t VersionBlock::QueryText(Path path) const {
  wstring_t text;
  const std::optional<Node> node = Find(path);
  if (!node) return text;
  const std::size_t end = std::min(node->value + node->value_length * character_size_, node->end);
  for (std::size_t at = node->value; at + character_size_ <= end && CharacterAt(at) != 0;
       at += character_size_) {
    text.push_back(CharacterAt(at));
  }
  return text;
}

std::optional<VersionBlock::Node> VersionBlock::ReadNode(std::size_t at, std::size_t limit) const {
  const bool unicode = character_size_ == 2;
  Node node;
  node.key = at + (unicode ? 6 : 4);
  if (node.key > limit) return std::nullopt;
  node.end = std::min(at + U16(bytes_, at), limit);
  for (node.key_end = node.key;; node.key_end += character_size_) {
    // Refuses a node with no room for the NUL of its key, so also one of length 0. A node that is
    // returned thus ends after its start, and the walk over siblings in Find moves on.
    if (node.key_end + character_size_ > node.end) return std::nullopt;
    if (CharacterAt(node.key_end) == 0) break;
  }
  node.value = std::min(Aligned(node.key_end + character_size_), node.end);
  node.value_length = U16(bytes_, at + 2);
  const bool wide_text = unicode && U16(bytes_, at + 4) == 1;
  // For a Unicode root with the key VS_VERSION_INFO the key takes bytes 6 to 36, the value begins
  // at Aligned(38) = 40, and after 52 bytes of it the children begin at 92.
  node.children = Aligned(node.value + node.value_length * (wide_text ? 2 : 1));
  return node;
}

std::optional<VersionBlock::Node> VersionBlock::Find(Path path) const {
  std::optional<Node> node = ReadNode(0, bytes_.size());
  for (const std::string_view key : path) {
    if (!node) break;
    const std::size_t limit = node->end;
    node = ReadNode(node->children, limit);
    while (node && !HasKey(*node, key)) node = ReadNode(Aligned(node->end), limit);
  }
  return node;
}

bool VersionBlock::HasKey(const Node& node, std::string_view key) const {
  if (node.key_end - node.key != key.size() * character_size_) return false;
  for (std::size_t i = 0; i < key.size(); ++i) {
    const char16_t stored = CharacterAt(node.key + i * character_size_);
    // Tested before the cast, which would cut U+0156 down to 0x56, a V.
    if (stored > 0x7F ||
        text::ToLowerAscii(static_cast<char>(stored)) != text::ToLowerAscii(key[i])) {
      return false;
    }
  }
  return true;
}

char16_t VersionBlock::CharacterAt(std::size_t at) const {
  return character_size_ == 2 ? U16(bytes_, at) : bytes_[at];
}

}  // namespace oxu
