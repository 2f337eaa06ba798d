// Metafiles, enhanced (EMF) and plain (WMF): a plausible header and two records. The tests answer
// eBufferTooSmall for data that ends too early.

#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

// Recognizes both kinds of metafile as ImageEmf, from figures in the header that must agree and
// from the sizes of two records. Test picks a test by the first bytes; TestPlaceable steps over
// its 22 bytes and goes on to TestPlain, and TestEnhanced and TestPlain both end in
// TestTwoRecords. Recognize turns eBufferTooSmall into the request's answer for short input and
// passes other failures on.
constexpr std::uint32_t kPlaceableKey = 0x9AC6CDD7;

// `measure` answers the size of a whole record, its header included, so a size below `header_size`
// is refused, zero too. Of the second record only the header has to be there.
template <class Measure>
result_t TestTwoRecords(Bytes records, std::uint64_t header_size, Measure measure) {
  for (int record = 0; record < 2; ++record) {
    if (records.size() < header_size) return eBufferTooSmall;
    const std::uint64_t size = measure(records);
    if (size < header_size) return eNotMatched;
    records = records.From(size);
  }
  return sOk;
}

result_t TestEnhanced(Bytes data) {
  constexpr std::uint32_t kHeaderSize = 88;
  if (data.size() < kHeaderSize) return eBufferTooSmall;
  const std::uint32_t header_size = data.Le32(4);
  const std::uint32_t file_size = data.Le32(48);
  const std::uint64_t records = data.Le32(52);
  // A record takes at least eight bytes: 10 records need a file size above 80. The count is held
  // in 64 bits so that the product cannot overflow.
  if (header_size < kHeaderSize || !(data.Matches(40, " EMF") || data.Matches(40, "EPSF")) ||
      records * 8 >= file_size) {
    return eNotMatched;
  }
  return TestTwoRecords(data.From(header_size), 8, [](Bytes record) { return record.Le32(4); });
}

// Its sizes count 16-bit words.
result_t TestPlain(Bytes data) {
  if (data.size() < 18) return eBufferTooSmall;
  const std::uint64_t header_size = data.Le16(2);
  const std::uint16_t version = data.Le16(4);
  const std::uint32_t file_size = data.Le32(6);
  const std::uint64_t objects = data.Le16(10);
  const std::uint32_t largest_record = data.Le32(12);
  // In words: a header of 9, 3 objects and a largest record of 20 give 9 + 6 + 20 = 35, so a file
  // size of 36 is the least that passes. Without objects the subtraction would wrap around.
  const std::uint64_t least_size =
      header_size + (objects > 0 ? 3 * objects - 3 : 0) + largest_record;
  if (data.Le16(0) != 1 || header_size < 9 || (version != 0x100 && version != 0x300) ||
      data.Le16(16) != 0 || least_size >= file_size) {
    return eNotMatched;
  }
  return TestTwoRecords(data.From(header_size * 2), 6,
                        [](Bytes record) { return std::uint64_t{2} * record.Le32(0); });
}

result_t TestPlaceable(Bytes data) {
  constexpr std::uint32_t kHeaderSize = 22;
  if (data.size() < kHeaderSize) return eBufferTooSmall;
  if (data.Le16(4) != 0 || data.Le32(16) != 0) return eNotMatched;
  return TestPlain(data.From(kHeaderSize));
}

result_t Test(Bytes data) {
  // A plain header has its size, at least 9, in the second word, so its first 32 bits cannot be 1
  // and this test does not take it away from TestPlain.
  if (data.Le32(0) == 1) return TestEnhanced(data);
  if (data.Le32(0) == kPlaceableKey) return TestPlaceable(data);
  return data.Le16(0) == 1 ? TestPlain(data) : eNotMatched;
}

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < 4) return request.ShortInput();
  if (!request.Wants(ImageEmf)) return eNotMatched;
  const result_t result = Test(data);
  if (Succeeded(result)) return {ImageEmf, 100};
  return result == eBufferTooSmall ? request.ShortInput() : result;
}

constexpr auto kCapabilities = Capabilities({ImageEmf}, {.min = 4, .max = 512});

}  // namespace

constinit const Agent MetafileAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
