// Finding the version block of an executable.
#pragma once

#include <cstdint>
#include <vector>

#include "filesystem_services/file_information/image_reader.h"

namespace oxu {

// Of several, that in `language`, else the last English one, else the first. Raises ImageError.
std::vector<std::uint8_t> ReadVersionResource(ImageReader reader, std::uint16_t language);

}  // namespace oxu
