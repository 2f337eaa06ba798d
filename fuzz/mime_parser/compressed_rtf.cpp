// Any bytes as compressed RTF, and as text to compress.
#include <cstdint>
#include <cstdlib>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/value/byte_order.h>

#include "mime_parser/tnef/rtf_compressor.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace mime;
  const std::string input(data, data + size);
  // The input's own length goes in front, so those header bytes need not be guessed.
  const std::string stream = oxu::ToLittleEndian(size) + input;
  try {
    if (CheckRtfHeader(stream) == oxu::sOk) DecompressRtf(stream);
  } catch (const oxu::exception&) {
  }
  // Outside the try block on purpose: an exception is acceptable for arbitrary bytes, but not for
  // a stream that EncodeRtf has just made.
  if (size != 0 && DecompressRtf(EncodeRtf(input, true, 4)) != input) std::abort();
  return 0;
}
