/*
 * Drives wrapped streams through the standard OpenSSL BIO calls and checks what those return.
 * Data, position and end of stream are those of the wrapped stream, and its failure comes back as
 * -1. Each BIO is destroyed before the method it was made with.
 */
#include "openssl/io_bio.h"

#include <gtest/gtest.h>

#include "oxu/runtime/io/buffer_io.h"
#include "oxu/runtime/io/memory_io.h"

namespace oxu::openssl {
namespace {

TEST(IoBioTest, WritesAndReadsAStreamThatItKeepsAlive) {
  const IoBioMethod method;
  vector_t<std::uint8_t> bytes;
  auto stream = MakeObject<BufferIO>();
  ASSERT_EQ(stream->Init(bytes), sOk);
  const BioPtr bio = MakeIoBio(method, stream.get());
  // From here on only the BIO keeps the stream alive.
  stream = nullptr;

  char text[10] = {};
  EXPECT_EQ(BIO_eof(bio.get()), 1);
  EXPECT_EQ(BIO_read(bio.get(), text, sizeof text), 0);
  EXPECT_EQ(BIO_write(bio.get(), "abc", 3), 3);
  EXPECT_EQ(BIO_reset(bio.get()), 1);
  EXPECT_EQ(BIO_eof(bio.get()), 0);
  EXPECT_EQ(BIO_read(bio.get(), text, sizeof text), 3);
  EXPECT_STREQ(text, "abc");
  EXPECT_EQ(BIO_eof(bio.get()), 1);
}

TEST(IoBioTest, PassesTheFailureOfTheStreamOn) {
  const IoBioMethod method;
  const BioPtr bio = MakeIoBio(method, MakeObject<MemoryIO>(std::string("read only")).get());
  EXPECT_EQ(BIO_write(bio.get(), "abc", 3), -1);
}

// OpenSSL has fewer than 256 BIO type indexes, so taking a new one for each method would fail long
// before 1000.
TEST(IoBioTest, MethodsDoNotRunOut) {
  for (int count = 0; count < 1000; ++count) ASSERT_NE(IoBioMethod().get(), nullptr);
}

}  // namespace
}  // namespace oxu::openssl
