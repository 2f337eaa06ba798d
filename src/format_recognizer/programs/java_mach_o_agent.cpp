// Java classes and Mach-O files for several architectures begin alike. Then comes a version that is
// never small, or a count of architectures that is never large.

#include "format_recognizer/programs/program_agents.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kMostArchitectures = 20;

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < 4) return request.ShortInput();
  if (data.Be32(0) != 0xCAFEBABE) return eNotMatched;
  if (data.size() < 8) return request.ShortInput();
  return request.IfWanted(data.Be32(4) > kMostArchitectures ? ExecutableJava : ExecutableMachO,
                          100);
}

constexpr auto kCapabilities =
    Capabilities({ExecutableJava}, {.min = 4, .max = 8, .cost = 0}) +
    Capabilities({ExecutableMachO}, {.subformat = 1, .min = 4, .max = 8, .cost = 0});

}  // namespace

constinit const Agent JavaMachOAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
