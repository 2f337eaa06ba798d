/*
 * Tells a tar archive by the checksum of its first 512-byte header alone; for shorter data the
 * answer is left to the request's rule for short input.
 */
#include "format_recognizer/archives/archive_agents.h"
#include "format_recognizer/archives/tar_header.h"

namespace format_recognizer {
namespace {

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < kTarHeaderSize) return request.ShortInput();
  return IsTarHeader(data) ? request.IfWanted(ArchiveTar, 100) : eNotMatched;
}

constexpr auto kCapabilities =
    Capabilities({ArchiveTar}, {.min = kTarHeaderSize, .max = kTarHeaderSize});

}  // namespace

constinit const Agent TarAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
