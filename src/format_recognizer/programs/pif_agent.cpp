/*
 * Matches data that has a fixed mark at a fixed offset, and reports short input while the data
 * can't hold it.
 */
#include "format_recognizer/programs/program_agents.h"

namespace format_recognizer {
namespace {

// The mark has 15 bytes, and 369 + 15 = 384.
constexpr std::uint32_t kSize = 384;

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < kSize) return request.ShortInput();
  return data.Matches(369, "MICROSOFT PIFEX") ? Answer(ExecutablePif, 100) : eNotMatched;
}

constexpr auto kCapabilities =
    Capabilities({ExecutablePif}, {.min = kSize, .max = kSize, .cost = 0});

}  // namespace

constinit const Agent PifAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
