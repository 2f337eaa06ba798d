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

  // These say nothing of a service that runs and hasn't answered in time, or can't be reached.
  //
  // Where NetworkManager's check has found something else than the Internet, such as a log-in page:
  // kIpv4Internet, kIpv6Internet or both.
  std::optional<std::uint32_t> Denied(const std::string& interface) const;
  // By the interface's firewall zone.
  std::optional<NetworkTrust> GetTrust(const std::string& interface);

  // Whether all that run have answered.
  bool complete() const;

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
