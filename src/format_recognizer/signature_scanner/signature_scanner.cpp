/*
 * Compares the data with each entry of a signature table and answers with the wanted formats that
 * match. Compare tells a difference from data that ends too soon, and Recognize uses this to
 * report short input, or a partial answer, instead of a final one.
 */
#include "format_recognizer/signature_scanner/signature_scanner.h"

#include <map>
#include <tuple>

#include "format_recognizer/signature_scanner/signatures.h"

namespace format_recognizer::signature_scanner {
namespace {

enum Match { kDiffers, kMatchesSoFar, kMatches };

Match Compare(const Signature& signature, Bytes data) {
  for (const auto& [offset, bytes] : signature.pieces) {
    if (bytes.empty()) break;
    const std::string_view found = data.Part(offset, bytes.size()).text();
    // Nearly all comparisons end at their first byte, for which a call is too dear.
    if (!found.empty() && found.front() != bytes.front()) return kDiffers;
    if (!bytes.starts_with(found)) return kDiffers;
    // The data ends inside this piece: "PK" against "PKab" agrees as far as it goes, and more data
    // may decide.
    if (found.size() < bytes.size()) return kMatchesSoFar;
  }
  return kMatches;
}

Answer Recognize(Bytes data, const Request& request) {
  std::map<format_id_t, std::uint32_t> matches;
  bool undecided = false;
  for (const Signature& signature : kSignatures) {
    const Match match = Compare(signature, data);
    undecided |= match == kMatchesSoFar;
    if (match == kMatches && request.Wants(signature.format)) {
      std::uint32_t& confidence = matches[signature.format];
      // Several signatures may share a format; the strongest counts.
      confidence = std::max(confidence, signature.confidence);
    }
  }
  if (matches.empty()) return undecided ? request.ShortInput() : eNotMatched;

  Answer answer;
  // The map ascends, so putting each in front gives descending ids: 3, 7 becomes 7, 3.
  for (const auto& [format, confidence] : matches) answer.PutInFront(format, confidence);
  if (undecided && request.partial) answer.MarkPartial();
  return answer;
}

constexpr auto kCapabilities = [] {
  auto rows = std::to_array(kSignatureCapabilities);
  std::ranges::sort(rows, {}, [](const FormatCapability& row) {
    return std::tuple(row.formatId, row.subformat);
  });
  return rows;
}();

}  // namespace

constinit const Agent SignatureScanner{kCapabilities, Recognize};

}  // namespace format_recognizer::signature_scanner
