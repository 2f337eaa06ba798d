/*
 * Checks the signature scanner in two ways. The first test feeds it short byte strings, marked as
 * the whole input or as the start of a longer one, and compares the result code and the formats
 * with their confidences. The second ties the scanner's capability rows to the signature table, so
 * that an edit to one that doesn't fit the other is noticed.
 */
#include "format_recognizer/signature_scanner/signature_scanner.h"

#include <gtest/gtest.h>

#include "format_recognizer/signature_scanner/signatures.h"

#include "agent_cases.h"

namespace format_recognizer {
namespace {

using namespace signature_scanner;

// clang-format off
TEST(SignatureScanner, Answers) {
  const std::string seven = "7z\xBC\xAF\x27\x1C";
  const std::string asf(kAsfHeader);
  std::string registry = "\xFF\xFE";
  for (const char letter : "Windows Registry Editor Version 5.00"s) registry += Le(letter, 2);
  // "OggS" and 25 zeros make 29 bytes, one too few to settle the longer Ogg signature, so the
  // answer stays open; the 30th byte rules it out and the same verdict becomes final.
  ExpectAnswers(SignatureScanner, {
      {"empty", "", kPartial, eBufferTooSmall},
      {"cut", seven.substr(0, 5), kWhole, eNotMatched},
      {"offset 7 still open", seven + ".", kPartial, sPartialOk, {{Archive7z, 100}}},
      {"all closed", seven + "..", kPartial, sOk, {{Archive7z, 100}}},
      {"nothing more to come", seven, kWhole, sOk, {{Archive7z, 100}}},
      {"highest confidence", "GIF89a", kWhole, sOk, {{ImageGif, 100}}},
      {"longer one still open", "OggS" + Zeros(25), kPartial, sPartialOk, {{AudioOgg, 90}}},
      {"longer one differs", "OggS" + Zeros(26), kPartial, sOk, {{AudioOgg, 90}}},
      {"by descending id", asf, kWhole, sOk, {{AudioWma, 76}, {VideoAsf, 80}}},
      {"one wanted", asf, kWhole, sOk, {{VideoAsf, 80}}, {VideoAsf}},
      {"none wanted", asf, kPartial, eNotMatched, {}, {ImageGif}},
      {"none wanted, others open", seven, kPartial, eBufferTooSmall, {}, {ImageGif}},
      {"wide text", registry, kWhole, sOk, {{TextReg, 100}}}});
}
// clang-format on

// Literals are easily cut short by a zero, or merged by an escape.
TEST(SignatureScanner, SignaturesAreAsLongAsTheCapabilitiesSay) {
  EXPECT_EQ(SignatureScanner.capabilities.size(), 60u);
  for (const FormatCapability& row : SignatureScanner.capabilities) {
    std::vector<std::size_t> lengths;
    for (const Signature& signature : kSignatures) {
      if (signature.format != row.formatId) continue;
      std::size_t& length = lengths.emplace_back();
      for (const auto& [offset, bytes] : signature.pieces) {
        // A signature is as long as the end of its furthest piece, whatever order the pieces are
        // in. A format without signatures leaves the list empty and fails both checks below.
        length = std::max(length, offset + bytes.size());
      }
    }
    EXPECT_NE(std::ranges::count(lengths, row.minDataSize), 0) << std::hex << row.formatId;
    EXPECT_NE(std::ranges::count(lengths, row.maxDataSize), 0) << std::hex << row.formatId;
  }
}

}  // namespace
}  // namespace format_recognizer
