#include "network_services/wlan/wlan_listener.h"

#include "network_services/wlan/bss_facts.h"
#include "oxu/runtime/trace/boundary.h"
#include "platform/network/adapters.h"

namespace network_services {

using namespace oxu;
using platform::WirelessEvent;
using wlan_api::Notification;

WlanListener::~WlanListener() {
  stop_.Set();
  thread_.Join();
}

platform::Error WlanListener::Start() {
  if (const platform::Error error = devices_.Listen(&events_)) return error;
  ReadLinks();
  thread_ = oxu::Thread([this] { Guarded([this] { Run(); }); });
  return platform::kNoError;
}

void WlanListener::Run() {
  platform::Waitable* const things[] = {&stop_, &events_.signal()};
  for (std::size_t which = 0; !WaitForAny(things, &which) && which != 0;) {
    std::vector<WirelessEvent> events;
    // After a failure some were lost, which leaves the following ones as they are.
    [[maybe_unused]] const platform::Error error = events_.Read(&events);
    for (const WirelessEvent& event : events) Tell(event);
  }
}

// The links that there are now. Those that have just ended are still known.
void WlanListener::ReadLinks() {
  std::vector<platform::WirelessInterface> interfaces;
  if (devices_.GetInterfaces(&interfaces)) return;
  for (const platform::WirelessInterface& interface : interfaces) {
    Link& link = links_[interface.index];
    link.adapter = platform::AdapterGuid(interface.name);
    std::vector<platform::WirelessBss> list;
    if (devices_.GetBssList(interface.index, &list)) continue;
    const auto connected = std::ranges::find(list, true, &platform::WirelessBss::connected);
    if (connected != list.end()) link.ssid = ToBssEntry(*connected).ssid;
  }
}

void WlanListener::Tell(const WirelessEvent& event) {
  constexpr std::pair<std::uint32_t, std::uint32_t> kCodes[] = {
      {Notification::kAutoConfiguration, Notification::kConnectionComplete},
      {Notification::kMediaSpecific, Notification::kRoamingEnd},
      {Notification::kAutoConfiguration, Notification::kDisconnected},
      {Notification::kAutoConfiguration, Notification::kScanComplete},
      {Notification::kAutoConfiguration, Notification::kScanFailed}};
  const auto [source, code] = kCodes[event.kind];
  const bool connected =
      event.kind == WirelessEvent::kConnected || event.kind == WirelessEvent::kRoamed;
  if (connected || !links_.contains(event.interface)) ReadLinks();
  // Others than those that join networks scan too.
  const auto link = links_.find(event.interface);
  if (link == links_.end() || !(sources_ & source)) return;
  const auto& [adapter, ssid] = link->second;
  callback_({source, code, adapter, ssid, event.status, event.size}, context_);
}

}  // namespace network_services
