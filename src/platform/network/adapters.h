// The network interfaces of the calling thread's namespace.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include <oxu/runtime/value/guid.h>
#include <oxu/runtime/value/ip_address.h>

#include "platform/errors/error.h"

namespace oxu::platform {

class NetlinkSocket;

// IANA's numbers.
enum InterfaceType : std::uint32_t {
  kInterfaceOther = 1,
  kInterfaceEthernet = 6,
  kInterfacePpp = 23,
  kInterfaceLoopback = 24,
  kInterfaceIeee80211 = 71,
  kInterfaceTunnel = 131,
  kInterfaceWwanpp = 243,
  kInterfaceWwanpp2 = 244,
};

template <class Network, class Address>
struct AdapterProtocol {
  bool enabled = false;
  std::vector<Network> networks;
  // In the main table. One over a point-to-point link needs no gateway.
  bool has_default_route = false;
  std::vector<Address> gateways;
};

struct Adapter {
  std::uint32_t index = 0;
  std::string name;                   // "eth0"
  bool up = false;                    // switched on, and with a carrier
  std::uint32_t carrier_changes = 0;  // how often it has come or gone
  InterfaceType type = kInterfaceOther;
  std::vector<std::uint8_t> physical_address;  // none for loopback and tunnels
  AdapterProtocol<ipv4_network_t, ipv4_t> ipv4;
  AdapterProtocol<ipv6_network_t, ipv6_t> ipv6;  // the scope of each network is the index
};

// All of them, by index.
Error ReadAdapters(std::vector<Adapter>* adapters);
// Through an open socket (NETLINK_ROUTE).
Error ReadAdapters(NetlinkSocket& socket, std::vector<Adapter>* adapters);

// Interfaces have no ids of their own. These follow from the name, and so outlast a restart.
guid_t AdapterGuid(std::string_view interface_name);
guid_t NetworkGuid(std::string_view interface_name);

}  // namespace oxu::platform
