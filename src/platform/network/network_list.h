// The networks that the machine is connected to, how far each reaches and how it is trusted.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include <oxu/runtime/value/guid.h>

#include "platform/errors/error.h"
#include "platform/threads/waitable.h"

namespace oxu::platform {

enum Connectivity : std::uint32_t {
  kIpv4NoTraffic = 0x1,
  kIpv6NoTraffic = 0x2,
  kIpv4Subnet = 0x10,
  kIpv4LocalNetwork = 0x20,
  kIpv4Internet = 0x40,
  kIpv6Subnet = 0x100,
  kIpv6LocalNetwork = 0x200,
  kIpv6Internet = 0x400,
};

enum class NetworkTrust : std::uint32_t { kPublic, kPrivate, kDomainAuthenticated, kUnknown };

struct Network {
  guid_t id;
  std::u16string name;
  NetworkTrust category = NetworkTrust::kPublic;
  std::uint32_t connectivity = 0;  // Connectivity
  std::vector<guid_t> adapters;
};

class NetworkList {
 public:
  virtual ~NetworkList() = default;

  // These two on any thread.
  virtual Error GetNetworks(std::vector<Network>* networks) = 0;
  virtual void SetCategory(std::u16string_view name, NetworkTrust category) = 0;

  // These on one: once Advise, then any number of waits. A wait ends when something may have
  // changed since the last one did; kOperationAborted when `stop` is signalled; kTimeout, which
  // comes early when a service hasn't answered and is to be asked again.
  virtual Error Advise() = 0;
  virtual Error WaitForChange(Waitable& stop, std::uint32_t milliseconds) = 0;
};

// A network for each adapter but loopback that is up and has an address, with the adapter's name.
// A link-local address reaches its subnet, any other the local network; a default route is taken to
// lead to the Internet, unless the machine's services know better. Categories are what the list has
// been told, else what the services say, else public. While a service doesn't answer, its last word
// on the same network stands.
std::unique_ptr<NetworkList> MakeSystemNetworkList();

}  // namespace oxu::platform
