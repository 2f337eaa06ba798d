// What the streams of a call have in common.
#pragma once

#include <cstdint>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/seek.h>
#include <oxu/serialization/serialization.h>

namespace oxu::remoting {

// An object on the stack of one call.
template <class... Interfaces>
class Uncounted : public Implements<Interfaces...> {
 public:
  Uncounted() = default;
  Uncounted(const Uncounted&) = delete;

  std::uint32_t AddRef() override { return 0; }
  std::uint32_t Release() override { return 0; }
};

// A stream goes one way: it refuses what its class does not override.
class CallStream : public Uncounted<IIO, IDataStream> {
 public:
  std::uint64_t position() const { return position_; }
  std::uint64_t size() const { return size_; }

  // eInvalidSize for a place outside the stream.
  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) final {
    if (origin > kSeekEnd) return eInvalidArgument;
    const std::uint64_t base = origin == kSeekBegin ? 0 : origin == kSeekEnd ? size_ : position_;
    const std::uint64_t target = base + static_cast<std::uint64_t>(offset);
    if (OffsetOverflows(base, offset) || target > size_) return eInvalidSize;
    MoveTo(target);
    if (position) *position = target;
    return sOk;
  }
  result_t Seek(SeekOrigin origin, std::int64_t offset) final {
    return Seek(origin, offset, nullptr);
  }
  result_t GetPosition(std::uint64_t* position) final {
    *position = position_;
    return sOk;
  }
  result_t GetSize(std::uint64_t* size) final {
    *size = size_;
    return sOk;
  }

  result_t Read(void*, std::uint32_t, std::uint32_t*) override { return eNotSupported; }
  result_t Read(ByteRange*) override { return eNotSupported; }
  result_t ReadReference(std::uint64_t, byte_range_t*) override { return eNotSupported; }
  result_t GetChunk(std::uint64_t, byte_range_t*) override { return eNotSupported; }
  result_t Write(const void*, std::uint32_t, std::uint32_t*) override { return eNotSupported; }
  result_t Write(byte_range_t) override { return eNotSupported; }
  result_t WriteReference(byte_range_t) override { return eNotSupported; }
  result_t WriteVector(vector_t<std::uint8_t>*) override { return eNotSupported; }
  result_t SetSize(std::uint64_t) final { return eNotSupported; }
  result_t Flush() final { return sOk; }

 protected:
  // Sizes are sent in 32 bits.
  static constexpr std::uint64_t kLongestStream = 0xFFFFFFFF;

  // To a place within the stream, or its end.
  virtual void MoveTo(std::uint64_t target) { position_ = target; }

  std::uint64_t position_ = 0;
  std::uint64_t size_ = 0;
};

// Hands the two streams of a message to the serializer.
class StreamProvider final : public Uncounted<IDataStreamStorage> {
 public:
  static constexpr std::uint32_t kData =
      oxu::detail::IBinarySerializer4::BinarySerializerDataStream;
  static constexpr std::uint32_t kSecondaryData = 0x3BD781FC;

  StreamProvider(IDataStream& data, IDataStream& secondary) : data_(data), secondary_(secondary) {}

  result_t HasStream(std::uint32_t id) override {
    return id == kData || id == kSecondaryData ? sOk : eNotSupported;
  }
  result_t GetStream(std::uint32_t id, IDataStream** stream) override {
    const result_t result = HasStream(id);
    if (Succeeded(result)) *stream = id == kData ? &data_ : &secondary_;
    return result;
  }

 private:
  IDataStream& data_;
  IDataStream& secondary_;
};

}  // namespace oxu::remoting
