// Virtual hard disks of a fixed size: a raw disk image with a footer. Where the end can't be seen,
// a partition table is all there is to go by.

#include "format_recognizer/archives/archive_agents.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kSectorSize = 512;
constexpr std::uint32_t kPartitionSize = 16;
constexpr std::uint32_t kPartitionCount = 4;

// One partition that covers the disk, which has its real table in the next sector.
bool IsProtective(Bytes table) {
  return table[0] == 0 && (table[4] == 0xEE || table[4] == 0xEF) && table.Le32(8) == 1 &&
         table.From(kPartitionSize).IsAllZeros();
}

bool HasActiveNeighbours(Bytes table) {
  constexpr std::uint8_t kActive = 0x80;
  for (std::uint64_t at = kPartitionSize; at < table.size(); at += kPartitionSize) {
    if (table[at - kPartitionSize] & table[at] & kActive) return true;
  }
  return false;
}

Answer Recognize(Bytes data, const Request&) {
  if (data.size() < kSectorSize) return eBufferTooSmall;
  if (data.Le16(510) != 0xAA55) return eNotMatched;

  const Bytes table = data.Part(446, kPartitionCount * kPartitionSize);
  if (!IsProtective(table)) {
    return HasActiveNeighbours(table) ? eNotMatched : Answer(ArchiveVhd, 20);
  }
  if (!data.Has(kSectorSize, 8)) return eBufferTooSmall;
  return data.Matches(kSectorSize, "EFI PART") ? Answer(ArchiveVhd, 50) : eNotMatched;
}

Answer RecognizeIO(oxu::IIO& io, const Request& request) {
  constexpr std::string_view kCookie = "conectix";
  DataWindow window(io, kCookie.size() + 1);  // early footers are a byte shorter
  std::uint64_t size = 0;
  Bytes footer;
  if (Failed(io.GetSize(&size)) || size < kSectorSize ||
      Failed(window.Read(size - kSectorSize, kCookie.size() + 1, footer))) {
    return eNotMatched;
  }
  return footer.Contains(kCookie) ? request.IfWanted(ArchiveVhd, 100) : eNotMatched;
}

constexpr auto kCapabilities =
    Capabilities({ArchiveVhd}, {.subformat = 1, .min = kSectorSize, .cost = 0});

}  // namespace

constinit const Agent VhdAgent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
