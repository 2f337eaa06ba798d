/*
 * Turns failed IO results into exceptions and measures each transfer by the range end that the IO
 * hands back; ReadBuffer and IoWriter each advance a position of their own by that measure.
 */
#include "mime_parser/streams/stream_buffer.h"

#include <algorithm>

#include <oxu/runtime/get_interface.h>

namespace mime {

ObjectPtr<IRandomAccessIO> CreateTemporary(oxu::ITemporaryIoFactory& factory) {
  ObjectPtr<oxu::IIO> io;
  CheckResult(factory.CreateTemporaryIo(io.Ref()));
  return oxu::QueryInterfaceOrThrow<IRandomAccessIO>(io.get());
}

std::uint64_t SizeOf(IRandomAccessIO& io) {
  std::uint64_t size = 0;
  CheckResult(io.GetSize(&size));
  return size;
}

std::string_view ReadFromIo(IRandomAccessIO& io, std::uint64_t position, std::span<char> buffer) {
  if (buffer.empty()) return {};
  auto* const begin = reinterpret_cast<std::uint8_t*>(buffer.data());
  oxu::ByteRange range{begin, begin + buffer.size()};
  CheckResult(io.ReadAt(position, &range));
  return {buffer.data(), static_cast<std::size_t>(range.end - begin)};
}

void AppendToIo(std::string_view text, IRandomAccessIO& io) {
  if (!text.empty()) IoWriter(io).write(text);
}

std::streamsize ReadBuffer::xsgetn(char* buffer, std::streamsize count) {
  // The size is asked anew at each call; max() keeps the difference at 0 if the IO has become
  // shorter than position_.
  const std::uint64_t left = std::max(SizeOf(io_), position_) - position_;
  const std::size_t read =
      ReadFromIo(io_, position_, {buffer, std::min<std::uint64_t>(count, left)}).size();
  position_ += read;
  return static_cast<std::streamsize>(read);
}

void IoWriter::write(std::string_view bytes) {
  while (!bytes.empty()) {
    auto* const begin = reinterpret_cast<std::uint8_t*>(const_cast<char*>(bytes.data()));
    oxu::ByteRange range{begin, begin + bytes.size()};
    CheckResult(io_.WriteAt(position_, &range));
    // The IO may take fewer bytes than offered, and the loop then offers the rest; one that takes
    // none would keep it running forever.
    if (range.end == begin) oxu::ThrowCheckResultFailed(oxu::eOutOfSpace);
    position_ += range.end - begin;
    bytes.remove_prefix(range.end - begin);
  }
}

}  // namespace mime
