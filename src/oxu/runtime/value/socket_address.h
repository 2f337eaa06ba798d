// Addresses in the form that sockets use.
#pragma once

#include <netinet/in.h>

#include <oxu/runtime/value/ip_address.h>

namespace oxu::network {

union SocketAddress {
  sockaddr_in6 v6;
  sockaddr_in v4;
  sockaddr any;

  socklen_t size() const { return any.sa_family == AF_INET ? sizeof(v4) : sizeof(v6); }
};

// An empty endpoint is an address of no family, and the other way round.
SocketAddress ToSocketAddress(const ip_endpoint_t& endpoint);
ip_endpoint_t ToEndpoint(const sockaddr& address);

}  // namespace oxu::network
