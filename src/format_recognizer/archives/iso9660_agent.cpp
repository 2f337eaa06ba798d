// Optical disc images, by their first two volume descriptors (ECMA-119, ECMA-167).

#include "format_recognizer/archives/archive_agents.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kIdentifierSize = 5;
// The first descriptor follows 16 reserved sectors of 2048 bytes, and a type byte precedes its
// identifier: 16 * 2048 + 1 = 32769.
constexpr std::uint32_t kFirstIdentifier = 16 * 2048 + 1;
constexpr std::uint32_t kSecondIdentifier = 17 * 2048 + 1;

result_t TestIdentifier(DataWindow& window, std::uint64_t offset) {
  static constexpr std::string_view kIdentifiers[] = {"BEA01", "BOOT2", "CD001", "CDW02",
                                                      "NSR02", "NSR03", "TEA01"};
  Bytes identifier;
  if (const result_t read = window.Read(offset, kIdentifierSize, identifier); Failed(read)) {
    return read;
  }
  // Either descriptor may have any identifier of the list; the two aren't checked against each
  // other.
  return std::ranges::count(kIdentifiers, identifier.text()) != 0 ? sOk : eNotMatched;
}

Answer Classify(DataWindow window) {
  if (const result_t first = TestIdentifier(window, kFirstIdentifier); Failed(first)) return first;
  // A failure here isn't returned, since the first identifier is enough for an answer. It lowers
  // the confidence from 100 to 90, and a buffer that ends too early also turns the code into
  // sPartialOk.
  const result_t second = TestIdentifier(window, kSecondIdentifier);
  return {ArchiveIso, Succeeded(second) ? 100u : 90u, second == eBufferTooSmall ? sPartialOk : sOk};
}

Answer Recognize(Bytes data, const Request& request) {
  return Classify({data, request.ShortInput()});
}

Answer RecognizeIO(oxu::IIO& io, const Request&) { return Classify({io, kIdentifierSize}); }

// The minimum covers the first identifier only: 32769 + 5 = 32774 bytes.
constexpr auto kCapabilities =
    Capabilities({ArchiveIso}, {.min = kFirstIdentifier + kIdentifierSize});

}  // namespace

constinit const Agent Iso9660Agent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
