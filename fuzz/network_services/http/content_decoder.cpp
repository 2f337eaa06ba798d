// An encoded body, at once and in pieces: both must give the same, or both fail. The first byte
// gives the coding and the sizes.
#include "network_services/http/content_decoder.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include <oxu/runtime/exception.h>

namespace {

using network_services::http_client::ContentDecoder;

std::optional<std::vector<std::uint8_t>> Decode(oxu::byte_range_t input, bool gzip,
                                                std::size_t step, std::size_t piece_size) try {
  const auto decoder = ContentDecoder::Create(nullptr, 3, gzip ? "gzip" : "deflate", piece_size);
  std::vector<std::uint8_t> output;
  while (!input.empty()) {
    oxu::byte_range_t next = input.first(std::min(step, input.size()));
    input.remove_prefix(next.size());
    for (oxu::byte_range_t piece; !(piece = decoder->Decode(next)).empty();) {
      output.insert(output.end(), piece.begin(), piece.end());
    }
    if (!next.empty()) std::abort();
  }
  decoder->Finish();
  return output;
} catch (const oxu::ResultCodeException&) {
  return {};
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const bool gzip = data[0] & 1;
  // An empty member in front lets the fuzzer see what follows the end without guessing a checksum.
  std::vector<std::uint8_t> input;
  if (data[0] & 2) input = {0x1F, 0x8B, 8, 0, 0, 0, 0, 0, 0, 3, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  input.insert(input.end(), data + 1, data + size);
  if (Decode(input, gzip, input.size(), 16384) !=
      Decode(input, gzip, 1 + data[0] / 32, 1 + data[0])) {
    std::abort();
  }
  return 0;
}
