/*
 * Walks the resource tree of a PE file by reading small pieces at computed offsets. The
 * constructor goes from the headers to the section that holds the resources and keeps its file
 * offset as root_; directories and entries are found relative to that. The data itself is given by
 * its address in memory, which FileOffsetOf translates with the section table. Section headers are
 * read when a search first gets to them, and kept.
 */
#include "filesystem_services/file_information/pe_resources.h"

#include <utility>

#include <oxu/filesystem_services/file_information.h>

namespace oxu {
namespace {

constexpr std::size_t kFileHeaderEnd = 24;  // with the signature
constexpr std::size_t kSectionHeaderSize = 40;
constexpr std::size_t kDataDirectorySize = 8;
constexpr std::size_t kDataDirectories = 16;  // the optional header ends with them
constexpr std::size_t kResourceDirectoryIndex = 2;

// 0 for a magic number that there isn't.
std::size_t OptionalHeaderSize(std::uint16_t magic) {
  return magic == 0x10B ? 224 : magic == 0x20B ? 240 : 0;
}

}  // namespace

// Returns the first section that fits, or null. Indexes rise by one from 0, so a header that isn't
// kept yet is always the next to append. Every section looked at costs one of section_budget_,
// which is not refilled here: it bounds the work of all searches together, not of one.
template <class Fits>
const PeResources::Section* PeResources::FindSection(Fits fits) {
  for (std::size_t index = 0; index < section_count_; ++index) {
    if (index == sections_.size()) {
      const auto header =
          reader_.Read<kSectionHeaderSize>(section_table_ + index * kSectionHeaderSize);
      // A section without a virtual size is taken to be as long as its data in the file.
      const std::uint32_t virtual_size = U32(header, 8);
      sections_.push_back({.address = U32(header, 12),
                           .size = virtual_size != 0 ? virtual_size : U32(header, 16),
                           .offset = U32(header, 20)});
    }
    if (--section_budget_ < 0) throw ImageError{eUnusableExecutable};
    if (fits(sections_[index])) return &sections_[index];
  }
  return nullptr;
}

PeResources::PeResources(ImageReader reader, std::uint64_t header) : reader_(std::move(reader)) {
  const auto start = reader_.Read<kFileHeaderEnd + 2>(header);
  const std::size_t declared_size = U16(start, 20);
  const std::size_t size = OptionalHeaderSize(U16(start, kFileHeaderEnd));
  if (size == 0 || declared_size < size) throw ImageError{eUnusableExecutable};
  // The section table follows the declared size of the optional header, which may be larger than
  // the size known for its magic number. The data directories below are placed by the known size
  // instead.
  section_table_ = header + kFileHeaderEnd + declared_size;
  section_count_ = U16(start, 6);

  constexpr std::size_t kTableSize = kDataDirectories * kDataDirectorySize;
  // For the magic number 0x20B the table begins at 24 + 240 - 128 = 136 from the header, and the
  // resource directory's address is at 136 + 2 * 8 = 152.
  const auto table = reader_.Read<kTableSize>(header + kFileHeaderEnd + size - kTableSize);
  const std::uint32_t address = U32(table, kResourceDirectoryIndex * kDataDirectorySize);
  if (address == 0 || U32(table, kResourceDirectoryIndex * kDataDirectorySize + 4) == 0) {
    throw ImageError{eUnusableExecutable};
  }

  // The resources must begin exactly where a section does; an address further inside isn't
  // accepted. Thus the offset of the section is that of the root.
  const Section* const section =
      FindSection([address](const Section& section) { return section.address == address; });
  if (!section) throw ImageError{eNotFound};
  root_ = section->offset;
}

PeResources::Entry PeResources::ReadEntry(const Directory& directory, std::uint32_t index) {
  constexpr std::uint32_t kDirectoryBit = 0x80000000;
  const auto entry = reader_.Read<8>(directory.entries + std::uint64_t{index} * 8);
  // The highest bit tells a directory from data, and the others are the distance from the root:
  // with the root at 0x400, 0x80000018 is a directory at 0x418.
  const std::uint32_t target = U32(entry, 4);
  return {U32(entry, 0), (target & kDirectoryBit) != 0, root_ + (target & ~kDirectoryBit)};
}

PeResources::Data PeResources::ReadData(const Entry& entry) {
  const auto data = reader_.Read<16>(entry.target);
  return {U32(data, 0), U32(data, 4)};
}

// For a section at address 0x2000 with size 0x1000 and file offset 0x600, the address 0x2010 gives
// 0x610, and 0x3000 is already outside. Only the beginning of the data is looked up, so its size
// is still to be checked by who reads it.
std::uint64_t PeResources::FileOffsetOf(std::uint32_t address) {
  const Section* const section = FindSection([address](const Section& section) {
    return address >= section.address && address - section.address < section.size;
  });
  return section ? std::uint64_t{section->offset} + (address - section->address) : 0;
}

PeResources::Directory PeResources::ReadDirectoryAt(std::uint64_t offset) {
  const auto header = reader_.Read<16>(offset);
  // Entries with names and those with ids are counted separately but lie in one row. The sum is
  // made in 32 bits, as two counts of 65535 don't fit in 16.
  return {offset + header.size(), std::uint32_t{U16(header, 12)} + U16(header, 14)};
}

}  // namespace oxu
