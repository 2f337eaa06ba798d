// What is kept of a URL, and what is done to it.
#pragma once

#include <cstdint>

namespace network_services::url_normalizer {

using UrlNormalizeOptions = std::uint32_t;

namespace option {

enum : UrlNormalizeOptions {
  kDecodeEscapes = 0x1,
  kEmitScheme = 0x2,
  kEmitUserName = 0x4,
  kEmitPassword = 0x8,
  kEmitPath = 0x10,
  kEmitPort = 0x20,
  kEmitQuery = 0x40,
  kEmitFragment = 0x80,
  kCleanUp = 0x200,  // the host's trailing dots; the path's doubled slashes, "." and ".."
  kPunycodeHost = 0x400,
  kUnicodeHost = 0x800,
  kLenientScheme = 0x1000,
  kVerbatimPieces = 0x4000,  // no letter changes its case
  kPlusAsSpace = 0x8000,     // in path and query
  kKeepRootPath = 0x10000,
  kEscapeSpace = 0x20000,   // in path and query, "+" too
  kEscapeQuotes = 0x40000,  // and "<" and ">"; the escapes of all delimiters stay
};

}  // namespace option
}  // namespace network_services::url_normalizer
