// What kind of executable a file is.
#pragma once

#include <cstdint>

#include "filesystem_services/file_information/image_reader.h"

namespace oxu {

struct ExecutableFormat {
  enum Kind { kOther, kPe, kNe };

  Kind kind = kOther;
  std::uint64_t header = 0;  // the offset of the header that follows the DOS program
};

inline ExecutableFormat RecognizeExecutable(ImageReader& reader) {
  const auto dos_header = reader.Read<64>(0);
  const std::uint32_t header = U32(dos_header, 60);
  if (U16(dos_header, 0) != 0x5A4D || header < dos_header.size()) return {};  // "MZ"
  const auto signature = reader.Read<4>(header);
  if (U32(signature, 0) == 0x4550) return {ExecutableFormat::kPe, header};
  if (U16(signature, 0) == 0x454E) return {ExecutableFormat::kNe, header};
  return {};
}

}  // namespace oxu
