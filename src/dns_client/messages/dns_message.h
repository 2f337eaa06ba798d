// Queries for addresses and their answers, as RFC 1035 lays them out.
//
// Ids are written and read as they lie in memory: they are only ever compared.
#pragma once

#include <array>
#include <cstdint>
#include <exception>
#include <limits>
#include <optional>
#include <span>

#include <oxu/runtime/value/ip_address.h>

namespace dns_client {

inline constexpr std::size_t kMaxDatagramSize = 2048;

// Of an address that was not looked up, and of an answer without addresses.
inline constexpr std::uint32_t kEndlessTtl = std::numeric_limits<std::uint32_t>::max();

using DnsMessage = std::span<const std::uint8_t>;

// A message ends before what it announces.
class BufferOverflow : public std::exception {
 public:
  const char* what() const noexcept override { return "DNS message is cut short"; }
};

enum class QueryType { kIpv4, kIpv6 };

struct DnsQuery {
  // The header, the longest name, its type and its class.
  std::array<std::uint8_t, 12 + 255 + 4> bytes;
  std::size_t size = 0;

  DnsMessage message() const { return {bytes.data(), size}; }
};

// False for a host that is no name: one with an empty label, a label of more than 63 bytes or more
// than 255 bytes in all. It may end with a dot.
[[nodiscard]] bool WriteDnsQuery(DnsQuery& query, QueryType type, std::uint16_t id,
                                 oxu::string_view_t host);

// Of any answer; nothing for a query. Raises BufferOverflow for less than a header.
std::optional<std::uint16_t> PeekDnsQueryId(DnsMessage message);

// Whether a message has the query's question, as far as it goes. Of one that is a header alone, its
// id tells.
bool IsAbout(DnsMessage message, const DnsQuery& query);

struct DnsAnswer {
  oxu::vector_t<oxu::ip_t> addresses;  // in the order of their records
  std::uint32_t ttl = kEndlessTtl;     // the smallest of these records
  bool no_such_name = false;
};

// Nothing for a query, for a malformed message, and when the server has failed or refuses to
// answer.
std::optional<DnsAnswer> ParseDnsAnswer(DnsMessage message);

}  // namespace dns_client
