// Tells of the links and scans of the machine's wireless devices, on a thread of its own.
#pragma once

#include <map>

#include <oxu/network_services/network_info/wlan_api.h>

#include "oxu/runtime/sync/thread.h"
#include "platform/network/wireless_devices.h"
#include "platform/threads/event.h"

namespace network_services {

class WlanListener {
 public:
  // `devices` outlive it.
  WlanListener(const oxu::platform::WirelessDevices& devices, std::uint32_t sources,
               wlan_api::NotificationCallback callback, void* context)
      : devices_(devices), sources_(sources), callback_(callback), context_(context) {}
  WlanListener(const WlanListener&) = delete;
  // Waits for a call that is running.
  ~WlanListener();

  // Once.
  oxu::platform::Error Start();

 private:
  // What a disconnection no longer tells, by the number of the interface.
  struct Link {
    oxu::guid_t adapter;
    oxu::string_t ssid;
  };

  void Run();
  void ReadLinks();
  void Handle(const oxu::platform::WirelessEvent& event);
  void TellOfJoined();
  void Tell(const oxu::platform::WirelessEvent& event);

  const oxu::platform::WirelessDevices& devices_;
  const std::uint32_t sources_;
  const wlan_api::NotificationCallback callback_;
  void* const context_;
  oxu::platform::WirelessEvents events_;
  std::map<std::uint32_t, Link> links_;
  // Connections that haven't been told of, for the key may still be wrong.
  std::map<std::uint32_t, oxu::platform::WirelessEvent> joining_;
  oxu::platform::Event stop_{oxu::platform::Event::kManualReset};
  oxu::Thread thread_;
};

}  // namespace network_services
