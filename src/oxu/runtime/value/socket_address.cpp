#include "oxu/runtime/value/socket_address.h"

#include <cstring>

namespace oxu::network {

SocketAddress ToSocketAddress(const ip_endpoint_t& endpoint) {
  SocketAddress address{};
  if (endpoint.family() == IpFamily::kIpv4) {
    address.v4.sin_family = AF_INET;
    address.v4.sin_addr.s_addr = htobe32(endpoint.v4().address.value);
    address.v4.sin_port = htobe16(endpoint.v4().port);
  } else if (endpoint.family() == IpFamily::kIpv6) {
    const ipv6_endpoint_t& v6 = endpoint.v6();
    const std::uint64_t halves[] = {htobe64(v6.address.high), htobe64(v6.address.low)};
    address.v6.sin6_family = AF_INET6;
    std::memcpy(&address.v6.sin6_addr, halves, sizeof(halves));
    address.v6.sin6_port = htobe16(v6.port);
    address.v6.sin6_scope_id = v6.scope_id;
  }
  return address;
}

ip_endpoint_t ToEndpoint(const sockaddr& address) {
  if (address.sa_family == AF_INET) {
    sockaddr_in v4;
    std::memcpy(&v4, &address, sizeof(v4));
    return ipv4_endpoint_t{{be32toh(v4.sin_addr.s_addr)}, be16toh(v4.sin_port)};
  }
  if (address.sa_family != AF_INET6) return {};
  sockaddr_in6 v6;
  std::memcpy(&v6, &address, sizeof(v6));
  std::uint64_t halves[2];
  std::memcpy(halves, &v6.sin6_addr, sizeof(halves));
  return ipv6_endpoint_t{{.low = be64toh(halves[1]), .high = be64toh(halves[0])},
                         v6.sin6_scope_id,
                         be16toh(v6.sin6_port)};
}

}  // namespace oxu::network
