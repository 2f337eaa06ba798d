// Addresses between the framework and asio.
#pragma once

#include <utility>

#include <boost/asio/ip/address.hpp>

#include <oxu/runtime/value/ip_address.h>

namespace network_services {

// No address gives 0.0.0.0.
inline boost::asio::ip::address ToAsio(const oxu::ip_t& address, std::uint32_t scope_id = 0) {
  // Whatever is not IPv6 takes this path, an absent address included, and the scope is then
  // ignored.
  if (address.family() != oxu::IpFamily::kIpv6) {
    return boost::asio::ip::address_v4(address.v4().value);
  }
  boost::asio::ip::address_v6::bytes_type bytes;
  for (unsigned index = 0; index < 8; ++index) {
    // The upper half of a group goes first, as network order wants: group 0x2001 gives the bytes
    // 0x20 and 0x01.
    bytes[index * 2] = static_cast<std::uint8_t>(address.v6().group(index) >> 8);
    bytes[index * 2 + 1] = static_cast<std::uint8_t>(address.v6().group(index));
  }
  return boost::asio::ip::address_v6(bytes, scope_id);
}

inline oxu::ip_t FromAsio(const boost::asio::ip::address& address) {
  // An IPv4 address mapped into IPv6 does not count as v4 and stays IPv6.
  if (address.is_v4()) return oxu::ipv4_t{address.to_v4().to_uint()};
  oxu::ipv6_t value;
  for (const std::uint8_t byte : address.to_v6().to_bytes()) {
    // Shifts both halves as one number of 128 bits. The top byte of low has to move into high
    // before the next line pushes it out. After 16 rounds the first byte is at the top of high.
    value.high = value.high << 8 | value.low >> 56;
    value.low = value.low << 8 | byte;
  }
  return value;
}

// Protocol is asio's tcp or udp.
template <class Protocol>
typename Protocol::endpoint ToAsioEndpoint(const oxu::ip_endpoint_t& endpoint) {
  const bool scoped = endpoint.family() == oxu::IpFamily::kIpv6;
  // The scope is read only from an IPv6 endpoint.
  return {ToAsio(endpoint.address(), scoped ? endpoint.v6().scope_id : 0), endpoint.port()};
}

template <class Endpoint>
oxu::ip_endpoint_t FromAsioEndpoint(const Endpoint& endpoint) {
  const boost::asio::ip::address address = endpoint.address();
  if (address.is_v4()) return oxu::ipv4_endpoint_t{FromAsio(address).v4(), endpoint.port()};
  // FromAsio drops the scope, so it is taken from asio's address separately.
  const auto scope_id = static_cast<std::uint32_t>(address.to_v6().scope_id());
  return oxu::ipv6_endpoint_t{FromAsio(address).v6(), scope_id, endpoint.port()};
}

}  // namespace network_services
