// The tree of resources of a PE file: types, below them names, below them languages.
#pragma once

#include <cstdint>
#include <vector>

#include "filesystem_services/file_information/image_reader.h"

namespace oxu {

enum ResourceType : std::uint32_t {
  kResourceIcon = 3,
  kResourceIconGroup = 14,
  kResourceVersion = 16,
};

// Every operation raises ImageError.
class PeResources {
 public:
  struct Directory {
    std::uint64_t entries = 0;  // their offset in the file
    std::uint32_t count = 0;
  };
  struct Entry {
    std::uint32_t id;  // with the highest bit set for a name
    bool is_directory;
    std::uint64_t target;
  };
  struct Data {
    std::uint32_t address;
    std::uint32_t size;
  };

  // `header` is the offset of the PE signature.
  PeResources(ImageReader reader, std::uint64_t header);

  Directory ReadRoot() { return ReadDirectoryAt(root_); }
  Entry ReadEntry(const Directory& directory, std::uint32_t index);
  Directory ReadDirectory(const Entry& entry) { return ReadDirectoryAt(entry.target); }
  Data ReadData(const Entry& entry);

  // Where an address of the loaded image lies in the file; 0 when in no section.
  std::uint64_t FileOffsetOf(std::uint32_t address);

  ImageReader& reader() { return reader_; }

 private:
  struct Section {
    std::uint32_t address;
    std::uint32_t size;
    std::uint32_t offset;
  };

  Directory ReadDirectoryAt(std::uint64_t offset);

  // The first that fits, or null. Headers are read as far as needed, and kept.
  template <class Fits>
  const Section* FindSection(Fits fits);

  ImageReader reader_;
  std::uint64_t section_table_;
  std::uint32_t section_count_;
  std::vector<Section> sections_;
  // Each icon is looked for in all sections. This is enough for a hundred of them and for as many
  // icons as a directory can have.
  std::int64_t section_budget_ = 1 << 24;
  std::uint64_t root_;
};

}  // namespace oxu
