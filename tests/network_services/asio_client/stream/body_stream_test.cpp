#include "network_services/asio_client/stream/body_stream.h"

#include <stdexcept>

#include <gtest/gtest.h>

#include "network_services/asio_client/stream/async_iio_stream_buffer.h"
#include "oxu/runtime/io/buffer_io.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_casablanca {
namespace {

using namespace oxu;

constexpr int kEnd = -1;

// Can't be flushed, and writes only as long as it is told to.
class Device : public BufferIO {
 public:
  Device() { Init(bytes); }

  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
    return full ? eOutOfSpace : BufferIO::Write(data, std::min(size, 2u), written);
  }
  result_t Flush() override {
    ADD_FAILURE();
    return eNotSupported;
  }

  vector_t<std::uint8_t> bytes;
  bool full = false;
};

class BodyStream : public testing::Test {
 protected:
  const ObjectPtr<Device> device_ = Object<Device>::New();
};

TEST_F(BodyStream, ReadsAndPeeksEveryByteValue) {
  device_->bytes = {1, 0xFF, 3, 4};
  StreamBuffer input = CreateIioInputStream(device_.get(), nullptr).streambuf();
  EXPECT_EQ(input.ungetc().get(), kEnd);
  EXPECT_EQ(input.getc().get(), 1);
  EXPECT_EQ(input.nextc().get(), 0xFF);
  EXPECT_EQ(input.sbumpc(), 0xFF);
  EXPECT_EQ(input.ungetc().get(), 0xFF);

  std::uint8_t rest[10];
  EXPECT_EQ(input.scopy(rest, sizeof rest), 3u);
  EXPECT_EQ(input.in_avail(), 3u);
  EXPECT_EQ(input.getn(rest, sizeof rest).get(), 3u);
  EXPECT_EQ(rest[2], 4);
  EXPECT_EQ(input.bumpc().get(), kEnd);
  EXPECT_TRUE(input.is_eof());
  EXPECT_EQ(input.getpos(std::ios_base::out), kEnd);
}

TEST_F(BodyStream, SeeksBeyondFourGigabytes) {
  StreamBuffer input = CreateIioInputStream(device_.get(), nullptr).streambuf();
  constexpr std::int64_t kFar = 5ll << 30;
  EXPECT_EQ(input.seekpos(kFar, std::ios_base::in), kFar);
  EXPECT_EQ(input.seekoff(-1, std::ios_base::cur, std::ios_base::in), kFar - 1);
  EXPECT_EQ(Guarded([&] { input.in_avail(); }), eNumericOverflow);
  EXPECT_EQ(input.seekoff(-1, std::ios_base::end, std::ios_base::in), kEnd);
}

TEST_F(BodyStream, TellsShortWritesAndFailures) {
  StreamBuffer output = CreateIioOutputStream(device_.get(), nullptr).streambuf();
  const std::uint8_t bytes[] = {1, 2, 3};
  EXPECT_EQ(output.putn_nocopy(bytes, 3).get(), 2u);
  EXPECT_EQ(output.putc(0xFF).get(), 0xFF);
  output.sync().get();
  EXPECT_EQ(device_->bytes, (vector_t<std::uint8_t>{1, 2, 0xFF}));

  device_->full = true;
  EXPECT_EQ(output.putn_nocopy(bytes, 0).get(), 0u);
  EXPECT_EQ(Guarded([&] { output.putn_nocopy(bytes, 3).get(); }), eOutOfSpace);
}

TEST_F(BodyStream, GoesOneWay) {
  EXPECT_THROW(AsyncIioStreamBuffer(device_.get(), nullptr, std::ios_base::in | std::ios_base::out),
               std::invalid_argument);
}

}  // namespace
}  // namespace network_casablanca
