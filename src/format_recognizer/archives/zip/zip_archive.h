// The records of a ZIP archive. Offsets count from its first local header.
//
// Broken records are eNotMatched; those beyond the data are what the window answers there.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "format_recognizer/agent/agent.h"

namespace format_recognizer {

struct ZipEntry {
  // No name that tells a format is as long, and a directory can list one of 64 KiB over and over.
  static constexpr std::uint64_t kLongestName = 32;

  std::uint64_t offset = 0;
  std::string name;  // of a longer one, its end
  std::uint16_t version = 0;
  std::uint16_t flags = 0;
  std::uint16_t method = 0;
  std::uint16_t name_size = 0;
  std::uint16_t extra_size = 0;
  std::uint64_t packed_size = 0;
  std::uint64_t size = 0;

  // Set by Measure.
  std::uint64_t end = 0;
  bool has_java_mark = false;

  std::uint64_t data_offset() const;
  bool IsStored() const { return method == 0; }
};

// Where a walk of the central directory stands.
struct ZipDirectory {
  std::uint64_t offset = 0;
  std::uint64_t entries_left = 0;
};

class ZipArchive {
 public:
  // Where a data descriptor is looked for.
  struct Search {
    std::uint64_t from = 0;
    std::uint64_t reached = 0;
    bool found = false;
  };
  struct Unpacking;
  struct Progress {
    Search search;
    std::shared_ptr<Unpacking> unpacking;
  };

  static constexpr std::uint32_t kLargestRead = 4096;
  static constexpr std::uint32_t kLongestPrefix = 8192;  // with the first header

  ZipArchive(DataWindow window, std::uint64_t size)
      : window_(std::move(window)), listing_(window_), size_(size) {}

  // Finds the first local header. Must come first.
  result_t Open();

  // Takes up what was begun on the same data when that was shorter.
  void Resume(const Progress& progress) { progress_ = progress; }
  const Progress& progress() const { return progress_; }

  bool HasPrefix() const { return has_prefix_; }
  std::uint64_t size() const { return size_; }

  // sFalse when there is something else at `offset`.
  result_t ReadEntry(std::uint64_t offset, ZipEntry& entry);
  // Finds the true sizes. Where they follow the data, that takes a search through all of it.
  result_t Measure(ZipEntry& entry);
  // The first `most` bytes of a measured entry. A stored one must not have more.
  result_t Extract(const ZipEntry& entry, std::uint64_t most, std::vector<std::uint8_t>& content);

  result_t FindDirectory(ZipDirectory& directory, std::uint64_t longest_comment = 0x10000);
  // Reads the local header that the directory's next one points to; sFalse after the last.
  result_t ReadNextEntry(ZipDirectory& directory, ZipEntry& entry);

 private:
  struct Record {
    std::string_view signature;
    std::uint32_t size;
  };
  static constexpr Record kLocalHeader{"PK\3\4", 30};
  static constexpr Record kDataDescriptor{"PK\7\x08", 16};
  static constexpr Record kDirectoryHeader{"PK\1\2", 46};
  static constexpr Record kDirectoryEnd{"PK\5\6", 22};
  static constexpr Record kZip64Locator{"PK\6\7", 20};
  static constexpr Record kZip64DirectoryEnd{"PK\6\6", 56};
  friend ZipEntry;

  result_t Read(const Record& record, std::uint64_t offset, Bytes& bytes);
  // Moves `offset` to the first such record that ends within `reach` bytes from it.
  result_t Find(const Record& record, std::uint64_t reach, std::uint64_t& offset);

  result_t ReadExtraFields(ZipEntry& entry);
  result_t FindDescriptor(std::uint64_t& offset);
  result_t ReadDescriptor(ZipEntry& entry, std::uint64_t& descriptor_size);
  result_t ReadZip64Directory(std::uint64_t directory_end, ZipDirectory& directory);

  DataWindow window_;
  DataWindow listing_;  // the same for the directory, which is read in turns with the entries
  std::uint64_t size_;
  bool has_prefix_ = false;
  Progress progress_;
};

}  // namespace format_recognizer
