/*
 * Recognizes AVI by its RIFF signature, form type and first list. Each check waits until its bytes
 * are there, so a wrong signature is refused at 4 bytes.
 */
#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kHeadersSize = 32;

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < 4) return request.ShortInput();
  if (!data.Matches(0, "RIFF")) return eNotMatched;
  if (data.size() < 12) return request.ShortInput();
  if (!request.Wants(VideoAvi) || !data.Matches(8, "AVI ")) return eNotMatched;
  // From 12 to 31 bytes the form type fits but the header list can't be checked yet, hence a
  // guess.
  if (data.size() < kHeadersSize) return request.Guess(VideoAvi, 75);
  if (!data.Matches(12, "LIST") || !data.Matches(20, "hdrlavih")) return eNotMatched;
  return {VideoAvi, 100};
}

constexpr auto kCapabilities = Capabilities({VideoAvi}, {.min = 4, .max = kHeadersSize, .cost = 0});

}  // namespace

constinit const Agent AviAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
