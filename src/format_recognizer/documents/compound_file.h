// Reads the directory of a compound file (structured storage), and the beginnings of its streams.
//
// A sector that can't be read is eBufferTooSmall; the end of a chain, or a loop in it, is
// eNotMatched. Time and memory don't grow with the file: chains are followed for 16 MiB at most.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "format_recognizer/agent/agent.h"

namespace format_recognizer {

struct CompoundEntry {
  std::u16string name;  // empty for an entry that is not in use
  bool is_stream = false;
  std::uint32_t first_sector = 0;
  std::uint64_t size = 0;
};

class CompoundFile {
 public:
  static constexpr std::uint32_t kSignatureSize = 8;
  static constexpr std::uint32_t kHeaderSize = 512;
  static constexpr std::uint32_t kLargestSector = 1 << 14;

  static bool HasSignature(Bytes data);

  // The window answers eBufferTooSmall beyond its end.
  explicit CompoundFile(DataWindow window) : window_(std::move(window)) {}

  // Goes on in the same data, of which there is more now.
  void Extend(DataWindow window) { window_ = std::move(window); }

  // Reads the header. Must come first.
  result_t Open();

  result_t ReadNextEntry(CompoundEntry& entry);
  // The last one will be the next one again.
  void PutBackEntry() { --next_entry_; }

  bool IsInMiniStream(const CompoundEntry& stream) const { return stream.size < mini_cutoff_; }
  // Of a stream that has sectors of its own. The bytes are valid until the next call.
  result_t ReadFirstSector(const CompoundEntry& stream, Bytes& sector);
  // The first `count` bytes of a stream in the mini stream, if it has that many.
  std::optional<std::string> ReadSmallStream(const CompoundEntry& stream, std::uint32_t count);

 private:
  // The sectors of a chain, as far as it has been followed.
  struct Chain {
    explicit Chain(std::uint32_t first_sector = kFirstMark) : first(first_sector) {}

    std::uint32_t first;
    std::vector<std::uint32_t> sectors;
    std::unordered_set<std::uint32_t> visited;
  };
  using FindNext = result_t (CompoundFile::*)(std::uint32_t sector, std::uint32_t& next);

  // From here on, numbers are no sectors.
  static constexpr std::uint32_t kFirstMark = 0xFFFFFFFC;

  result_t Follow(Chain& chain, FindNext find_next, std::uint64_t index, std::uint32_t& sector);
  result_t NextInFat(std::uint32_t sector, std::uint32_t& next);
  result_t NextInDifat(std::uint32_t sector, std::uint32_t& next);
  result_t NextInMiniFat(std::uint32_t sector, std::uint32_t& next);

  result_t ReadSector(std::uint32_t sector, Bytes& bytes);
  // The same for one that is likely to be read again.
  result_t ReadAndKeep(std::uint32_t sector, Bytes& bytes);
  result_t ReadTableEntry(std::uint32_t sector, std::uint32_t index, std::uint32_t& entry);
  std::uint32_t entries_per_table() const { return sector_size_ / 4; }

  DataWindow window_;
  bool has_short_sizes_ = false;
  std::uint32_t sector_size_ = 0;
  std::uint32_t mini_sector_size_ = 0;
  std::uint32_t mini_cutoff_ = 0;
  std::vector<std::uint32_t> first_fat_sectors_;
  Chain directory_, difat_, mini_fat_, mini_stream_;

  std::unordered_map<std::uint32_t, std::string> kept_;
  std::string directory_sector_;
  std::uint64_t next_entry_ = 0;
};

}  // namespace format_recognizer
