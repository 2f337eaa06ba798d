// The machine's network adapters, and telling of changes in their configuration.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/compact_string.h>
#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/optional.h>
#include <oxu/runtime/value/vector.h>

namespace network_services {

// Answers the three interfaces of this file. Uses IThreadPoolFactory when there is one.
inline constexpr oxu::DirectClass CLSID_NetworkConfigurationChangedEvents{0x04E8F95B};

template <class Network, class Address>
struct BasicIpConfiguration {
  struct Gateway {
    Address address;
    oxu::optional_t<std::uint16_t> metric = {};  // never known

    bool operator==(const Gateway&) const = default;
  };

  oxu::vector_t<Network> networks;
  oxu::vector_t<Gateway> defaultGateways;

  bool operator==(const BasicIpConfiguration&) const = default;
};
using IpConfiguration = BasicIpConfiguration<oxu::ipv4_network_t, oxu::ipv4_t>;
using Ipv6Configuration = BasicIpConfiguration<oxu::ipv6_network_t, oxu::ipv6_t>;

struct NetworkAdapter {
  bool enabled = false;                // up, and able to pass packets
  oxu::compact_string_t name;          // its id as text, in braces; follows from the description
  oxu::compact_string_t friendlyName;  // never known
  oxu::compact_string_t description;   // the name of the interface: "eth0"
  oxu::compact_string_t dnsSuffix;     // the domain in which names are looked up first
  std::uint32_t interfaceType = 1;     // IANA ifType: 6 Ethernet, 24 loopback, 71 IEEE 802.11...
  oxu::optional_t<oxu::mac48_address_t> physicalAddress;
  oxu::optional_t<std::uint32_t> physicalMediumType;  // never known
  oxu::optional_t<IpConfiguration> ipv4;              // none while the protocol is off
  oxu::optional_t<Ipv6Configuration> ipv6;
  std::uint32_t index = 0;

  bool operator==(const NetworkAdapter&) const = default;
};

struct INetworkAdapters : oxu::Interface<0x3B8E41D7> {
  // As they are now, by index.
  virtual oxu::result_t GetAdapters(oxu::vector_t<NetworkAdapter>* adapters) = 0;
};

// The object's own implementation looks for a change at once, and tells the subscribers of it.
struct INetworkConfigurationEvents : oxu::Interface<0x0E1B5BE9> {
  // The adapters differ from those last seen; at first none have been. On the thread that has
  // looked, which holds no lock and ignores the result.
  virtual oxu::result_t OnNetworkConfigurationChanged() = 0;
};

struct INetworkConfigurationEventsSubscription : oxu::Interface<0x6976FEE6> {
  // Keeps a reference. Who subscribes twice is called twice.
  virtual oxu::result_t Subscribe(INetworkConfigurationEvents* listener) = 0;
  // sFalse when the listener is being called: it is released when that call returns. eNotFound for
  // one that isn't subscribed.
  virtual oxu::result_t Unsubscribe(INetworkConfigurationEvents* listener) = 0;
  // Waits for such a call instead. Will deadlock if made from within it.
  virtual oxu::result_t UnsubscribeAndWait(INetworkConfigurationEvents* listener) = 0;
};

}  // namespace network_services
