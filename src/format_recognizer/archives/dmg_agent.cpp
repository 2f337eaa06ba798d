// Apple disk images, by the trailer in their last block.

#include "format_recognizer/archives/archive_agents.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kTrailerSize = 512;

Answer Classify(Bytes trailer, const Request& request) {
  // The trailer must also state its own size, big-endian at offset 8, as four characters alone
  // prove little.
  if (!trailer.Matches(0, "koly") || trailer.Be32(8) != kTrailerSize) return eNotMatched;
  return request.IfWanted(ArchiveDmg, 100);
}

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < kTrailerSize) return request.ShortInput();
  // While more data may follow, the last 512 bytes at hand need not be the last ones of the image.
  if (request.partial) return eNotMatched;
  return Classify(data.From(data.size() - kTrailerSize), request);
}

Answer RecognizeIO(oxu::IIO& io, const Request& request) {
  DataWindow window(io, kTrailerSize);
  std::uint64_t size = 0;
  Bytes trailer;
  // The size is tested before the subtraction, which would wrap for a shorter stream. One of
  // exactly 512 bytes is read from offset 0.
  if (Failed(io.GetSize(&size)) || size < kTrailerSize ||
      Failed(window.Read(size - kTrailerSize, kTrailerSize, trailer))) {
    return eNotMatched;
  }
  return Classify(trailer, request);
}

constexpr auto kCapabilities = Capabilities({ArchiveDmg}, {.min = kTrailerSize});

}  // namespace

constinit const Agent DmgAgent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
