/*
 * Checks that replacing a stream's content copes with partial writes, and that a text that doesn't
 * fit leaves the old content in place.
 */
#include "oxu/serialization/storage/stream_content.h"

#include <algorithm>
#include <string>

#include <gtest/gtest.h>

#include "oxu/runtime/io/buffer_io.h"

namespace {

using namespace oxu;

// Has room for 10 bytes, and takes at most 4 at a time.
class SmallStream : public BufferIO {
 public:
  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
    std::uint64_t position = 0;
    GetPosition(&position);
    // The inner limit keeps the subtraction from wrapping when the position is past 10. Ten bytes
    // thus take writes of 4, 4 and 2.
    const std::uint64_t room = 10 - std::min<std::uint64_t>(position, 10);
    return BufferIO::Write(
        data, std::min<std::uint32_t>({size, 4, static_cast<std::uint32_t>(room)}), written);
  }
};

TEST(StreamContentTest, IsReplacedAsAWholeOrNotAtAll) {
  vector_t<std::uint8_t> bytes;
  const auto stream = MakeObject<SmallStream>();
  stream->Init(bytes);
  // The steps share one stream: "abc" must cut off the rest of "1234567", and then survive the 13
  // bytes that don't fit.
  const struct {
    const char* text;
    result_t result;
    const char* content;
  } kSteps[] = {
      {"1234567", sOk, "1234567"},       {"abc", sOk, "abc"}, {"much too long", sFalse, "abc"},
      {"0123456789", sOk, "0123456789"}, {"", sOk, ""},
  };
  for (const auto& step : kSteps) {
    EXPECT_EQ(ReplaceContent(*stream, step.text), step.result);
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()), step.content);
  }
}

}  // namespace
