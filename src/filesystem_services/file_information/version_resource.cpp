/*
 * Finds the version block of an executable and reads it into memory. A PE file is searched depth
 * first through its resource tree by PeVersionSearch, an NE file by one pass over its flat
 * resource table. Both end in ReadBlock, which checks the claimed length against the size of the
 * resource. Failures travel as ImageError; within the PE search, one from a subdirectory is kept
 * in failure_ while the search goes on.
 */
#include "filesystem_services/file_information/version_resource.h"

#include <algorithm>
#include <optional>
#include <utility>

#include <oxu/filesystem_services/file_information.h>

#include "filesystem_services/file_information/executable_format.h"
#include "filesystem_services/file_information/pe_resources.h"

namespace oxu {
namespace {

using Block = std::vector<std::uint8_t>;

Block ReadBlock(ImageReader& reader, std::uint64_t offset, std::uint64_t size) {
  constexpr std::uint64_t kLongestBlock = 0xFFFF;  // it tells its length in 16 bits
  Block block(std::min(size, kLongestBlock));
  const result_t result = AnswerImageErrors([&] {
    // The whole size is required, even where the buffer takes no more than the first 0xFFFF bytes.
    reader.RequireRange(offset, size);
    reader.Read(offset, block);
  });
  if (Failed(result)) throw ImageError{eUnusableExecutable};

  // A block may claim somewhat more than the resource holds; that counts as zeros.
  block.resize(std::max<std::size_t>(block.size(), 2));
  const std::uint64_t length = U16(block, 0);
  // With a size of 1000 the bound is 3000, so a length up to 1498 passes. Below 683 bytes the
  // bound stays at 2048, which lets lengths up to 1022 through.
  if (2 * length + 4 > std::max<std::uint64_t>(3 * size, 2048)) throw ImageError{eNotFound};
  block.resize(std::max<std::size_t>(block.size(), length));
  return block;
}

class PeVersionSearch {
 public:
  PeVersionSearch(PeResources& resources, std::uint16_t language)
      : resources_(resources), language_(language) {}

  Block Run() {
    std::optional<Block> block = Walk(resources_.ReadRoot(), 0);
    if (!block) throw ImageError{failure_};
    return std::move(*block);
  }

 private:
  static constexpr int kDeepest = 4;
  // The low ten bits of a language: 0x0409 and 0x0809 both give 9.
  static constexpr std::uint32_t kPrimaryLanguage = 0x3FF;
  static constexpr std::uint32_t kEnglish = 9;

  // Subdirectories are entered as they are met, and the first block found in one ends the search.
  // The choice by language is thus made among the data entries of a single directory.
  std::optional<Block> Walk(const PeResources::Directory& directory, int depth) {
    std::optional<PeResources::Entry> taken;
    for (std::uint32_t index = 0; index < directory.count && Spend(1); ++index) {
      const PeResources::Entry entry = resources_.ReadEntry(directory, index);
      if (entry.is_directory) {
        // At the root, directories of other types are passed over. The limit on depth also ends a
        // tree that loops back into itself.
        if (depth == kDeepest || (depth == 0 && entry.id != kResourceVersion)) continue;
        if (std::optional<Block> block = Enter(entry, depth + 1)) return block;
      } else if (entry.id == language_) {
        taken = entry;
        break;
      } else if (!taken || (entry.id & kPrimaryLanguage) == kEnglish) {
        taken = entry;
      }
    }
    if (!taken || !Spend(kCostOfData)) return std::nullopt;

    const PeResources::Data data = resources_.ReadData(*taken);
    // An offset of 0 stands for "nothing here", both for empty data and for an address in no
    // section.
    const std::uint64_t offset = data.size == 0 ? 0 : resources_.FileOffsetOf(data.address);
    if (offset == 0) return std::nullopt;
    return ReadBlock(resources_.reader(), offset, data.size);
  }

  // A directory that is broken doesn't hide those after it.
  std::optional<Block> Enter(const PeResources::Entry& entry, int depth) {
    try {
      return Walk(resources_.ReadDirectory(entry), depth);
    } catch (const ImageError& error) {
      // The latest error replaces earlier ones, and Run raises it if no block turns up.
      failure_ = error.result;
      Spend(kCostOfData);
      return std::nullopt;
    }
  }

  // The entries of all levels may lead to one and the same directory, so the work is limited: to
  // more entries than one directory can have, or to a few hundred attempts that come to nothing.
  static constexpr std::int64_t kCostOfData = 1024;
  // Once below zero the budget stays there, so the loops on all levels end. 1 << 18 pays for 256
  // attempts at 1024 each.
  bool Spend(std::int64_t cost) { return (budget_ -= cost) >= 0; }

  PeResources& resources_;
  const std::uint16_t language_;
  std::int64_t budget_ = 1 << 18;
  result_t failure_ = eUnusableExecutable;
};

Block ReadNeVersion(ImageReader& reader, std::uint64_t header) {
  constexpr std::uint16_t kNumberedVersionType = 0x8000 | kResourceVersion;
  constexpr std::size_t kTypeSize = 8, kResourceSize = 12;

  const auto ne_header = reader.Read<64>(header);
  const std::uint16_t table = U16(ne_header, 36);
  // The offset counts from the NE header, so a table that began within those 64 bytes would
  // overlap it.
  if (table < ne_header.size()) throw ImageError{eUnusableExecutable};
  std::uint64_t at = header + table;
  const std::uint16_t shift = U16(reader.Read<2>(at), 0);
  if (shift >= 32) throw ImageError{eUnusableExecutable};

  // A type of 0 ends the table. Each round moves on by at least the 8 bytes of a type; with 3
  // resources it is 8 + 3 * 12 = 44.
  for (at += 2; U16(reader.Read<2>(at), 0) != 0;) {
    const auto type = reader.Read<kTypeSize>(at);
    const std::uint64_t end = at + kTypeSize + U16(type, 2) * kResourceSize;
    for (at += kTypeSize; U16(type, 0) == kNumberedVersionType && at < end; at += kResourceSize) {
      const auto resource = reader.Read<kResourceSize>(at);
      const std::uint64_t offset = U16(resource, 0), length = U16(resource, 2);
      // Offset and length are stored in units of 1 << shift: with a shift of 4, 0x120 means
      // 0x1200. As 64-bit numbers they can't overflow with a shift below 32.
      if (length != 0) return ReadBlock(reader, offset << shift, length << shift);
    }
    at = end;
  }
  throw ImageError{eUnusableExecutable};
}

}  // namespace

Block ReadVersionResource(ImageReader reader, std::uint16_t language) {
  const ExecutableFormat format = RecognizeExecutable(reader);
  if (format.kind == ExecutableFormat::kNe) return ReadNeVersion(reader, format.header);
  if (format.kind != ExecutableFormat::kPe) throw ImageError{eUnusableExecutable};
  // The reader is given away here, so the format has to be recognized before.
  PeResources resources(std::move(reader), format.header);
  return PeVersionSearch(resources, language).Run();
}

}  // namespace oxu
