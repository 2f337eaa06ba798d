// JPEG images: where the first segment says that it ends, another marker must follow.

#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < 6) return request.ShortInput();
  if (!data.Matches(0, "\xFF\xD8\xFF")) return eNotMatched;
  const std::uint64_t next_marker = 4 + data.Be16(4);
  if (!data.Has(next_marker, 2)) return request.Guess(ImageJpeg, 75);
  return data[next_marker] == 0xFF ? Answer(ImageJpeg, 100) : eNotMatched;
}

constexpr auto kCapabilities = Capabilities({ImageJpeg}, {.min = 6, .max = 65540});

}  // namespace

constinit const Agent JpegAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
