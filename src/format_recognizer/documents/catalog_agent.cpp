// Signed catalogues: PKCS #7 signed data whose content is a certificate trust list.

#include "format_recognizer/documents/document_agents.h"
#include "oxu/runtime/asn1/ber_reader.h"

namespace format_recognizer {
namespace {

using namespace oxu;

// Up to this size, a header that runs past the end of the data asks for more; in 257 bytes or more
// it counts as no match.
constexpr std::uint32_t kLongestHeader = 256;

enum Tag : std::uint32_t { kExplicit = 0, kInteger = 2, kOid = 6, kSequence = 16, kSet = 17 };
enum Action { kEnter, kSkip, kCompare };

// The way down to the content type. After kEnter the next step reads the first element inside;
// after kSkip or kCompare it reads the element that follows. So the rows have to keep the order of
// the nesting.
constexpr struct Step {
  BerClass tag_class;
  Tag tag;
  Action action;
  std::string_view content = {};
} kSteps[] = {
    {kBerUniversal, kSequence, kEnter},
    {kBerUniversal, kOid, kCompare, "\x2A\x86\x48\x86\xF7\x0D\x01\x07\x02"},  // signed data
    {kBerContext, kExplicit, kEnter},
    {kBerUniversal, kSequence, kEnter},
    {kBerUniversal, kInteger, kSkip},  // the version
    {kBerUniversal, kSet, kSkip},      // the digest algorithms
    {kBerUniversal, kSequence, kEnter},
    {kBerUniversal, kOid, kCompare, "\x2B\x06\x01\x04\x01\x82\x37\x0A\x01"},  // trust list
};

// Leaves in `rest` what follows the step.
result_t TakeStep(const Step& step, Bytes& rest) {
  const std::uint8_t* position = rest.begin();
  std::uint32_t tag_class, tag, length;
  bool constructed;
  result_t result = ReadBerTag(rest.end(), position, tag_class, tag, constructed);
  if (Failed(result)) return result;
  if (tag_class != step.tag_class || tag != step.tag) return eNotMatched;

  // The end of what is entered makes no difference, and may be far beyond the data.
  constexpr std::uint8_t kIndefiniteLength = 0x80;
  // The tag has been read, so `position` is at the length. An indefinite length takes this one
  // byte, and the content starts right behind it.
  if (step.action == kEnter && rest[position - rest.begin()] == kIndefiniteLength) {
    rest = rest.From(position - rest.begin() + 1);
    return sOk;
  }
  result = ReadBerLength(rest.begin(), rest.end(), position, length);
  if (Failed(result)) return result;
  rest = rest.From(position - rest.begin());
  if (step.action == kEnter) return sOk;

  // The length is compared before the data is checked for completeness: both identifiers have 9
  // bytes, so one of 8 is no match even if it is cut off, and no more data is asked for.
  if (step.action == kCompare && length != step.content.size()) return eNotMatched;
  if (rest.size() < length) return eBufferTooSmall;
  if (!rest.Matches(0, step.content)) return eNotMatched;
  rest = rest.From(length);
  return sOk;
}

Answer Recognize(Bytes data, const Request& request) {
  Bytes rest = data;
  for (const Step& step : kSteps) {
    const result_t result = TakeStep(step, rest);
    if (result == eBufferTooSmall) {
      return data.size() <= kLongestHeader ? request.ShortInput() : eNotMatched;
    }
    if (Failed(result)) return result;
  }
  return {CryptoCat, 100};
}

constexpr auto kCapabilities =
    Capabilities({CryptoCat}, {.min = 64, .max = kLongestHeader, .cost = 0});

}  // namespace

constinit const Agent CatalogAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
