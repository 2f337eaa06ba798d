/*
 * Asks NetworkManager and firewalld over the system bus whether an interface really reaches the
 * Internet and how far its network is trusted. The constructor fetches the state of both, and the
 * questions about single interfaces are then answered from that, except for a connection's
 * settings, which FindZone asks for when needed. Where a service hasn't answered, the result is
 * nullopt rather than a default, so that the caller can keep an earlier word. WatchNetworkServices
 * stands apart: it subscribes a connection to the signals after which such answers may differ.
 */
#include "platform/network/network_services.h"

#include <strings.h>

#include <utility>

namespace oxu::platform {
namespace {

constexpr char kNetworkManager[] = "org.freedesktop.NetworkManager";
constexpr char kFirewall[] = "org.fedoraproject.FirewallD1";
constexpr char kFirewallPath[] = "/org/fedoraproject/FirewallD1";

// What an operation answers; an empty value when it fails.
BusValue Ask(SystemBus& bus, const BusObject& object, const char* operation) {
  auto answer = bus.Call(object, operation);
  return answer && !answer->parts.empty() ? std::move(answer->parts[0]) : BusValue();
}

// What a check has found not to be there.
std::uint32_t DeniedBy(const BusValue& check, std::uint32_t internet) {
  // The states between the two, none, portal and limited, take the Internet away. An unknown one
  // is no objection, and what the routes suggest stands.
  enum : std::uint32_t { kUnknown = 0, kFull = 4 };
  return check.number == kUnknown || check.number == kFull ? 0 : internet;
}

}  // namespace

// GetManagedObjects brings the devices and active connections in one answer, which spares a call
// for each interface.
NetworkServices::NetworkServices()
    : objects_(Ask(bus_,
                   {kNetworkManager, "/org/freedesktop", "org.freedesktop.DBus.ObjectManager"},
                   "GetManagedObjects")),
      zones_(Ask(bus_, {kFirewall, kFirewallPath, "org.fedoraproject.FirewallD1.zone"},
                 "getActiveZones")),
      default_zone_(Ask(bus_, {kFirewall, kFirewallPath, kFirewall}, "getDefaultZone").text) {}

// The two names can differ, as with a modem, whose control port isn't the interface that carries
// IP. The result refers into objects_ and lives no longer than this object.
const BusValue& NetworkServices::FindDevice(const std::string& interface) const {
  for (const BusValue& object : objects_.parts) {
    const BusValue& device = object.value()["org.freedesktop.NetworkManager.Device"];
    if (device["Interface"].text == interface || device["IpInterface"].text == interface) {
      return device;
    }
  }
  // Static, so that the reference outlasts the call.
  static const BusValue none;
  return none;
}

std::optional<std::uint32_t> NetworkServices::Denied(const std::string& interface) const {
  // Not the same as 0, which is an answer and replaces an earlier denial.
  if (!bus_.Answers(kNetworkManager)) return std::nullopt;
  const BusValue& manager = objects_["/org/freedesktop/NetworkManager"][kNetworkManager];
  const BusValue& device = FindDevice(interface);
  // Where it doesn't check, it only guesses from the default route, and not for every interface.
  if (manager["ConnectivityCheckEnabled"].number == 0) return 0;
  // Each protocol is checked by itself: a portal on IPv4 with full IPv6 gives 0x40, and only the
  // IPv4 bit is lost.
  return DeniedBy(device["Ip4Connectivity"], kIpv4Internet) |
         DeniedBy(device["Ip6Connectivity"], kIpv6Internet);
}

// firewalld's own word is what holds; without it, what the connection is set up with.
std::string NetworkServices::FindZone(const std::string& interface) {
  // The key is the zone's name, and its value lists the interfaces that are bound to it.
  for (const BusValue& zone : zones_.parts) {
    for (const BusValue& member : zone.value()["interfaces"].parts) {
      if (member.text == interface) return zone.key();
    }
  }
  // firewalld puts an interface that is in no active zone into the default one.
  if (!default_zone_.empty()) return default_zone_;

  // From the device to its active connection, and from there to the profile, whose settings aren't
  // among the managed objects' properties and take a call of their own.
  const std::string& active = FindDevice(interface)["ActiveConnection"].text;
  const std::string& profile =
      objects_[active]["org.freedesktop.NetworkManager.Connection.Active"]["Connection"].text;
  // Without an active connection there is no profile to ask for.
  if (profile.empty()) return {};
  return Ask(bus_,
             {kNetworkManager, profile.c_str(),
              "org.freedesktop.NetworkManager.Settings.Connection"},
             "GetSettings")["connection"]["zone"]
      .text;
}

std::optional<NetworkTrust> NetworkServices::GetTrust(const std::string& interface) {
  // Any other zone, such as "public" or "drop", ends as kPublic below, and so does a connection
  // that names none.
  constexpr std::pair<const char*, NetworkTrust> kZones[] = {
      {"home", NetworkTrust::kPrivate},
      {"internal", NetworkTrust::kPrivate},
      {"trusted", NetworkTrust::kPrivate},
      {"work", NetworkTrust::kDomainAuthenticated}};
  if (!bus_.Answers(kFirewall)) return std::nullopt;
  const std::string zone = FindZone(interface);
  // No zone means public only if NetworkManager could have named one. Asked after FindZone, which
  // may have called it just now.
  if (zone.empty() && !bus_.Answers(kNetworkManager)) return std::nullopt;
  for (const auto& [name, trust] : kZones) {
    // Without regard to case: "Home" is as good as "home".
    if (strcasecmp(zone.c_str(), name) == 0) return trust;
  }
  return NetworkTrust::kPublic;
}

// To be asked after the questions, since GetTrust may make another call.
bool NetworkServices::complete() const {
  return bus_.Answers(kFirewall) && bus_.Answers(kNetworkManager);
}

void WatchNetworkServices(SystemBus& bus) {
  // For PropertiesChanged, arg0 is the interface whose properties changed; it keeps out the
  // frequent ones, such as the signal strength of access points. NameOwnerChanged tells when
  // either service starts or stops.
  for (const char* rule :
       {"type='signal',sender='org.freedesktop.NetworkManager',member='PropertiesChanged',"
        "arg0='org.freedesktop.NetworkManager'",
        "type='signal',sender='org.freedesktop.NetworkManager',member='PropertiesChanged',"
        "arg0='org.freedesktop.NetworkManager.Device'",
        "type='signal',sender='org.freedesktop.NetworkManager',member='Updated'",
        "type='signal',sender='org.fedoraproject.FirewallD1',"
        "interface='org.fedoraproject.FirewallD1'",
        "type='signal',sender='org.fedoraproject.FirewallD1',"
        "interface='org.fedoraproject.FirewallD1.zone'",
        "type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',"
        "arg0='org.freedesktop.NetworkManager'",
        "type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',"
        "arg0='org.fedoraproject.FirewallD1'"}) {
    bus.Watch(rule);
  }
}

}  // namespace oxu::platform
