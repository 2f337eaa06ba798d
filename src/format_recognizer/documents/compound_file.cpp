/*
 * Finds the sectors of a compound file by following chains of sector numbers, and reads directory
 * entries and streams through them. Open takes the starts of the chains from the header; after it,
 * ReadNextEntry walks the directory, whose first entry gives the mini stream that ReadSmallStream
 * needs. Follow does the walking for each kind of chain, with a function that looks up the
 * successor in a table. What has been found stays in the chain and the sector cache, so a call
 * that failed for lack of data can be repeated after Extend.
 */
#include "format_recognizer/documents/compound_file.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kEntrySize = 128;
constexpr std::uint32_t kFatSectorsInHeader = 109;
constexpr std::uint64_t kLongestChain = 16 * 1024 * 1024;
constexpr std::uint64_t kMostCachedBytes = 4 * 1024 * 1024;

// The size counts bytes: 10 gives four characters, at 0, 2, 4 and 6. A size that is odd or above
// 64 gives an empty name, as for an unused entry.
std::u16string ReadName(Bytes entry) {
  const std::uint16_t size = entry.Le16(64);  // with the terminator
  std::u16string name;
  if (size > 64 || size % 2 != 0) return name;
  for (std::uint32_t at = 0; at + 2 < size; at += 2) name += static_cast<char16_t>(entry.Le16(at));
  return name;
}

}  // namespace

bool CompoundFile::HasSignature(Bytes data) {
  return data.Matches(0, "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1") ||
         data.Matches(0, "\x0E\x11\xFC\x0D\xD0\xCF\x11\xE0");
}

result_t CompoundFile::Open() {
  Bytes header;
  if (const result_t read = window_.Read(0, kHeaderSize, header); Failed(read)) return read;
  const std::uint16_t shift = header.Le16(30);
  const std::uint16_t mini_shift = header.Le16(32);
  // Sectors have 512 to 16384 bytes, the latter being kLargestSector. Nothing is stored before
  // this check, so Open can be repeated after a failed read.
  if (shift < 9 || shift > 14) return eNotMatched;

  has_short_sizes_ = header.Le16(26) == 3;
  sector_size_ = 1u << shift;
  // ReadSmallStream takes each mini sector from a single sector, so it must not be the larger one.
  mini_sector_size_ = mini_shift > shift ? 64 : 1u << mini_shift;
  mini_cutoff_ = header.Le32(56);
  directory_ = Chain(header.Le32(48));
  mini_fat_ = Chain(header.Le32(60));
  difat_ = Chain(header.Le32(68));
  for (std::uint32_t index = 0; index < kFatSectorsInHeader; ++index) {
    first_fat_sectors_.push_back(header.Le32(76 + 4 * index));
  }
  return sOk;
}

result_t CompoundFile::ReadNextEntry(CompoundEntry& entry) {
  const std::uint64_t offset = next_entry_ * kEntrySize;
  // A sector is loaded when its first entry is due: one of 512 bytes holds four, so entry 5, at
  // 640, comes from the copy made for entry 4. The count goes up only on success.
  if (offset % sector_size_ == 0) {
    std::uint32_t sector;
    Bytes bytes;
    result_t result = Follow(directory_, &CompoundFile::NextInFat, offset / sector_size_, sector);
    if (Succeeded(result)) result = ReadSector(sector, bytes);
    if (Failed(result)) return result;
    directory_sector_ = bytes.text();
  }

  const Bytes stored = Bytes(directory_sector_).Part(offset % sector_size_, kEntrySize);
  constexpr std::uint8_t kStream = 2;
  entry = {ReadName(stored), stored[66] == kStream, stored.Le32(116),
           has_short_sizes_ ? std::min(stored.Le32(120), 0x80000000) : stored.Le64(120)};
  if (next_entry_++ == 0) mini_stream_ = Chain(entry.first_sector);  // it is the root's content
  return sOk;
}

result_t CompoundFile::ReadFirstSector(const CompoundEntry& stream, Bytes& sector) {
  return ReadSector(stream.first_sector, sector);
}

std::optional<std::string> CompoundFile::ReadSmallStream(const CompoundEntry& stream,
                                                         std::uint32_t count) {
  if (stream.size < count) return std::nullopt;
  Chain chain(stream.first_sector);
  std::string content;
  while (content.size() < count) {
    std::uint32_t mini_sector, sector;
    Bytes bytes;
    if (Failed(Follow(chain, &CompoundFile::NextInMiniFat, content.size() / mini_sector_size_,
                      mini_sector))) {
      return std::nullopt;
    }
    // Mini sector 10 of 64 bytes is at 640 in the mini stream: with sectors of 512 bytes, that is
    // 128 bytes into the second sector of its chain.
    const std::uint64_t offset = std::uint64_t{mini_sector} * mini_sector_size_;
    if (Failed(Follow(mini_stream_, &CompoundFile::NextInFat, offset / sector_size_, sector)) ||
        Failed(ReadAndKeep(sector, bytes))) {
      return std::nullopt;
    }
    content += bytes.Part(offset % sector_size_, mini_sector_size_).text();
  }
  content.resize(count);
  return content;
}

result_t CompoundFile::Follow(Chain& chain, FindNext find_next, std::uint64_t index,
                              std::uint32_t& sector) {
  if (index >= kLongestChain / sector_size_) return eNotMatched;
  // Goes on from the last sector known. A failed lookup leaves the chain as it was, to be
  // continued later; a number seen before means a loop.
  while (chain.sectors.size() <= index) {
    std::uint32_t next = chain.first;
    if (!chain.sectors.empty()) {
      if (const result_t found = (this->*find_next)(chain.sectors.back(), next); Failed(found)) {
        return found;
      }
    }
    if (next >= kFirstMark || !chain.visited.insert(next).second) return eNotMatched;
    chain.sectors.push_back(next);
  }
  sector = chain.sectors[index];
  return sOk;
}

result_t CompoundFile::NextInFat(std::uint32_t sector, std::uint32_t& next) {
  std::uint32_t index = sector / entries_per_table();
  std::uint32_t fat_sector;
  if (index < kFatSectorsInHeader) {
    fat_sector = first_fat_sectors_[index];
  } else {
    // With 512-byte sectors, sector 14000 has its entry in table 109, the first that the header
    // has no room for: entry 0 of the first DIFAT sector names that table, and entry 48 of it is
    // the answer.
    index -= kFatSectorsInHeader;
    const std::uint32_t per_sector = entries_per_table() - 1;  // the last one links the chain
    std::uint32_t difat_sector;
    result_t result = Follow(difat_, &CompoundFile::NextInDifat, index / per_sector, difat_sector);
    if (Succeeded(result)) result = ReadTableEntry(difat_sector, index % per_sector, fat_sector);
    if (Failed(result)) return result;
  }
  return ReadTableEntry(fat_sector, sector % entries_per_table(), next);
}

result_t CompoundFile::NextInDifat(std::uint32_t sector, std::uint32_t& next) {
  return ReadTableEntry(sector, entries_per_table() - 1, next);
}

result_t CompoundFile::NextInMiniFat(std::uint32_t sector, std::uint32_t& next) {
  std::uint32_t table;
  const result_t found =
      Follow(mini_fat_, &CompoundFile::NextInFat, sector / entries_per_table(), table);
  return Failed(found) ? found : ReadTableEntry(table, sector % entries_per_table(), next);
}

result_t CompoundFile::ReadSector(std::uint32_t sector, Bytes& bytes) {
  if (sector >= kFirstMark) return oxu::eInvalidArgument;
  // The header takes the place of one sector, so sector 0 starts at `sector_size_`. The product
  // needs 64 bits.
  return window_.Read((std::uint64_t{sector} + 1) * sector_size_, sector_size_, bytes);
}

result_t CompoundFile::ReadAndKeep(std::uint32_t sector, Bytes& bytes) {
  auto kept = kept_.find(sector);
  if (kept == kept_.end()) {
    if (const result_t read = ReadSector(sector, bytes); Failed(read)) return read;
    // The whole cache is dropped at the limit, which also ends the life of bytes handed out
    // before.
    if (kept_.size() * sector_size_ >= kMostCachedBytes) kept_.clear();
    kept = kept_.emplace(sector, bytes.text()).first;
  }
  bytes = Bytes(kept->second);
  return sOk;
}

result_t CompoundFile::ReadTableEntry(std::uint32_t sector, std::uint32_t index,
                                      std::uint32_t& entry) {
  Bytes table;
  const result_t read = ReadAndKeep(sector, table);
  if (Succeeded(read)) entry = table.Le32(4 * index);
  return read;
}

}  // namespace format_recognizer
