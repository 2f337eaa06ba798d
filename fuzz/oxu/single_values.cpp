// The small readers, each of one value. The first byte chooses among them.
#include <algorithm>
#include <cstdlib>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/text/base64.h>
#include <oxu/runtime/text/text_convert.h>
#include <oxu/runtime/value/ip_address.h>

#include "oxu/runtime/crypto/stored_secret.h"
#include "oxu/serialization/registry_storage/registry_value.h"
#include "oxu/serialization/xml_storage/xml_value.h"
#include "platform/accounts/sid.h"
#include "platform/files/access_text.h"

namespace {

using namespace oxu;

// Ends the process through abort, so a broken rule counts as a crash even in a build where NDEBUG
// takes assert away.
void Require(bool condition) {
  if (!condition) std::abort();
}

// The span looks at the memory of the input itself, so it must not outlive it.
std::span<const std::uint8_t> AsBytes(std::string_view input) {
  return {reinterpret_cast<const std::uint8_t*>(input.data()), input.size()};
}

// Twelve values, each made to hold a different type, that the loops below hand to a reader as its
// target. Each call builds a new vector, so what one loop writes never reaches the next.
std::vector<variant_t> OneOfEachType() {
  return {variant_t(),
          variant_t(false),
          variant_t(std::int8_t()),
          variant_t(std::uint16_t()),
          variant_t(std::int32_t()),
          variant_t(std::int64_t()),
          variant_t(std::uint64_t()),
          variant_t(0.0),
          variant_t(datetime_t()),
          variant_t(string_t()),
          variant_t(wstring_t()),
          variant_t(vector_t<std::uint8_t>())};
}

void ReadEndpoint(std::string_view input) {
  ip_endpoint_t endpoint, again;
  // Text that is refused ends here; only an endpoint that was accepted has to survive being
  // written.
  if (Failed(ParseIpEndpoint(input, endpoint))) return;
  const auto written = network::IpEndpointToString(endpoint);
  // The endpoints are compared and not the texts, since one address may be spelled in several
  // ways.
  Require(Succeeded(ParseIpEndpoint(std::string_view(written), again)) && again == endpoint);
}

void ReadNetwork(std::string_view input) {
  ip_network_t read, again;
  if (Failed(ParseIpNetwork(input, read))) return;
  const auto written = network::IpNetworkToString(read);
  Require(Succeeded(ParseIpNetwork(std::string_view(written), again)) && again == read);
}

void ReadBase64(std::string_view input) {
  std::vector<std::uint8_t> bytes, again;
  try {
    // Padding is optional only in this first reading. The decoding of our own output below stands
    // outside the try, so an exception there would leave the function uncaught.
    text::Base64Decode(input, bytes, text::Base64Padding::kOptional);
  } catch (const text::bad_base64_character_exception&) {
    return;
  } catch (const std::logic_error&) {
    return;
  }
  std::string written;
  text::Base64Encode(bytes.data(), bytes.size(), written);
  text::Base64Decode(written, again);
  Require(again == bytes);
}

// The strict conversion and the lossy one agree on what is sound.
void ReadUtf8(std::string_view input) {
  // The lossy way runs for every input. When the strict way refuses the text, nothing is compared
  // and the input only has to come through without a crash.
  const wstring_t lossy = text::ToWideLossy(input);
  const string_t back = text::ToUtf8(lossy);
  wstring_t strict;
  if (Succeeded(
          text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(input, strict))) {
    Require(strict == lossy && std::string_view(back) == input);
  }
}

void ReadAsXmlValue(std::string_view input) {
  for (variant_t& value : OneOfEachType()) {
    // A text that one type refuses is still tried on the others, hence no return.
    if (Failed(ReadXmlValue(input, &value))) continue;
    const compact_string_t written = ToXmlText(value);
    // The second reading goes into the same variant. Then texts are compared instead of values,
    // because a value such as NaN would not equal itself.
    Require(Succeeded(ReadXmlValue(std::string_view(written), &value)));
    Require(std::string_view(ToXmlText(value)) == std::string_view(written));
  }
}

// The first byte is the type.
void ReadAsRegistryValue(std::string_view input) {
  if (input.empty()) return;
  // The remainder keeps the type within 0 to 11: a first byte of 14 gives type 2. Taking the first
  // byte and starting at the second both need the check for empty input above.
  const platform::KeyValue stored{AsBytes(input)[0] % 12u, {input.begin() + 1, input.end()}};
  for (variant_t& value : OneOfEachType()) {
    // The try is inside the loop, so an exception for one target type doesn't keep the rest from
    // their turn.
    try {
      (void)ReadRegistryValue(stored, &value);
    } catch (const ResultCodeException&) {  // both for a text that is no UTF-16
    } catch (const std::bad_cast&) {
    }
  }
}

void ReadSid(std::string_view input) {
  // Bytes that are accepted must come back exactly, with none dropped or added, and their text
  // must begin with S-1.
  if (const auto sid = platform::Sid::FromBytes(AsBytes(input))) {
    Require(std::ranges::equal(sid->ToBytes(), AsBytes(input)) && sid->ToText().starts_with("S-1"));
  }
}

void ReadAccess(std::string_view input) {
  platform::AccessList access;
  // A result that converts to true means that the text was refused, and then the list isn't looked
  // at.
  if (platform::ReadAccessText(input, &access)) return;
  Require(access.size() == 3 || access.contains(platform::acl::kMask));
}

// Fills in the same key whichever number is asked for. The caller's buffer must have room for
// kKeySize bytes.
struct OneKey : Implements<IKeySource> {
  result_t GetKey(std::uint32_t, std::uint8_t* key) override {
    std::fill_n(key, kKeySize, 1);
    return sOk;
  }
};

// Nobody without the key makes one.
void ReadSecret(std::string_view input) {
  secure_bytes_t plain;
  // The key source is a temporary that lives until the end of this whole expression, and so for
  // all of OpenSecret.
  Require(Failed(OpenSecret(*MakeObject<OneKey>(), IKeySource::kUser, {}, AsBytes(input), &plain)));
}

}  // namespace

// With nine readers a first byte of 20 chooses index 2, ReadBase64. A reader added or moved
// changes which one a stored input reaches.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr void (*kReaders[])(std::string_view) = {
      ReadEndpoint,        ReadNetwork, ReadBase64, ReadUtf8,  ReadAsXmlValue,
      ReadAsRegistryValue, ReadSid,     ReadAccess, ReadSecret};
  // Without a byte there is nothing to choose by, and size - 1 would wrap around.
  if (size == 0) return 0;
  kReaders[data[0] % std::size(kReaders)]({reinterpret_cast<const char*>(data) + 1, size - 1});
  return 0;
}
