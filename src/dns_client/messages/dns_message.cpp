#include "dns_client/messages/dns_message.h"

#include <algorithm>
#include <cstring>

#include <oxu/runtime/value/byte_order.h>

namespace dns_client {
namespace {

constexpr std::size_t kHeaderSize = 12;
constexpr std::uint16_t kFlagResponse = 0x8000;
constexpr std::uint16_t kFlagTruncated = 0x0200;
constexpr std::uint16_t kFlagRecursionDesired = 0x0100;
constexpr std::uint16_t kResponseCodeMask = 0x000F;
constexpr std::uint16_t kNoError = 0;
constexpr std::uint16_t kNameError = 3;

constexpr std::uint16_t kTypeA = 1;
constexpr std::uint16_t kTypeAaaa = 28;
constexpr std::uint16_t kClassInternet = 1;

constexpr std::size_t kMaxLabelSize = 63;
constexpr std::size_t kMaxHostSize = 253;  // 255 with the first length and the final zero

// Every operation raises BufferOverflow rather than leave the message.
class DnsMessageReader {
 public:
  explicit DnsMessageReader(DnsMessage message) : rest_(message) {}

  DnsMessage Take(std::size_t size) {
    if (size > rest_.size()) throw BufferOverflow();
    const DnsMessage taken = rest_.first(size);
    rest_ = rest_.subspan(size);
    return taken;
  }

  template <class Number>
  Number Read() {
    return oxu::FromBigEndian<Number>(Take(sizeof(Number)));
  }

 private:
  DnsMessage rest_;
};

struct DnsHeader {
  std::uint16_t id;
  std::uint16_t response_code;
  bool is_truncated;
  std::uint16_t questions;
  std::uint16_t answers;
};

std::optional<DnsHeader> ReadDnsHeader(DnsMessageReader& reader) {
  DnsHeader header;
  std::memcpy(&header.id, reader.Take(sizeof header.id).data(), sizeof header.id);
  const auto flags = reader.Read<std::uint16_t>();
  header.questions = reader.Read<std::uint16_t>();
  header.answers = reader.Read<std::uint16_t>();
  reader.Take(4);  // the sizes of the two sections that are never read

  header.response_code = flags & kResponseCodeMask;
  header.is_truncated = flags & kFlagTruncated;
  if (!(flags & kFlagResponse)) return {};
  return header;
}

// Pointers are not followed, so they can't lead in a circle.
void SkipDnsName(DnsMessageReader& reader) {
  while (const std::uint8_t length = reader.Read<std::uint8_t>()) {
    const bool pointer = length > kMaxLabelSize;
    reader.Take(pointer ? 1 : length);
    if (pointer) return;
  }
}

std::optional<DnsAnswer> ReadDnsAnswerRecords(DnsMessageReader& reader, std::uint16_t count) {
  DnsAnswer answer;
  for (; count > 0; --count) {
    SkipDnsName(reader);
    const auto type = reader.Read<std::uint16_t>();
    if (reader.Read<std::uint16_t>() != kClassInternet) return {};
    const auto ttl = reader.Read<std::uint32_t>();
    const auto size = reader.Read<std::uint16_t>();
    DnsMessageReader data(reader.Take(size));

    if (type == kTypeA) {
      if (size != 4) return {};
      answer.addresses.push_back(oxu::ipv4_t{data.Read<std::uint32_t>()});
    } else if (type == kTypeAaaa) {
      if (size != 16) return {};
      const auto high = data.Read<std::uint64_t>();
      answer.addresses.push_back(oxu::ipv6_t{.low = data.Read<std::uint64_t>(), .high = high});
    } else {
      continue;
    }
    answer.ttl = std::min(answer.ttl, ttl);
  }
  return answer;
}

}  // namespace

bool WriteDnsQuery(DnsQuery& query, QueryType type, std::uint16_t id, oxu::string_view_t host) {
  std::string_view name = host;
  if (name.ends_with('.')) name.remove_suffix(1);
  if (name.size() > kMaxHostSize) return false;

  std::uint8_t* out = query.bytes.data();
  const auto write = [&out](std::initializer_list<std::uint16_t> numbers) {
    for (const std::uint16_t number : numbers) {
      *out++ = static_cast<std::uint8_t>(number >> 8);
      *out++ = static_cast<std::uint8_t>(number);
    }
  };

  std::memcpy(out, &id, sizeof id);
  out += sizeof id;
  write({kFlagRecursionDesired, 1, 0, 0, 0});  // one question and no records
  for (std::size_t begin = 0; begin <= name.size();) {
    const std::string_view label = name.substr(begin, name.find('.', begin) - begin);
    if (label.empty() || label.size() > kMaxLabelSize) return false;
    *out++ = static_cast<std::uint8_t>(label.size());
    out = std::ranges::copy(label, out).out;
    begin += label.size() + 1;
  }
  *out++ = 0;
  write({type == QueryType::kIpv4 ? kTypeA : kTypeAaaa, kClassInternet});
  query.size = static_cast<std::size_t>(out - query.bytes.data());
  return true;
}

std::optional<std::uint16_t> PeekDnsQueryId(DnsMessage message) {
  DnsMessageReader reader(message);
  const std::optional<DnsHeader> header = ReadDnsHeader(reader);
  return header ? std::optional(header->id) : std::nullopt;
}

bool IsAbout(DnsMessage message, const DnsQuery& query) {
  if (message.size() < kHeaderSize) return true;
  if (message.size() == kHeaderSize) {
    return std::equal(message.begin(), message.begin() + 2, query.bytes.begin());
  }
  const std::size_t size = std::min(message.size(), query.size) - kHeaderSize;
  const auto question = [size](const std::uint8_t* bytes) {
    return oxu::string_view_t(reinterpret_cast<const char*>(bytes) + kHeaderSize, size);
  };
  // Servers may change the case of the name.
  return oxu::text::EqualsIgnoreCaseAscii(question(message.data()), question(query.bytes.data()));
}

std::optional<DnsAnswer> ParseDnsAnswer(DnsMessage message) {
  try {
    DnsMessageReader reader(message);
    const std::optional<DnsHeader> header = ReadDnsHeader(reader);
    if (!header) return {};
    const bool no_such_name = header->response_code == kNameError;
    if (header->response_code != kNoError && !no_such_name) return {};
    for (std::uint16_t left = header->questions; left > 0; --left) {
      SkipDnsName(reader);
      reader.Take(4);  // type and class
    }
    std::optional<DnsAnswer> answer = ReadDnsAnswerRecords(reader, header->answers);
    if (!answer || (answer->addresses.empty() && header->is_truncated)) return {};
    answer->no_such_name = no_such_name;
    return answer;
  } catch (const BufferOverflow&) {
    return {};
  }
}

}  // namespace dns_client
