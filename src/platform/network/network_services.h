// What the machine's services know of its networks beyond the kernel: NetworkManager, whether they
// lead to the Internet, and firewalld, how far they are trusted. Any of them may be missing.
#pragma once

#include <optional>
#include <string>

#include "platform/network/network_list.h"
#include "platform/system_bus/system_bus.h"

namespace oxu::platform {

// As they are when it is made.
class NetworkServices {
 public:
  NetworkServices();

  // Takes the Internet from what an interface reaches where NetworkManager's check has found
  // something else there, such as a log-in page.
  std::uint32_t Checked(const std::string& interface, std::uint32_t connectivity) const;

  // That of the interface's firewall zone; none when no service has one.
  std::optional<NetworkTrust> GetTrust(const std::string& interface);

  // Whether a service that runs hasn't answered in time, so that what it knows is missing.
  bool gave_up() const { return bus_.gave_up(); }

 private:
  const BusValue& FindDevice(const std::string& interface) const;
  std::string FindZone(const std::string& interface);

  SystemBus bus_;
  const BusValue objects_;  // NetworkManager's, by path
  const BusValue zones_;    // firewalld's, by name
  const std::string default_zone_;
};

// Hears when any of that changes.
void WatchNetworkServices(SystemBus& bus);

}  // namespace oxu::platform
