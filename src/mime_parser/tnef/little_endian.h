// Numbers as TNEF and compressed RTF store them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace mime {

// Of at most four bytes.
constexpr std::uint32_t FromLittleEndian(std::string_view bytes) {
  std::uint32_t number = 0;
  for (std::size_t at = bytes.size(); at-- > 0;) {
    number = number << 8 | static_cast<unsigned char>(bytes[at]);
  }
  return number;
}

inline std::string ToLittleEndian(std::uint32_t number, int size = 4) {
  std::string bytes;
  for (; size > 0; --size, number >>= 8) bytes += static_cast<char>(number);
  return bytes;
}

}  // namespace mime
