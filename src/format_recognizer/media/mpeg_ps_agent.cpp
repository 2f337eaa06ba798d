// MPEG program streams: a pack header after any number of zeros, and at best a system header.

#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

// From the first byte that is not zero.
constexpr std::uint64_t kShortestPack = 19;
constexpr std::uint64_t kFirstSystemHeader = 10;
constexpr std::uint64_t kLastSystemHeader = 17;
constexpr auto kSystemHeader = "\0\0\x01\xBB"sv;

Answer TestPack(Bytes pack, const Request& request) {
  if (pack.size() < 2) return request.ShortInput();
  if (!pack.Matches(0, "\x01\xBA")) return eNotMatched;
  for (std::uint64_t at = kFirstSystemHeader; at <= kLastSystemHeader; ++at) {
    if (pack.Matches(at, kSystemHeader)) return {VideoVob, 100};
    if (pack[at] == 0 && !pack.Has(at, kSystemHeader.size())) {
      return {VideoVob, 80, request.Provisional()};
    }
  }
  return {VideoVob, 80};
}

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < 4) return eBufferTooSmall;
  const auto counted = request.Recall<std::uint64_t>();
  const std::uint64_t zeros = counted + data.From(counted).CountLeadingZeros();
  request.Remember(zeros);
  return zeros < 2 ? eNotMatched : TestPack(data.From(zeros), request);
}

// Most files are decided by their first block; the others may be gigabytes of zeros.
Answer RecognizeIO(oxu::IIO& io, const Request& request) {
  constexpr std::uint64_t kLargestBlock = 256 * 1024;
  DataWindow window(io, kLargestBlock);
  std::uint64_t zeros = 0;
  for (std::uint64_t size = 512;; size = std::min(size * 8, kLargestBlock)) {
    const std::uint64_t count = window.ReadSome(zeros, size).CountLeadingZeros();
    zeros += count;
    if (count < size) break;
  }
  if (zeros < 2) return eNotMatched;
  const Bytes pack = window.ReadSome(zeros, kLastSystemHeader + kSystemHeader.size());
  return pack.size() < kShortestPack ? eNotMatched : TestPack(pack, request);
}

constexpr auto kCapabilities = Capabilities({VideoVob}, {.min = 4});

}  // namespace

constinit const Agent MpegPsAgent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
