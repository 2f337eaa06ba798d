/*
 * Walks the input as a tree of BER items, decoding each item reached and descending into
 * constructed ones down to a fixed depth.
 */
#include "oxu/runtime/asn1/ber_reader.h"

#include <cstddef>
#include <cstdint>

namespace {

// Decodes all items, of constructed ones also what they hold.
void ReadAll(oxu::BerReader reader, int depth) {
  // The reader must already stand on an item, so the first pass decodes before moving on.
  for (oxu::result_t found = oxu::sOk; found == oxu::sOk; found = reader.NextSibling()) {
    oxu::variant_t value;
    reader.Decode(value);
    oxu::BerReader child;
    if (depth > 0 && reader.constructed() && reader.Enter(child) == oxu::sOk) {
      ReadAll(child, depth - 1);
    }
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  oxu::BerReader reader({data, data + size});
  // Limits the recursion: 17 levels are decoded at most.
  if (reader.Next() == oxu::sOk) ReadAll(reader, 16);
  return 0;
}
