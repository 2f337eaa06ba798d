/*
 * Adds up the bytes of a tar header, with the checksum field counted as 8 * 32 = 256, and compares
 * the sum with the octal number in that field.
 */
#include "format_recognizer/archives/tar_header.h"

#include <numeric>

namespace format_recognizer {
namespace {

constexpr std::uint32_t kChecksumOffset = 148;
constexpr std::uint32_t kChecksumSize = 8;

std::uint32_t Sum(Bytes bytes) { return std::accumulate(bytes.begin(), bytes.end(), 0u); }

}  // namespace

bool IsTarHeader(Bytes data) {
  if (data.size() < kTarHeaderSize) return false;
  const Bytes field = data.Part(kChecksumOffset, kChecksumSize);
  std::uint64_t at = field.text().find_first_not_of(' ');
  if (at == Bytes::kNowhere) return false;

  std::uint32_t stored = 0;
  for (; field[at] >= '0' && field[at] <= '7'; ++at) stored = stored * 8 + (field[at] - '0');
  const Bytes rest = field.From(at);
  // Up to two blanks or zero bytes may end the number. A block of zeros fails here: it has no
  // digits, so all 8 bytes of the field are left over.
  if (rest.size() > 2 || rest.text().find_first_not_of(" \0"sv) != Bytes::kNowhere) return false;

  // The field itself counts as blanks.
  return stored == Sum(data.First(kTarHeaderSize)) - Sum(field) + kChecksumSize * ' ';
}

}  // namespace format_recognizer
