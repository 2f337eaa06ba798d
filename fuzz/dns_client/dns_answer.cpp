#include <cstdlib>

#include "dns_client/messages/dns_message.h"

using namespace dns_client;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // No record with an address is shorter than this, and an answer has an id.
  constexpr std::size_t kShortestRecord = 15;
  if (const std::optional<DnsAnswer> answer = ParseDnsAnswer({data, size})) {
    if (answer->addresses.size() * kShortestRecord > size) std::abort();
    if (!PeekDnsQueryId({data, size})) std::abort();
  }

  // Host names come from outside too. The query for any, marked as an answer, is a sound one.
  DnsQuery query;
  if (WriteDnsQuery(query, QueryType::kIpv4, 1, {reinterpret_cast<const char*>(data), size})) {
    query.bytes[2] |= 0x80;
    if (!ParseDnsAnswer(query.message())) std::abort();
  }
  return 0;
}
