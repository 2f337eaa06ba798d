/*
 * Checks BufferIO, a stream that reads and writes a byte vector owned by the test. The fixture
 * connects the two before each test, so the content can be compared directly with what the stream
 * reports. The focus is on positions at, beyond and far outside the end of the data.
 */
#include "oxu/runtime/io/buffer_io.h"

#include <gtest/gtest.h>

#include <string>

namespace oxu {
namespace {

class BufferIOTest : public testing::Test {
 protected:
  BufferIOTest() { stream_->Init(bytes_); }

  std::uint32_t Write(const std::string& text) {
    // A value that no test expects, so a call that leaves the count unset is noticed.
    std::uint32_t written = 99;
    EXPECT_EQ(stream_->Write(text.data(), text.size(), &written), sOk);
    return written;
  }
  std::string Read(std::uint32_t size) {
    std::string text(size, '?');
    std::uint32_t read = 99;
    EXPECT_EQ(stream_->Read(text.data(), size, &read), sOk);
    return text.substr(0, read);
  }
  std::string Content() { return std::string(bytes_.begin(), bytes_.end()); }

  // Stands before the stream, so it is destroyed after it and the stream never refers to a vector
  // that is gone.
  vector_t<std::uint8_t> bytes_;
  ObjectPtr<BufferIO> stream_ = MakeObject<BufferIO>();
};

TEST_F(BufferIOTest, ReadsWhatWasWrittenAndEndsWithNothing) {
  EXPECT_EQ(Write("hello world"), 11u);
  std::uint64_t position = 0;
  EXPECT_EQ(stream_->Seek(kSeekEnd, -5, &position), sOk);
  // Five back from the end of 11 bytes.
  EXPECT_EQ(position, 6u);
  EXPECT_EQ(Read(100), "world");
  EXPECT_EQ(Read(100), "");
}

TEST_F(BufferIOTest, OverwritesAcrossTheEnd) {
  Write("abcd");
  EXPECT_EQ(stream_->Seek(kSeekCurrent, -2, nullptr), sOk);
  Write("XYZ");
  EXPECT_EQ(Content(), "abXYZ");
}

TEST_F(BufferIOTest, WritingBeyondTheEndFillsTheGapWithZeros) {
  Write("ab");
  // Position 4 lies beyond the 2 bytes present. Seeking and reading there change nothing; the
  // write is what fills bytes 2 and 3 with zeros.
  EXPECT_EQ(stream_->Seek(kSeekBegin, 4, nullptr), sOk);
  EXPECT_EQ(Read(1), "");
  Write("c");
  EXPECT_EQ(Content(), std::string("ab\0\0c", 5));
}

TEST_F(BufferIOTest, CuttingKeepsThePosition) {
  Write("abcd");
  EXPECT_EQ(stream_->SetSize(1), sOk);
  std::uint64_t position = 0;
  EXPECT_EQ(stream_->GetPosition(&position), sOk);
  // The position is now 3 bytes beyond the end, so the read below finds nothing.
  EXPECT_EQ(position, 4u);
  EXPECT_EQ(Read(1), "");
  EXPECT_EQ(Content(), "a");
}

TEST_F(BufferIOTest, RefusesPositionsOutsideOf64Bits) {
  Write("abc");
  // Three bytes minus 4 would give position -1.
  EXPECT_EQ(stream_->Seek(kSeekEnd, -4, nullptr), eInvalidArgument);
  EXPECT_EQ(stream_->Seek(kSeekBegin, -1, nullptr), eInvalidArgument);
  EXPECT_EQ(stream_->Seek(static_cast<SeekOrigin>(3), 0, nullptr), eInvalidArgument);
  EXPECT_EQ(stream_->Seek(kSeekBegin, INT64_MAX, nullptr), sOk);
  // Twice INT64_MAX is 2^64 - 2, which an unsigned position still holds. Two more would be 2^64
  // and wrap round to 0, so that step is refused.
  EXPECT_EQ(stream_->Seek(kSeekCurrent, INT64_MAX, nullptr), sOk);
  EXPECT_EQ(stream_->Seek(kSeekCurrent, 2, nullptr), eInvalidArgument);
}

TEST_F(BufferIOTest, WritesNothingWhereTheVectorCannotReach) {
  Write("abc");
  // The seek itself succeeds. One byte written there would need a vector of 2^32 bytes, and the
  // failed write has to report a count of 0 and leave the content alone.
  EXPECT_EQ(stream_->Seek(kSeekBegin, 0xFFFFFFFF, nullptr), sOk);
  std::uint32_t written = 99;
  EXPECT_EQ(stream_->Write("x", 1, &written), eOutOfMemory);
  EXPECT_EQ(written, 0u);
  EXPECT_EQ(Content(), "abc");
}

}  // namespace
}  // namespace oxu
