#include "network_services/proxy_settings/no_proxy.h"

#include <algorithm>
#include <bit>

#include <oxu/runtime/text/parse_decimal.h>
#include <oxu/runtime/value/ip_address.h>

#include "network_services/url_normalizer/numeric_host.h"

namespace network_services {

using namespace oxu;

namespace {

// Empty for anything but a bare address.
ip_t ToAddress(std::string_view text) {
  ip_endpoint_t endpoint;
  if (Failed(ParseIpEndpoint(text, endpoint)) || endpoint.port() != 0) return {};
  return endpoint.address();
}

// The same for the host of a URL, in every spelling that leads to an address: "127.1", and
// "[fe80::1%25eth0]" without its zone.
ip_t AddressOfHost(std::string_view host) {
  if (const std::optional<ipv4_t> v4 = url_normalizer::ParseNumericHost(host)) return *v4;
  if (host.starts_with('[')) host = host.substr(1, host.find_first_of("%]") - 1);
  return ToAddress(host);
}

// Of two addresses of one family.
int CountEqualLeadingBits(const ip_t& a, const ip_t& b) {
  if (a.family() == IpFamily::kIpv4) return std::countl_zero(a.v4().value ^ b.v4().value);
  const int high = std::countl_zero(a.v6().high ^ b.v6().high);
  return high < 64 ? high : high + std::countl_zero(a.v6().low ^ b.v6().low);
}

bool MatchesAddress(std::string_view entry, const ip_t& host) {
  const std::size_t slash = entry.find('/');
  const ip_t network = ToAddress(entry.substr(0, slash));
  if (network.family() != host.family()) return false;
  if (slash == entry.npos) return network == host;
  const auto bits = text::ParseDecimal<std::uint8_t>(entry.substr(slash + 1));
  return bits && CountEqualLeadingBits(network, host) >= bits.value;
}

bool MatchesName(std::string_view entry, std::string_view host) {
  if (entry.starts_with('.')) entry.remove_prefix(1);
  if (entry.ends_with('.')) entry.remove_suffix(1);
  if (host.ends_with('.')) host.remove_suffix(1);
  if (entry.empty() || entry.size() > host.size()) return false;
  const std::size_t start = host.size() - entry.size();
  return (start == 0 || host[start - 1] == '.') &&
         text::EqualsIgnoreCaseAscii(host.substr(start), entry);
}

}  // namespace

bool MatchesNoProxy(std::string_view list, std::string_view host) {
  if (list == "*") return true;
  const ip_t address = AddressOfHost(host);
  while (!list.empty()) {
    const std::string_view entry = list.substr(0, list.find_first_of(", \t"));
    if (address.empty() ? MatchesName(entry, host) : MatchesAddress(entry, address)) return true;
    list.remove_prefix(std::min(entry.size() + 1, list.size()));
  }
  return false;
}

}  // namespace network_services
