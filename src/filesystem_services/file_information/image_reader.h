// Reading the structures of an executable out of a stream.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include <oxu/runtime/io.h>
#include <oxu/runtime/value/byte_order.h>

namespace oxu {

// What is wrong with a file, or with its stream. That is an answer, not a fault of the program, so
// it is not traced.
struct ImageError {
  result_t result;
};

// Runs an operation that may raise an ImageError, and answers its result.
template <class Operation>
result_t AnswerImageErrors(Operation operation) {
  try {
    operation();
    return sOk;
  } catch (const ImageError& error) {
    return error.result;
  }
}

// Little-endian numbers at offsets that the caller knows to be inside.
inline std::uint16_t U16(std::span<const std::uint8_t> bytes, std::size_t offset) {
  return LittleEndianAt<std::uint16_t>(bytes, offset);
}
inline std::uint32_t U32(std::span<const std::uint8_t> bytes, std::size_t offset) {
  return LittleEndianAt<std::uint32_t>(bytes, offset);
}

// Raises ImageError: eInvalidSize where the stream ends too early, or what the stream answers.
class ImageReader {
 public:
  explicit ImageReader(IIO* io) : io_(io) {}

  void Read(std::uint64_t offset, std::span<std::uint8_t> bytes);

  template <std::size_t kSize>
  std::array<std::uint8_t, kSize> Read(std::uint64_t offset) {
    std::array<std::uint8_t, kSize> bytes;
    Read(offset, bytes);
    return bytes;
  }

  // For sizes that the file claims: asked before memory is taken for them.
  void RequireRange(std::uint64_t offset, std::uint64_t size);

  // Somebody else may have moved the stream.
  void ForgetPosition() { position_.reset(); }

 private:
  ObjectPtr<IIO> io_;
  std::optional<std::uint64_t> position_;
};

}  // namespace oxu
