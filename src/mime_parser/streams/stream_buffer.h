// Reading and writing IO objects. A call of theirs that fails raises CheckResultFailedException.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <streambuf>
#include <string_view>

#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/runtime/exception.h>
#include <oxu/runtime/io.h>

#include "mime_parser/streams/byte_sink.h"

namespace mime {

using oxu::CheckResult;
using oxu::IRandomAccessIO;
using oxu::ObjectPtr;
using oxu::result_t;

inline constexpr std::size_t kBlockSize = 32 << 10;

ObjectPtr<IRandomAccessIO> CreateTemporary(oxu::ITemporaryIoFactory& factory);

std::uint64_t SizeOf(IRandomAccessIO& io);
// What was read, in `buffer`: less than fits only at the end of the data.
std::string_view ReadFromIo(IRandomAccessIO& io, std::uint64_t position, std::span<char> buffer);
void AppendToIo(std::string_view text, IRandomAccessIO& io);

// Serves sgetn only, straight into the caller's memory.
class ReadBuffer final : public std::streambuf {
 public:
  explicit ReadBuffer(IRandomAccessIO& io) : io_(io) {}

 private:
  std::streamsize xsgetn(char* buffer, std::streamsize count) override;

  IRandomAccessIO& io_;
  std::uint64_t position_ = 0;
};

// Writes one block after the other, at once.
class IoWriter final : public Encoding::ByteSink {
 public:
  IoWriter(IRandomAccessIO& io, std::uint64_t position) : io_(io), position_(position) {}
  // At the end.
  explicit IoWriter(IRandomAccessIO& io) : IoWriter(io, SizeOf(io)) {}

  void write(std::string_view bytes) override;
  std::uint64_t position() const { return position_; }

 private:
  IRandomAccessIO& io_;
  std::uint64_t position_;
};

}  // namespace mime
