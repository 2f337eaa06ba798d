// The one way in which agents look at data.
//
// Nothing here can leave the bytes, whatever the offset: a part is cut to what there is, and a
// number that does not fit reads as 0. Agents ask Has() where short data makes a difference.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include <oxu/runtime/value/byte_order.h>

namespace format_recognizer {

using namespace std::string_view_literals;

class Bytes {
 public:
  static constexpr std::uint64_t kNowhere = UINT64_MAX;

  Bytes() = default;
  Bytes(const std::uint8_t* data, std::size_t size) : data_(data), size_(size) {}
  explicit Bytes(std::string_view text)
      : Bytes(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()) {}

  const std::uint8_t* begin() const { return data_; }
  const std::uint8_t* end() const { return data_ + size_; }
  std::uint64_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  std::string_view text() const { return {reinterpret_cast<const char*>(data_), size_}; }

  bool Has(std::uint64_t offset, std::uint64_t count) const {
    return offset <= size_ && count <= size_ - offset;
  }

  Bytes First(std::uint64_t count) const { return {data_, std::min(count, size_)}; }
  Bytes From(std::uint64_t offset) const {
    offset = std::min(offset, size_);
    return {data_ + offset, size_ - offset};
  }
  Bytes Part(std::uint64_t offset, std::uint64_t count) const { return From(offset).First(count); }

  std::uint8_t operator[](std::uint64_t offset) const { return offset < size_ ? data_[offset] : 0; }
  std::uint16_t Le16(std::uint64_t offset) const { return LittleEndian<std::uint16_t>(offset); }
  std::uint32_t Le32(std::uint64_t offset) const { return LittleEndian<std::uint32_t>(offset); }
  std::uint64_t Le64(std::uint64_t offset) const { return LittleEndian<std::uint64_t>(offset); }
  std::uint16_t Be16(std::uint64_t offset) const { return BigEndian<std::uint16_t>(offset); }
  std::uint32_t Be24(std::uint64_t offset) const { return BigEndian<std::uint32_t, 3>(offset); }
  std::uint32_t Be32(std::uint64_t offset) const { return BigEndian<std::uint32_t>(offset); }
  std::uint64_t Be64(std::uint64_t offset) const { return BigEndian<std::uint64_t>(offset); }

  bool Matches(std::uint64_t offset, std::string_view expected) const {
    return From(offset).text().starts_with(expected);
  }
  bool Contains(std::string_view wanted) const { return Find(wanted) != kNowhere; }
  // The offset of the first occurrence at or after `from`, or kNowhere.
  std::uint64_t Find(std::string_view wanted, std::uint64_t from = 0) const {
    return text().find(wanted, from);
  }

  std::uint64_t CountLeadingZeros() const {
    return static_cast<std::uint64_t>(
        std::find_if(begin(), end(), [](std::uint8_t byte) { return byte != 0; }) - begin());
  }
  bool IsAllZeros() const { return CountLeadingZeros() == size_; }

 private:
  template <class Number>
  Number LittleEndian(std::uint64_t offset) const {
    if (!Has(offset, sizeof(Number))) return 0;
    return oxu::FromLittleEndian<Number>(std::span(data_ + offset, sizeof(Number)));
  }

  template <class Number, std::size_t kWidth = sizeof(Number)>
  Number BigEndian(std::uint64_t offset) const {
    if (!Has(offset, kWidth)) return 0;
    return oxu::FromBigEndian<Number>(std::span(data_ + offset, kWidth));
  }

  const std::uint8_t* data_ = nullptr;
  std::uint64_t size_ = 0;
};

// Four characters as Be32 reads them, for the labels of a switch.
consteval std::uint32_t FourCc(const char (&text)[5]) {
  return oxu::FromBigEndian(std::string_view(text, 4));
}

}  // namespace format_recognizer
