// Cabinets, and the documents that are cabinets, by the names of their first files.

#include "format_recognizer/archives/archive_agents.h"

namespace format_recognizer {
namespace {

constexpr std::string_view kSignature = "MSCF";
constexpr std::uint32_t kHeaderSize = 36;
constexpr std::uint32_t kNameOffset = 16;
constexpr std::uint32_t kEntryReadSize = 277;  // with the longest name
constexpr std::uint16_t kMostEntries = 7;

// Who stops feeding at this size never gets to the signature of a larger package.
constexpr std::uint64_t kGuessingSize = 256 * 1024;

// Looks for the start of a DER sequence that holds the signed-data identifier. A second byte of
// 0x82 means that two length bytes follow, so the identifier is expected at offset 4. The 17 bytes
// suffice for up to four length bytes: 2 + 4 + 11.
result_t TestSignatureBlock(DataWindow& window, std::uint64_t offset) {
  constexpr auto kSignedData = "\x06\x09\x2A\x86\x48\x86\xF7\x0D\x01\x07\x02"sv;
  Bytes block;
  if (const result_t read = window.Read(offset, 17, block); Failed(read)) return read;
  const std::uint32_t length_bytes = block[1] > 0x80 ? block[1] - 0x80 : 0;
  return block[0] == 0x30 && block.Matches(2 + length_bytes, kSignedData) ? sOk : eNotMatched;
}

// Gives one verdict for a known document. A failure other than eBufferTooSmall tells Classify that
// this is no such document, and so just a cabinet.
Answer FindDocument(DataWindow& window, bool may_guess) {
  Bytes header;
  if (const result_t read = window.Read(0, kHeaderSize, header); Failed(read)) return read;
  const std::uint32_t cabinet_size = header.Le32(8);
  std::uint64_t offset = header.Le32(16);
  const std::uint16_t file_count = header.Le16(28);
  const bool single_file = header.Le16(26) == 1 && file_count == 1;

  for (int index = 0; index < std::min(file_count, kMostEntries); ++index) {
    Bytes entry;
    if (const result_t read = window.Read(offset, kEntryReadSize, entry); Failed(read)) return read;
    // The end is an offset in the entry, not in the name: "a.xsf" starts at 16 and ends at 21, so
    // the next entry begins 22 bytes after this one.
    const std::uint64_t name_end = entry.Find("\0"sv, kNameOffset);
    if (name_end == Bytes::kNowhere) return eUnexpected;
    const std::string_view name = entry.First(name_end).From(kNameOffset).text();

    // Only the first file's name counts here, whereas .xsf may be any of the first seven.
    if (index == 0 && (name.ends_with(".one") || name.ends_with(".onetoc2"))) {
      return {OfficeOnepkg, 100};
    }
    if (single_file && (name.ends_with(".accdb") || name.ends_with(".accde"))) {
      // The signature is expected right behind the cabinet, at the size that its header gives.
      const result_t signature = TestSignatureBlock(window, cabinet_size);
      if (Succeeded(signature)) return {DatabaseAccdc, 100};
      return signature == eBufferTooSmall && may_guess ? Answer(DatabaseAccdc, 50) : signature;
    }
    if (name.ends_with(".xsf")) return {OfficeXsn, 100};
    offset += name_end + 1;
  }
  return eNotMatched;
}

Answer Classify(DataWindow window, const Request& request, bool may_guess) {
  if (!window.ReadSome(0, kSignature.size()).Matches(0, kSignature)) return eNotMatched;
  Answer document = FindDocument(window, may_guess);
  // More bytes could still reveal a document, so the data isn't called a plain cabinet yet.
  if (document.code() == eBufferTooSmall) return document;
  if (Failed(document.code())) return request.IfWanted(ArchiveCab, 100);
  // There is a first verdict, because Answer::code() turns a success without verdicts into
  // eNotMatched. A document that isn't wanted is not offered as a cabinet instead.
  return request.Wants(document.verdicts().front().format) ? document : eNotMatched;
}

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < kSignature.size()) return request.ShortInput();
  // Only at exactly this size: with more data the signature block may yet come into reach.
  const bool may_guess = request.partial && data.size() == kGuessingSize;
  return Classify({data, eBufferTooSmall}, request, may_guess);
}

Answer RecognizeIO(oxu::IIO& io, const Request& request) {
  // The capacity is the largest single read made above. Reads beyond the end give eNotMatched
  // here, so a stream whose entries can't be read counts as a plain cabinet.
  return Classify({io, kEntryReadSize}, request, false);
}

constexpr auto kCapabilities =
    Capabilities({ArchiveCab, DatabaseAccdc, OfficeOnepkg, OfficeXsn}, {.min = 4});

}  // namespace

constinit const Agent CabAgent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
