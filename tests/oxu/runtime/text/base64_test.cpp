/*
 * Checks Base64 in both directions, with the padding required or optional, and the errors for
 * malformed text. Decoded returns the message of an exception as its result, so tests can compare
 * either outcome as a string.
 */
#include <oxu/runtime/text/base64.h>

#include <gmock/gmock.h>

#include <oxu/runtime/text/secure_string.h>

namespace oxu::text {
namespace {

std::string Decoded(std::string_view text, Base64Padding padding = Base64Padding::kRequired) {
  try {
    secure_bytes_t bytes;
    Base64Decode(text, bytes, padding);
    return {bytes.begin(), bytes.end()};
  } catch (const std::exception& error) {
    return error.what();
  }
}

TEST(Base64, AppendsAndReadsEveryLengthOfLastGroup) {
  constexpr std::string_view kCases[][2] = {
      {"", ""},        {"f", "Zg=="},        {"fo", "Zm8="},
      {"foo", "Zm9v"}, {"\xFB\xFF", "+/8="}, {"foobarf", "Zm9vYmFyZg=="}};
  for (const auto& [plain, encoded] : kCases) {
    // Encoding must append and leave this prefix in place.
    secure_string_t text = "Basic ";
    text.reserve(100);
    Base64Encode(plain.data(), plain.size(), text);
    EXPECT_EQ(text.c_str(), "Basic " + std::string(encoded));
    EXPECT_EQ(Decoded(encoded), plain);
    // Cuts the padding off, so "Zg==" becomes "Zg". Without any "=" find gives npos and the whole
    // text stays.
    EXPECT_EQ(Decoded(encoded.substr(0, encoded.find('=')), Base64Padding::kOptional), plain);
  }
}

TEST(Base64, SaysWhatIsWrongWithAText) {
  // The number is the place of the last character within its unfinished group, counted from 0 and
  // with padding included: 0 for the last Y of "Zm9vY", 2 for the "=" of "Zg=".
  constexpr const char* kCases[][2] = {{"Zm 9v", "Invalid"},          {"Z===", "Invalid"},
                                       {"Zm9vY", "after byte 0"},     {"Zm", "after byte 1"},
                                       {"Zm9", "after byte 2"},       {"Zg=", "after byte 2"},
                                       {"Zg==Zg==", "after padding"}, {"Zm8==", "after padding"}};
  for (const auto& [text, error] : kCases) {
    EXPECT_THAT(Decoded(text), testing::HasSubstr(error)) << text;
  }
}

}  // namespace
}  // namespace oxu::text
