// Archives behind a prefix, as in a self-extracting program. A signature at any place proves
// little, so each needs the checksum of the header that follows it.

#include <optional>

#include <oxu/runtime/value/crc32.h>

#include "format_recognizer/archives/archive_agents.h"
#include "format_recognizer/archives/inflater.h"
#include "format_recognizer/archives/tar_header.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kWindowSize = 8192;

std::uint32_t Crc32(Bytes bytes) {
  // The usual CRC-32: it starts with all bits set and is inverted at the end.
  return ~oxu::Crc32Update(0xFFFFFFFFu, bytes.begin(), bytes.end());
}

// Seven bits in each byte, the lowest first. Moves `at` behind the number.
std::optional<std::uint64_t> ReadRarNumber(Bytes data, std::uint64_t& at) {
  // The bytes 0x96 0x01 give 0x16 + (1 << 7) = 150 and move `at` by 2. Data that ends within a
  // number gives nullopt.
  std::uint64_t number = 0;
  for (int shift = 0; shift < 64 && data.Has(at, 1); shift += 7) {
    const std::uint8_t byte = data[at++];
    // The tenth byte has room for a single bit; the shift would silently drop the others.
    if (shift == 63 && byte > 1) break;
    number |= std::uint64_t{byte & 0x7Fu} << shift;
    if (!(byte & 0x80)) return number;
  }
  return std::nullopt;
}

// The checksum at offset 8 covers the size field at 12 as well as the bytes it counts. With a size
// byte of 10, `at` becomes 13 and the header is the 11 bytes from 12 up to 23. The type and the
// flags are then read from where the size ended.
bool IsRar5(Bytes data) {
  constexpr std::uint64_t kHeader = 12;
  constexpr std::uint64_t kMainHeader = 1;
  std::uint64_t at = kHeader;
  const auto size = ReadRarNumber(data, at);
  if (!size || !data.Has(at, *size)) return false;
  const Bytes header = data.First(at + *size).From(kHeader);
  if (ReadRarNumber(data, at) != kMainHeader) return false;
  const auto flags = ReadRarNumber(data, at);
  return flags && *flags <= 0x7F && Crc32(header) == data.Le32(8);
}

// Skips the signature of seven bytes. The header starts with the low 16 bits of a checksum over
// all that follows them, and must be long enough to include its own size field at offset 5.
bool IsRar4(Bytes data) {
  constexpr std::uint8_t kMainHeader = 0x73;
  const Bytes header = data.From(7);
  const std::uint16_t size = header.Le16(5);
  return header[2] == kMainHeader && size > 6 && header.Has(0, size) &&
         (Crc32(header.First(size).From(2)) & 0xFFFF) == header.Le16(0);
}

// The size is tested first because Bytes cuts parts and reads missing numbers as 0, so short data
// could be compared by accident.
bool Is7z(Bytes data) { return data.size() >= 32 && Crc32(data.Part(12, 20)) == data.Le32(8); }

enum GzipFlag : std::uint8_t { kHeaderCrc = 0x02, kExtra = 0x04, kName = 0x08, kComment = 0x10 };

// Walks the optional fields in their order to find the checksum behind them. With only the name
// "a.txt", its zero is at 15, so the first 16 bytes are summed and compared with the two at 16.
bool HasRightGzipHeaderCrc(Bytes data) {
  std::uint64_t at = 10;
  if (data[3] & kExtra) at += 2 + data.Le16(at);
  for (const GzipFlag text : {kName, kComment}) {
    if (!(data[3] & text)) continue;
    const std::uint64_t end = data.Find("\0"sv, at);
    if (end == Bytes::kNowhere) return false;
    at = end + 1;
  }
  return data.Has(at, 2) && (Crc32(data.First(at)) & 0xFFFF) == data.Le16(at);
}

// Most headers have no checksum. That of a short stream, or of a tar header inside, does as well.
bool IsGzip(Bytes data) {
  if (data[3] & kHeaderCrc) return HasRightGzipHeaderCrc(data);
  std::uint8_t content[kTarHeaderSize];
  // The output has room for just one tar header. A stream that ends before filling it is accepted
  // as it is; one that fills it must hold such a header.
  const Inflater::Status status = Inflater(Inflater::kGzip, content).Feed(data);
  return status == Inflater::kEnded ||
         (status == Inflater::kFull && IsTarHeader({content, sizeof content}));
}

constexpr struct {
  std::string_view signature;
  Format format;
  bool (*check)(Bytes from_signature);
} kArchives[] = {
    {"Rar!\x1A\x07\x01\x00"sv, ArchiveRar, IsRar5},
    {"Rar!\x1A\x07\x00"sv, ArchiveRar, IsRar4},
    {"7z\xBC\xAF\x27\x1C", Archive7z, Is7z},
    {"\x1F\x8B\x08", ArchiveGzip, IsGzip},
};

Answer Recognize(Bytes data, const Request& request) {
  const Bytes window = data.First(kWindowSize);
  std::uint64_t first = Bytes::kNowhere;
  // Up to 8192 bytes, more data could complete a header, so the answer depends on whether more may
  // follow. Beyond that the window is full and can't change.
  Answer answer = data.size() <= kWindowSize ? request.ShortInput() : eNotMatched;
  for (const auto& [signature, format, check] : kArchives) {
    if (!request.Wants(format)) continue;
    // The earliest archive wins, whatever its row in the table: if a Rar is confirmed at 900 and
    // then a 7z at 600, the 7z replaces it, and a gzip signature at 700 isn't checked. kNowhere is
    // never below `first`, so it ends the loop too.
    for (auto at = window.Find(signature); at < first; at = window.Find(signature, at + 1)) {
      if (!check(window.From(at))) continue;
      first = at;
      answer = {format, 80};
    }
  }
  return answer;
}

constexpr auto kCapabilities =
    Capabilities({ArchiveRar}, {.subformat = 1, .min = 14, .max = kWindowSize, .accuracy = 80}) +
    Capabilities({ArchiveGzip}, {.subformat = 1, .min = 4, .max = kWindowSize, .accuracy = 80}) +
    Capabilities({Archive7z}, {.subformat = 1, .min = 38, .max = kWindowSize, .accuracy = 80});

}  // namespace

// The settled size is one more than the window, since at exactly 8192 bytes Recognize may still
// ask for more.
constinit const Agent EmbeddedArchiveAgent{kCapabilities, Recognize, nullptr, kWindowSize + 1};

}  // namespace format_recognizer
