// JSON documents in memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

#include <oxu/runtime/text/string_view.h>

namespace oxu {

// A word that stands for itself, like a number or true, or a string.
struct JsonText {
  string_view_t text;
  bool quoted;
};

// A value in 16 bytes, which is what documents of a hundred million of them need. Texts of up to 14
// bytes live in it. It can be moved like plain bytes.
//
// Arrays and objects are lists of items; those of an object have names, which may repeat.
class JsonValue {
 public:
  enum Kind : std::uint8_t { kNull, kWord, kString, kArray, kObject };

  JsonValue() noexcept : short_{} {}
  explicit JsonValue(const JsonText& text);
  // An empty array or object.
  explicit JsonValue(Kind list) noexcept : long_{list, 0, 0, nullptr} {}
  JsonValue(JsonValue&& other) noexcept : JsonValue() { swap(other); }
  JsonValue& operator=(JsonValue&& other) noexcept {
    JsonValue(std::move(other)).swap(*this);
    return *this;
  }
  ~JsonValue() {
    if (OwnsBlock()) FreeBlock();
  }

  void swap(JsonValue& other) noexcept {
    std::byte bytes[sizeof(JsonValue)];
    std::memcpy(bytes, static_cast<void*>(this), sizeof bytes);
    std::memcpy(static_cast<void*>(this), static_cast<void*>(&other), sizeof bytes);
    std::memcpy(static_cast<void*>(&other), bytes, sizeof bytes);
  }

  Kind kind() const { return short_.kind; }
  bool IsText() const { return kind() == kWord || kind() == kString; }
  bool IsList() const { return kind() >= kArray; }

  // Of a word or a string.
  string_view_t text() const {
    return short_.length == kInBlock
               ? string_view_t(static_cast<const char*>(long_.block), long_.size)
               : string_view_t(short_.text, short_.length);
  }

  // Of an array or an object.
  std::size_t count() const { return long_.size / CellsPerItem(); }
  JsonValue& operator[](std::size_t index) { return cells()[(index + 1) * CellsPerItem() - 1]; }
  const JsonValue& operator[](std::size_t index) const {
    return const_cast<JsonValue&>(*this)[index];
  }
  string_view_t name(std::size_t index) const { return cells()[index * 2].text(); }

  // Of an array.
  void Append(JsonValue value) { TakeCells(&value, 1); }
  // Of an object.
  void Append(string_view_t name, JsonValue value) {
    JsonValue cells[] = {JsonValue(JsonText{name, true}), std::move(value)};
    TakeCells(cells, 2);
  }
  void Remove(std::size_t index);

  // Appends values of an array, or names and values of an object in turn, and leaves null values
  // behind. The first ones take no more memory than they need.
  void TakeCells(JsonValue* first, std::size_t count);

 private:
  static constexpr std::uint8_t kInBlock = 0xFF;

  // The first two bytes are the same in both.
  struct Short {
    Kind kind;
    std::uint8_t length;  // kInBlock for a long text
    char text[14];
  };
  struct Long {
    Kind kind;
    std::uint8_t growth;  // of a list: it has room for 2^growth cells, or for no more when 0
    std::uint32_t size;   // in bytes or cells
    void* block;
  };

  std::size_t CellsPerItem() const { return kind() == kObject ? 2 : 1; }
  JsonValue* cells() const { return static_cast<JsonValue*>(long_.block); }
  bool OwnsBlock() const { return IsList() || (IsText() && short_.length == kInBlock); }
  void FreeBlock() noexcept;

  union {
    Short short_;
    Long long_;
  };
};

static_assert(sizeof(JsonValue) == 16);

}  // namespace oxu
