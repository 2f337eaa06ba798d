/*
 * Builds a map of adapters by interface index from three kernel dumps and hands it out as a list
 * in that order. The links come first and create the entries; addresses and routes then only add
 * to entries that exist. Each kind of message has its own parser, and ReadTables pairs it with the
 * request that brings such messages. When a dump was disturbed by a change, the whole reading
 * starts again from an empty map, so that the three tables fit together.
 */
#include "platform/network/adapters.h"

#include <net/if.h>
#include <sys/socket.h>
#include <unistd.h>

// After the C library's, whose definitions these then leave out.
#include <linux/if_arp.h>
#include <linux/ipv6.h>
#include <linux/rtnetlink.h>

#include <algorithm>
#include <map>

#include "platform/network/netlink_socket.h"

namespace oxu::platform {
namespace {

using AdaptersByIndex = std::map<std::uint32_t, Adapter>;

// Wireless devices usually call themselves Ethernet too, so for those the phy80211 entry in sysfs
// decides. The path needs the name, which AddLink therefore fills in first.
InterfaceType TypeOf(const ifinfomsg& link, const std::string& name) {
  switch (link.ifi_type) {
    case ARPHRD_ETHER:
      return access(("/sys/class/net/" + name + "/phy80211").c_str(), F_OK) == 0
                 ? kInterfaceIeee80211
                 : kInterfaceEthernet;
    case ARPHRD_IEEE80211:
    case ARPHRD_IEEE80211_RADIOTAP:
      return kInterfaceIeee80211;
    case ARPHRD_LOOPBACK:
      return kInterfaceLoopback;
    case ARPHRD_PPP:
      return kInterfacePpp;
    case ARPHRD_RAWIP:
      return kInterfaceWwanpp;
    case ARPHRD_NONE:
    case ARPHRD_TUNNEL:
    case ARPHRD_TUNNEL6:
    case ARPHRD_SIT:
    case ARPHRD_IPGRE:
    case ARPHRD_IP6GRE:
      return kInterfaceTunnel;
    default:
      return kInterfaceOther;
  }
}

// IFLA_AF_SPEC nests one attribute per family, and the one for IPv6 holds an array of 32-bit
// settings, indexed by the DEVCONF numbers. Where any layer is missing, ReadAs gives nullopt,
// which doesn't equal 0, and IPv6 counts as disabled.
bool HasIpv6(NetlinkBytes families) {
  const NetlinkBytes settings = FindAttribute(FindAttribute(families, AF_INET6), IFLA_INET6_CONF);
  return ReadAs<std::int32_t>(Behind(settings, DEVCONF_DISABLE_IPV6 * sizeof(std::int32_t))) == 0;
}

void AddLink(NetlinkBytes message, AdaptersByIndex& adapters) {
  const auto link = ReadAs<ifinfomsg>(message);
  if (!link) return;
  const NetlinkBytes attributes = Behind(message, sizeof *link);
  const NetlinkBytes name = FindAttribute(attributes, IFLA_IFNAME);
  const NetlinkBytes families = FindAttribute(attributes, IFLA_AF_SPEC);

  Adapter& adapter = adapters[link->ifi_index];
  adapter.index = link->ifi_index;
  // The attribute's value includes the terminating zero, which must not become part of the string.
  adapter.name.assign(name.begin(), std::ranges::find(name, 0));
  adapter.up = (link->ifi_flags & IFF_UP) && (link->ifi_flags & IFF_RUNNING);
  adapter.carrier_changes =
      ReadAs<std::uint32_t>(FindAttribute(attributes, IFLA_CARRIER_CHANGES)).value_or(0);
  adapter.type = TypeOf(*link, adapter.name);
  // The link address of an IP tunnel is the tunnel's own end, not that of any hardware.
  if (adapter.type != kInterfaceLoopback && adapter.type != kInterfaceTunnel) {
    const NetlinkBytes address = FindAttribute(attributes, IFLA_ADDRESS);
    adapter.physical_address.assign(address.begin(), address.end());
  }
  adapter.ipv4.enabled = !FindAttribute(families, AF_INET).empty();
  adapter.ipv6.enabled = HasIpv6(families);
}

std::optional<ipv4_t> ReadIpv4(NetlinkBytes bytes) {
  const auto value = ReadAs<std::uint32_t>(bytes);
  return value ? std::optional(ipv4_t{__builtin_bswap32(*value)}) : std::nullopt;
}

std::optional<ipv6_t> ReadIpv6(NetlinkBytes bytes) {
  const auto value = ReadAs<ipv6_t>(bytes);
  return value ? std::optional(SwapByteOrder(*value)) : std::nullopt;
}

void AddAddress(NetlinkBytes message, AdaptersByIndex& adapters) {
  const auto entry = ReadAs<ifaddrmsg>(message);
  // An interface may have appeared after the links were read. Without this check, operator[] would
  // make an adapter for it that has no name or type.
  if (!entry || !adapters.contains(entry->ifa_index)) return;
  Adapter& adapter = adapters[entry->ifa_index];
  // Where there are both, the other is the address of a point-to-point link's far end.
  const NetlinkBytes attributes = Behind(message, sizeof *entry);
  NetlinkBytes own = FindAttribute(attributes, IFA_LOCAL);
  if (own.empty()) own = FindAttribute(attributes, IFA_ADDRESS);

  // The family has to be checked as well: ReadAs is content with enough bytes, so the first four
  // of an IPv6 address would pass for an IPv4 one.
  if (const auto address = ReadIpv4(own); address && entry->ifa_family == AF_INET) {
    adapter.ipv4.networks.push_back({*address, entry->ifa_prefixlen});
  }
  if (const auto address = ReadIpv6(own); address && entry->ifa_family == AF_INET6) {
    adapter.ipv6.networks.push_back({*address, adapter.index, entry->ifa_prefixlen});
  }
}

// A route without a gateway still sets the flag. Several default routes, with different metrics
// for instance, may name the same gateway, which is listed once, in the order of arrival.
template <class Network, class Address>
void AddDefaultRoute(std::optional<Address> gateway, AdapterProtocol<Network, Address>& protocol) {
  protocol.has_default_route = true;
  if (gateway && std::ranges::count(protocol.gateways, *gateway) == 0) {
    protocol.gateways.push_back(*gateway);
  }
}

void AddRoute(NetlinkBytes message, AdaptersByIndex& adapters) {
  const auto route = ReadAs<rtmsg>(message);
  // A destination length of 0 makes it a default route. Those that aren't unicast, such as
  // unreachable or blackhole, lead nowhere and don't count.
  if (!route || route->rtm_dst_len != 0 || route->rtm_table != RT_TABLE_MAIN ||
      route->rtm_type != RTN_UNICAST) {
    return;
  }
  // Shared by both forms of a route: the interface is passed in, and the gateway is looked for
  // among the attributes that belong to that hop.
  const auto add_hop = [&](std::uint32_t index, NetlinkBytes attributes) {
    if (!adapters.contains(index)) return;
    const NetlinkBytes gateway = FindAttribute(attributes, RTA_GATEWAY);
    if (route->rtm_family == AF_INET) AddDefaultRoute(ReadIpv4(gateway), adapters[index].ipv4);
    if (route->rtm_family == AF_INET6) AddDefaultRoute(ReadIpv6(gateway), adapters[index].ipv6);
  };

  const NetlinkBytes attributes = Behind(message, sizeof *route);
  // A route with a single hop names its interface here; one with several has them in RTA_MULTIPATH
  // instead, each with an interface and attributes of its own.
  if (const auto index = ReadAs<std::uint32_t>(FindAttribute(attributes, RTA_OIF))) {
    add_hop(*index, attributes);
  }
  NetlinkBytes hops = FindAttribute(attributes, RTA_MULTIPATH);
  while (const auto hop = ReadAs<rtnexthop>(hops)) {
    // A length of 0 would leave `hops` as it is and the loop without an end; one beyond the rest
    // would reach outside the message.
    if (hop->rtnh_len < sizeof *hop || hop->rtnh_len > hops.size()) break;
    // Cut to this hop's length, so that the next hop isn't read as attributes. With an IPv4
    // gateway it is 16: 8 for the header, 8 for the attribute.
    add_hop(hop->rtnh_ifindex, Behind(hops.first(hop->rtnh_len), sizeof *hop));
    hops = Behind(hops, hop->rtnh_len);
  }
}

Error ReadTables(NetlinkSocket& socket, AdaptersByIndex& adapters) {
  constexpr struct {
    std::uint16_t request;
    void (*add)(NetlinkBytes entry, AdaptersByIndex& adapters);
  } kTables[] = {{RTM_GETLINK, AddLink}, {RTM_GETADDR, AddAddress}, {RTM_GETROUTE, AddRoute}};
  constexpr ifinfomsg kEverything{};  // the longest of the filters, each of which passes all so
  for (const auto& table : kTables) {
    const Error error = socket.Request(table.request, NLM_F_DUMP, BytesOf(kEverything),
                                       [&](NetlinkBytes entry) { table.add(entry, adapters); });
    // kBusy too ends the reading here, since the tables that were read before it have to be read
    // again anyway.
    if (error) return error;
  }
  return kNoError;
}

// A name has at most 15 bytes, which leaves one for the kind: no two have the same id.
guid_t GuidOf(std::uint8_t kind, std::string_view name) {
  // The bytes that the name leaves over stay zero: "eth0" with the kind 0xAD gives AD 65 74 68 30
  // and eleven zeros.
  guid_t id{{kind}};
  std::ranges::copy(name.substr(0, id.bytes.size() - 1), id.bytes.begin() + 1);
  return id;
}

}  // namespace

Error ReadAdapters(std::vector<Adapter>* adapters) {
  NetlinkSocket socket;
  if (const Error error = socket.Open(NETLINK_ROUTE)) return error;
  return ReadAdapters(socket, adapters);
}

Error ReadAdapters(NetlinkSocket& socket, std::vector<Adapter>* adapters) {
  AdaptersByIndex found;
  const Error error = ReadUnchanged([&] {
    // What a disturbed attempt has found must go, or its addresses would be listed twice and
    // vanished interfaces would stay.
    found.clear();
    return ReadTables(socket, found);
  });
  if (error) return error;
  // Not before the reading has succeeded: on an error the caller's list is as it was.
  adapters->clear();
  for (auto& [index, adapter] : found) adapters->push_back(std::move(adapter));
  return kNoError;
}

// The kind keeps the two ids of one interface apart; they differ in the first byte alone.
guid_t AdapterGuid(std::string_view interface_name) { return GuidOf(0xAD, interface_name); }

guid_t NetworkGuid(std::string_view interface_name) { return GuidOf(0x4E, interface_name); }

}  // namespace oxu::platform
