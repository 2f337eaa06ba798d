#include "network_services/network_info/network_interface.h"

#include <oxu/runtime/exception.h>

#include "platform/network/adapters.h"
#include "platform/network/dns_suffixes.h"

namespace network_services {

using namespace oxu;

namespace {

template <class Network, class Address>
optional_t<BasicIpConfiguration<Network, Address>> ConvertProtocol(
    const platform::AdapterProtocol<Network, Address>& protocol) {
  if (!protocol.enabled) return std::nullopt;
  BasicIpConfiguration<Network, Address> configuration;
  configuration.networks.append(protocol.networks.begin(), protocol.networks.end());
  for (const Address& gateway : protocol.gateways) {
    configuration.defaultGateways.push_back({gateway});
  }
  return configuration;
}

NetworkAdapter ConvertAdapter(const platform::Adapter& system,
                              const platform::DnsSuffixes& suffixes) {
  NetworkAdapter adapter;
  adapter.enabled = system.up;
  adapter.name = string_t("{").append(FormatGuid(platform::AdapterGuid(system.name))).append("}");
  adapter.description = system.name;
  adapter.dnsSuffix = suffixes.Of(system);
  adapter.interfaceType = system.type;
  if (system.physical_address.size() == sizeof(mac48_address_t)) {
    std::ranges::copy(system.physical_address, adapter.physicalAddress.emplace().address.addr);
  }
  adapter.ipv4 = ConvertProtocol(system.ipv4);
  adapter.ipv6 = ConvertProtocol(system.ipv6);
  adapter.index = system.index;
  return adapter;
}

const char* InterfaceTypeName(std::uint32_t type) {
  constexpr std::pair<std::uint32_t, const char*> kNames[] = {
      {platform::kInterfaceOther, "Other"},
      {platform::kInterfaceEthernet, "EthernetCsmacd"},
      {platform::kInterfacePpp, "Ppp"},
      {platform::kInterfaceLoopback, "SoftwareLoopback"},
      {platform::kInterfaceIeee80211, "Ieee80211"},
      {platform::kInterfaceTunnel, "Tunnel"},
      {platform::kInterfaceWwanpp, "Wwanpp"},
      {platform::kInterfaceWwanpp2, "Wwanpp2"}};
  for (const auto& [number, name] : kNames) {
    if (number == type) return name;
  }
  return "Unknown";
}

const char* MediumName(optional_t<std::uint32_t> medium) {
  constexpr const char* kNames[] = {"Unspecified", "WirelessLan",  "CableModem",   "PhoneLine",
                                    "PowerLine",   "DSL",          "FibreChannel", "Ieee1394",
                                    "WirelessWan", "Native802_11", "Bluetooth",    "Infiniband",
                                    "WiMax",       "UWB",          "Iso802_3",     "Iso802_5",
                                    "Irda",        "WiredWAN",     "WiredCoWan",   "Other"};
  return !medium ? "{nullopt}" : *medium < std::size(kNames) ? kNames[*medium] : "Unknown";
}

void Write(TraceStream& line, std::uint16_t number) { line << number; }

void Write(TraceStream& line, const mac48_address_t& mac) {
  const char* separator = "";
  for (const std::uint8_t byte : mac.address.addr) {
    line << std::exchange(separator, ":") << Hex(byte, 2);
  }
}

template <class Network, class Address>
void Write(TraceStream& line, const BasicIpConfiguration<Network, Address>& configuration);

template <class T>
void Write(TraceStream& line, const optional_t<T>& value) {
  if (value) return Write(line, *value);
  line << "{nullopt}";
}

template <class Network, class Address>
void Write(TraceStream& line, const BasicIpConfiguration<Network, Address>& configuration) {
  line << "Networks: ";
  const char* separator = "";
  for (const Network& entry : configuration.networks) {
    line << std::exchange(separator, ", ") << network::IpNetworkToString(entry);
  }
  line << "\nDefault Gateways: ";
  separator = "";
  for (const auto& gateway : configuration.defaultGateways) {
    line << std::exchange(separator, ", ") << "Address: " << ip_t(gateway.address) << ", Metric: ";
    Write(line, gateway.metric);
  }
}

}  // namespace

vector_t<NetworkAdapter> EnumerateAdapters() {
  std::vector<platform::Adapter> system;
  if (const platform::Error error = platform::ReadAdapters(&system)) {
    throw exception("Can't enumerate network adapters", OsError{error});
  }
  const platform::DnsSuffixes suffixes;
  vector_t<NetworkAdapter> adapters;
  for (const platform::Adapter& adapter : system) {
    adapters.push_back(ConvertAdapter(adapter, suffixes));
  }
  return adapters;
}

TraceStream& operator<<(TraceStream& line, const NetworkAdapter& adapter) {
  line << "Enabled: " << int{adapter.enabled} << ", Name: " << adapter.name << ", Friendly Name: '"
       << adapter.friendlyName << "', Description: '" << adapter.description
       << "', DNS Suffix: " << adapter.dnsSuffix
       << ", Interface Type: " << InterfaceTypeName(adapter.interfaceType)
       << ", Physical Address: ";
  Write(line, adapter.physicalAddress);
  line << ", Physical Medium Type: " << MediumName(adapter.physicalMediumType) << ", IPv4 Config: ";
  Write(line, adapter.ipv4);
  line << ", IPv6 Config: ";
  Write(line, adapter.ipv6);
  return line << ", Index: " << adapter.index;
}

}  // namespace network_services
