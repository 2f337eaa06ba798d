#include "oxu/runtime/value/socket_address.h"

#include <netinet/in.h>

#include <cstring>

namespace oxu::network {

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
