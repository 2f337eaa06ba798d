// The headers of a portable executable, as far as they tell its kind.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "format_recognizer/agent/bytes.h"

namespace format_recognizer {

struct PeDirectory {
  std::uint32_t address = 0;
  std::uint32_t size = 0;

  static PeDirectory At(Bytes bytes, std::uint64_t offset) {
    return {bytes.Le32(offset), bytes.Le32(offset + 4)};
  }
  bool IsPresent() const { return address != 0 && size != 0; }
  bool IsEmpty() const { return address == 0 && size == 0; }
};

struct PeSection {
  static constexpr std::uint32_t kHeaderSize = 40;

  explicit PeSection(Bytes header);

  bool Holds(std::uint64_t place) const { return place >= address && place - address < size; }
  std::uint64_t OffsetOf(std::uint64_t place) const { return file_offset + (place - address); }

  std::uint32_t size;
  std::uint32_t address;
  std::uint32_t file_offset;
  bool is_code;
};

struct PeImage {
  static constexpr std::uint32_t kFileHeaderSize = 24;  // with the signature
  static constexpr std::uint32_t kSizeToSubsystem = 70;
  static constexpr std::uint32_t kLargestOptionalHeader = 240;
  static constexpr std::uint32_t kRuntimeHeaderSize = 72;

  static bool IsFileHeader(Bytes header);

  explicit PeImage(Bytes file_header);
  // Directories beyond the bytes stay empty.
  void ReadOptionalHeader(Bytes header);

  bool IsLibrary() const { return characteristics & 0x2000; }
  bool IsNative() const { return subsystem == 1; }
  // Runs with windows or on a console.
  bool HasUserInterface() const {
    return (characteristics & 0x0002) && (subsystem == 2 || subsystem == 3 || subsystem == 7);
  }
  bool IsManaged() const { return runtime.address != 0 && runtime.size >= kRuntimeHeaderSize; }
  bool HasCode() const {
    return entry_point != 0 || !exports.IsEmpty() || !imports.IsEmpty() || !tls.IsEmpty();
  }

  // Where an address lies in the file, by the sections that have been read.
  std::optional<std::uint64_t> OffsetOf(std::uint64_t address) const;

  std::uint16_t machine;
  std::uint16_t section_count;
  std::uint16_t optional_header_size;
  std::uint16_t characteristics;

  bool is_64_bit = false;
  std::uint32_t code_size = 0;
  std::uint32_t entry_point = 0;
  std::uint64_t base = 0;
  std::uint16_t subsystem = 0;
  PeDirectory exports, imports, resources, tls, import_addresses, runtime;

  std::vector<PeSection> sections;
};

}  // namespace format_recognizer
