// Texts of addresses in the form that sockets use.
#pragma once

#include <netinet/in.h>

#include <oxu/runtime/value/ip_address.h>

namespace oxu::network {

inline ipv4_text_t SockaddrIn4AddressToString(const sockaddr_in& address) {
  return ToFixedString(ipv4_t{__builtin_bswap32(address.sin_addr.s_addr)});
}

}  // namespace oxu::network
