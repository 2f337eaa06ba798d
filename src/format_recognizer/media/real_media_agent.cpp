// RealMedia files: the types of their streams tell video from sound.

#include <optional>

#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

// Follows the chunks by the sizes they state, starting with the ".RMF" chunk itself. A stream that
// is not sound answers VideoRm at once; AudioRa is the answer when as many streams as PROP
// announced have gone by without one. The request keeps the Walk between calls.
constexpr std::uint64_t kChunkHeaderSize = 10;

// The chunks that have been looked at.
struct Walk {
  std::uint64_t end = 0;
  std::optional<std::uint16_t> announced_streams;
  std::uint32_t streams = 0;
};

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < 4) return request.ShortInput();
  if (!data.Matches(0, ".RMF")) return eNotMatched;

  auto walk = request.Recall<Walk>();
  while (!walk.announced_streams || walk.streams < *walk.announced_streams) {
    // Stored before this chunk changes the walk, so that a chunk cut short is read again and its
    // stream is not counted twice.
    request.Remember(walk);
    const Bytes chunk = data.From(walk.end);
    std::uint64_t parsed = kChunkHeaderSize;
    if (chunk.Matches(0, "PROP")) {
      walk.announced_streams = chunk.Be16(parsed + 36);
      parsed += 40;
    } else if (chunk.Matches(0, "MDPR")) {
      parsed += 30;
      parsed += 1 + chunk[parsed];  // the name
      const Bytes type = chunk.Part(parsed + 1, chunk[parsed]);
      parsed += 1 + chunk[parsed];
      // The size comes first: a type that is cut off would fail to match "audio/" and pass for
      // video.
      if (chunk.size() >= parsed && !type.Matches(0, "audio/") && !type.Matches(0, "logical-")) {
        return request.IfWanted(VideoRm, 100);
      }
      ++walk.streams;
    }
    if (chunk.size() < parsed) return request.ShortInput();
    // As `parsed` is at least 10, the walk moves forward with each chunk.
    if (chunk.Be32(4) < parsed) return eNotMatched;
    walk.end += chunk.Be32(4);
  }
  return request.IfWanted(AudioRa, 100);
}

constexpr auto kCapabilities = Capabilities({AudioRa}, {.subformat = 1, .min = 4, .max = 4096}) +
                               Capabilities({VideoRm}, {.min = 4, .max = 4096});

}  // namespace

constinit const Agent RealMediaAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
