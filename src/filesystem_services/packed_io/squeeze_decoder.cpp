/*
 * Expands an LZ stream into a buffer of fixed size. SqueezeBitReader hands out flag bits and data
 * bytes from one cursor, and SqueezeDecode turns them into single bytes and copies of earlier
 * output. Because bits and bytes share the input, the order of the reader's calls is part of the
 * format. Running out of input only sets a flag in the reader, which the loop and the last check
 * ask for.
 */
#include "filesystem_services/packed_io/squeeze_decoder.h"

namespace oxu {
namespace {

// Beyond the end of the input it gives zeros, and has failed.
class SqueezeBitReader {
 public:
  explicit SqueezeBitReader(std::span<const std::uint8_t> input) : input_(input) { LoadFlags(); }

  bool failed() const { return failed_; }

  unsigned NextByte() {
    if (!HasInput(1)) return 0;
    return input_[cursor_++];
  }

  unsigned NextBit() {
    const unsigned bit = flags_ & 1;
    flags_ >>= 1;
    if (--bits_left_ == 0) LoadFlags();
    return bit;
  }

 private:
  bool HasInput(std::size_t count) {
    // The cursor never passes the end, so the subtraction can't wrap.
    if (input_.size() - cursor_ < count) failed_ = true;
    return !failed_;
  }

  void LoadFlags() {
    flags_ = NextByte();
    flags_ |= NextByte() << 8;
    bits_left_ = 16;
  }

  const std::span<const std::uint8_t> input_;
  std::size_t cursor_ = 0;
  unsigned flags_ = 0;
  unsigned bits_left_ = 0;
  bool failed_ = false;
};

}  // namespace

result_t SqueezeDecode(std::span<const std::uint8_t> input, std::span<std::uint8_t> output,
                       std::uint32_t* produced) {
  SqueezeBitReader reader(input);
  std::size_t size = 0;
  while (!reader.failed()) {
    if (reader.NextBit()) {
      if (size == output.size()) return eUnspecified;
      output[size++] = static_cast<std::uint8_t>(reader.NextByte());
      continue;
    }

    std::size_t length, distance;
    if (reader.NextBit()) {
      const unsigned low = reader.NextByte();
      const unsigned high = reader.NextByte();
      // With low = 0xFF and high = 0xFB this is 8192 - (31 * 256 + 255) = 1 byte back, and the low
      // three bits, 3, give a length of 5.
      distance = 8192 - ((high >> 3) * 256 + low);
      length = (high & 7) + 2;
      if ((high & 7) == 0) {
        length = reader.NextByte() + 1;
        if (length == 1) break;
        if (length == 2) continue;
      }
    } else {
      // Gives 2 to 5. Two statements, because C++ doesn't fix which operand of a sum is evaluated
      // first, and the bits must come in order.
      length = 2 * reader.NextBit() + 2;
      length += reader.NextBit();
      distance = 256 - reader.NextByte();
    }

    if (length > output.size() - size) return eUnspecified;
    if (distance > size) break;
    // Byte by byte: a source that overlaps repeats itself.
    for (const std::size_t end = size + length; size < end; ++size) {
      output[size] = output[size - distance];
    }
  }
  // The zeros read beyond the end can look like the end token, so leaving the loop proves nothing
  // yet.
  if (reader.failed()) return eUnspecified;
  *produced = static_cast<std::uint32_t>(size);
  return sOk;
}

}  // namespace oxu
