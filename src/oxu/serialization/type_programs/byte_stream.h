// Where the walks over described values write to and read from.
#pragma once

#include <cstddef>
#include <cstdint>

#include <oxu/runtime/io.h>
#include <oxu/runtime/result.h>

namespace oxu {

struct ByteSink {
  virtual result_t Write(const void* bytes, std::size_t size) = 0;

 protected:
  ~ByteSink() = default;
};

struct ByteSource {
  // All of the bytes, or eBufferTooSmall where the source ends.
  virtual result_t Read(void* bytes, std::size_t size) = 0;

 protected:
  ~ByteSource() = default;
};

// Collects small pieces, so that the stream is not called for every byte.
class StreamSink final : public ByteSink {
 public:
  explicit StreamSink(IIO& stream) : stream_(stream) {}

  result_t Write(const void* bytes, std::size_t size) override;
  // Must be called last.
  result_t Flush();

 private:
  result_t WriteThrough(const std::uint8_t* bytes, std::size_t size);

  IIO& stream_;
  std::size_t size_ = 0;
  std::uint8_t buffer_[1024];
};

// Takes nothing from the stream but what it is asked for.
class StreamSource final : public ByteSource {
 public:
  explicit StreamSource(IIO& stream) : stream_(stream) {}

  result_t Read(void* bytes, std::size_t size) override;

 private:
  IIO& stream_;
};

}  // namespace oxu
