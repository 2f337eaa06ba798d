/*
 * Manages the memory of JSON values that don't fit in 16 bytes. Long texts and the cells of lists
 * live in malloc blocks; an object keeps each name and its value in neighbouring cells. Growing
 * moves cells as raw bytes, while removal uses move assignment, which frees what it overwrites.
 */
#include "oxu/serialization/json/json_value.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <memory>
#include <new>
#include <stdexcept>

namespace oxu {

JsonValue::JsonValue(const JsonText& text) : JsonValue() {
  const Kind kind = text.quoted ? kString : kWord;
  const std::size_t size = text.text.size();
  if (size <= sizeof short_.text) {
    short_.kind = kind;
    short_.length = static_cast<std::uint8_t>(size);
    std::copy_n(text.text.data(), size, short_.text);
    return;
  }
  if (size >> 32 != 0) throw std::length_error("JsonValue::JsonValue");
  void* const block = std::malloc(size);
  if (!block) throw std::bad_alloc();
  std::copy_n(text.text.data(), size, static_cast<char*>(block));
  // Written last: if the allocation throws, the value is still null and its destructor frees
  // nothing.
  long_ = {kind, kInBlock, static_cast<std::uint32_t>(size), block};
}

void JsonValue::FreeBlock() noexcept {
  if (IsList()) std::destroy_n(cells(), long_.size);
  std::free(long_.block);
}

void JsonValue::Remove(std::size_t index) {
  const std::size_t removed = CellsPerItem();
  JsonValue* const first = cells() + index * removed;
  std::move(first + removed, cells() + long_.size, first);
  long_.size -= static_cast<std::uint32_t>(removed);
  // For the last item nothing was moved, so this frees it; otherwise these cells are already null.
  std::destroy_n(cells() + long_.size, removed);
}

void JsonValue::TakeCells(JsonValue* first, std::size_t count) {
  const std::size_t size = long_.size + count;
  const std::size_t room = long_.growth == 0 ? long_.size : std::size_t{1} << long_.growth;
  if (size > room) {
    if (size >> 31 != 0) throw std::length_error("JsonValue::TakeCells");
    // The first cells get exact room, later growth rounds up: from 4 to 5 cells, bit_width(4) is
    // 3, so there is room for 8.
    const int growth = long_.size == 0 ? 0 : std::bit_width(size - 1);
    const std::size_t new_room = growth == 0 ? size : std::size_t{1} << growth;
    void* const block = std::realloc(long_.block, new_room * sizeof(JsonValue));
    if (!block) throw std::bad_alloc();
    long_.block = block;
    long_.growth = static_cast<std::uint8_t>(growth);
  }
  std::uninitialized_move_n(first, count, cells() + long_.size);
  long_.size = static_cast<std::uint32_t>(size);
}

}  // namespace oxu
