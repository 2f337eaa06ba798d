/*
 * Reads the headers of a portable executable in steps: the constructor takes the file header,
 * ReadOptionalHeader adds the fields and directories of the optional header, and OffsetOf then
 * maps addresses through the sections. Nothing here fills `sections`, so the caller must do that
 * before it asks for an offset.
 */
#include "format_recognizer/programs/pe_image.h"

namespace format_recognizer {

PeSection::PeSection(Bytes header)
    : size(header.Le32(8)), address(header.Le32(12)), file_offset(header.Le32(20)) {
  constexpr std::uint32_t kHasCode = 0x20;
  constexpr std::uint32_t kExecutable = 0x20000000;
  is_code = header.Le32(36) & (kHasCode | kExecutable);
}

bool PeImage::IsFileHeader(Bytes header) {
  const PeImage image(header);
  // The optional header must reach at least to byte 70, because `subsystem` is two bytes at 68.
  return header.Matches(0, "PE\0\0"sv) && image.section_count > 0 &&
         image.optional_header_size >= kSizeToSubsystem;
}

PeImage::PeImage(Bytes file_header)
    : machine(file_header.Le16(4)),
      section_count(file_header.Le16(6)),
      optional_header_size(file_header.Le16(20)),
      characteristics(file_header.Le16(22)) {}

void PeImage::ReadOptionalHeader(Bytes header) {
  constexpr std::uint16_t kMagic32 = 0x10B;
  constexpr std::uint16_t kMagic64 = 0x20B;
  is_64_bit = header.Le16(0) == kMagic64;
  code_size = header.Le32(4);
  entry_point = header.Le32(16);
  base = is_64_bit ? header.Le64(24) : header.Le32(28);
  subsystem = header.Le16(68);
  if (!is_64_bit && header.Le16(0) != kMagic32) return;

  const std::uint64_t first = is_64_bit ? 112 : 96;
  // The count stands just before the table, at 108 or 92. It is multiplied in 64 bits, as
  // 0x20000000 * 8 would wrap to zero in 32.
  const Bytes table = header.Part(first, std::uint64_t{8} * header.Le32(first - 4));
  const auto directory = [table](int index) { return PeDirectory::At(table, 8 * index); };
  exports = directory(0);
  imports = directory(1);
  resources = directory(2);
  tls = directory(9);
  import_addresses = directory(12);
  runtime = directory(14);
}

std::optional<std::uint64_t> PeImage::OffsetOf(std::uint64_t address) const {
  for (const PeSection& section : sections) {
    if (section.Holds(address)) return section.OffsetOf(address);
  }
  return std::nullopt;
}

}  // namespace format_recognizer
