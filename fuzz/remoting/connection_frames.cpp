// A connection's stream of bytes gives the same frames however it is cut.
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include <oxu/host/remoting/frame.h>

using namespace oxu;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  // Each run has an assembler of its own. When Put refuses a piece, the run stops and keeps the
  // frames it has.
  const auto assemble = [&](std::size_t step) {
    host::FrameAssembler assembler;
    std::vector<host::Frame> frames;
    for (byte_range_t rest(data + 1, data + size); !rest.empty();) {
      const byte_range_t piece = rest.first(std::min(step, rest.size()));
      if (!assembler.Put(piece, frames)) break;
      rest.remove_prefix(piece.size());
    }
    return frames;
  };
  const auto same = [](const host::Frame& a, const host::Frame& b) {
    return a.header.handle == b.header.handle && a.body == b.body && a.body.size() == a.header.size;
  };
  // The first run gets everything in one piece, the second in pieces of 1 to 256 bytes, so the
  // step is never zero and the loop advances.
  if (!std::ranges::equal(assemble(size), assemble(data[0] + 1u), same)) std::abort();
  return 0;
}
