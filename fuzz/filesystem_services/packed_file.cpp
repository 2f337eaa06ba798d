/*
 * Runs the unpacker on the raw input, then decodes the input by itself to learn its unpacked size
 * and wraps it in a matching header for a second run.
 */
#include <cstdlib>
#include <vector>

#include <oxu/runtime/value/crc32.h>

#include "filesystem_services/packed_io/squeeze_decoder.h"
#include "filesystem_services/packed_io/squeezed_file.h"

using namespace oxu;

// The input as a file, and as the stream of one whose header is sound: no checksum is guessed.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  vector_t<std::uint8_t> payload;
  UnpackSqueezedFile(nullptr, {data, data + size}, payload);

  std::vector<std::uint8_t> output(size * 86);
  std::uint32_t produced = 0;
  if (Failed(SqueezeDecode({data, size}, output, &produced))) return 0;

  std::vector<std::uint8_t> file;
  // Six fields make 24 bytes, with the decoded size fourth and the inverted CRC of the input last.
  for (const std::uint32_t field : {0x455A5153u, 1u, 0u, produced, static_cast<std::uint32_t>(size),
                                    ~Crc32Update(0xFFFFFFFF, data, data + size)}) {
    // Low byte first on any machine: 0x455A5153 is stored as 53 51 5A 45.
    for (int shift = 0; shift < 32; shift += 8) file.push_back(field >> shift & 0xFF);
  }
  file.insert(file.end(), data, data + size);
  // Adding 12 on the left keeps the unsigned arithmetic from wrapping when produced is below 12.
  if (UnpackSqueezedFile(nullptr, file, payload) && payload.size() + 12 > produced) std::abort();
  return 0;
}
