/*
 * Checks that the SHA-256 and MD5 digests of a stream do not depend on how few bytes each read
 * returns, and that a failing or null stream is reported through the result.
 */
#include "filesystem_services/hash_calculator/hash_calculator.h"

#include <gtest/gtest.h>
#include <oxu/runtime/text/hex_text.h>

#include "oxu/runtime/io/memory_io.h"
#include "support/test_services.h"

namespace oxu {
namespace {

struct TricklingIO : MemoryIO {
  using MemoryIO::MemoryIO;
  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
    // The countdown is tested before it moves: set to 2, two reads succeed and the third fails.
    // From -1 it moves away from 0, so the digest cases read to the end.
    return reads_left-- == 0 ? eMediaError : MemoryIO::Read(buffer, std::min(size, 7u), read);
  }
  int reads_left = -1;
};

std::string Text(const auto& digest) {
  return std::string(text::BytesToHex(digest.data(), digest.size()));
}

TEST(HashCalculator, DigestsAllOfAStreamHoweverItIsRead) {
  const TestServices services;
  ObjectPtr<HashCalculator> calculator;
  ASSERT_EQ(Object<HashCalculator>::CreateInstance(services.locator.get(), calculator), sOk);
  const std::string cases[][3] = {
      {"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
       "d41d8cd98f00b204e9800998ecf8427e"},
      {std::string(1'000'000, 'a'),
       "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0",
       "7707d6ae4e027c70eea2a935c2296f21"}};
  for (const auto& [input, expected_sha256, expected_md5] : cases) {
    const auto io = MakeObject<TricklingIO>(input);
    Sha256Digest sha256, alone;
    Md5Digest md5;
    EXPECT_EQ(calculator->Calculate(io.get(), &sha256, &md5), sOk);
    EXPECT_EQ(Text(sha256), expected_sha256);
    EXPECT_EQ(Text(md5), expected_md5);
    // Nothing here rewinds the stream after the first pass, so an equal digest shows that a
    // calculation does not start from where the last one stopped.
    EXPECT_EQ(calculator->CalculateSha256(io.get(), &alone), sOk);
    EXPECT_EQ(alone, sha256);
  }

  const auto failing = MakeObject<TricklingIO>(std::string(100, 'a'));
  failing->reads_left = 2;
  Sha256Digest untouched{};
  EXPECT_EQ(calculator->CalculateSha256(failing.get(), &untouched), eMediaError);
  // Two reads had succeeded by then, yet no partial digest may reach the caller.
  EXPECT_EQ(untouched, Sha256Digest{});
  EXPECT_EQ(calculator->CalculateSha256(nullptr, &untouched), eInvalidArgument);
}

}  // namespace
}  // namespace oxu
