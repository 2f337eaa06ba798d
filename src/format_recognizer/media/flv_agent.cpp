/*
 * Recognizes FLV by its signature and the video flag in its 9-byte header; a file with sound alone
 * is not matched.
 */
#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kHeaderSize = 9;
constexpr std::uint8_t kHasVideo = 0x01;

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < kHeaderSize) return request.ShortInput();
  // Flags of 0x05, sound and video, pass; 0x04, sound alone, does not.
  return data.Matches(0, "FLV") && (data[4] & kHasVideo) ? Answer(VideoFlv, 100) : eNotMatched;
}

constexpr auto kCapabilities =
    Capabilities({VideoFlv}, {.min = kHeaderSize, .max = kHeaderSize, .cost = 0});

}  // namespace

constinit const Agent FlvAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
