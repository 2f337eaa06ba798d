/*
 * Turns the events of the wireless devices into notifications for a callback. Start subscribes,
 * notes the present links and starts the thread, where Run waits and hands each event to Handle.
 * Most go straight on to Tell, but a successful connection waits in joining_ until TellOfJoined
 * finds its link authorized. No lock guards links_ and joining_: Start fills links_ before the
 * thread exists, and from then on only that thread uses them.
 */
#include "network_services/wlan/wlan_listener.h"

#include "network_services/wlan/bss_facts.h"
#include "oxu/runtime/trace/boundary.h"
#include "platform/network/adapters.h"

namespace network_services {

using namespace oxu;
using platform::WirelessEvent;
using wlan_api::Notification;

namespace {

// The kernel doesn't tell when a key has been found to be right.
constexpr std::uint32_t kJoiningPauseMs = 250;

constexpr std::uint32_t kUnspecifiedFailure = 1;  // of the standard's status codes

bool IsConnection(const WirelessEvent& event) {
  return event.kind == WirelessEvent::kConnected || event.kind == WirelessEvent::kRoamed;
}

}  // namespace

WlanListener::~WlanListener() {
  // Set comes before Join, since Run may be waiting without a time limit.
  stop_.Set();
  thread_.Join();
}

platform::Error WlanListener::Start() {
  // Subscribing comes before reading the links, so that a change between the two still arrives as
  // an event.
  if (const platform::Error error = devices_.Listen(&events_)) return error;
  ReadLinks();
  thread_ = oxu::Thread([this] { Guarded([this] { Run(); }); });
  return platform::kNoError;
}

void WlanListener::Run() {
  for (;;) {
    platform::Waitable* const things[] = {&stop_, &events_.signal()};
    std::size_t which = 0;
    const platform::Error waited =
        WaitForAny(things, &which, joining_.empty() ? platform::kForever : kJoiningPauseMs);
    // A timeout isn't an end: it goes on with no events, to look at joining_ again. Another error
    // or the stop event, which is number 0, ends the thread.
    if (waited ? waited != platform::kTimeout : which == 0) return;
    std::vector<WirelessEvent> events;
    // After a failure some were lost, which leaves the following ones as they are.
    if (!waited) [[maybe_unused]]
      const platform::Error error = events_.Read(&events);
    for (const WirelessEvent& event : events) Handle(event);
    TellOfJoined();
  }
}

// The links that there are now. Those that have just ended are still known.
void WlanListener::ReadLinks() {
  std::vector<platform::WirelessInterface> interfaces;
  if (devices_.GetInterfaces(&interfaces)) return;
  for (const platform::WirelessInterface& interface : interfaces) {
    // Entries are added or updated but not removed, and the name is replaced only when a connected
    // BSS is found. That is how a disconnection can still be told with its network's name.
    Link& link = links_[interface.index];
    link.adapter = platform::AdapterGuid(interface.name);
    std::vector<platform::WirelessBss> list;
    if (devices_.GetBssList(interface.index, &list)) continue;
    const auto connected = std::ranges::find(list, true, &platform::WirelessBss::connected);
    if (connected != list.end()) link.ssid = ToBssEntry(*connected).ssid;
  }
}

void WlanListener::Handle(const WirelessEvent& event) {
  if (event.kind == WirelessEvent::kReloaded) {
    [[maybe_unused]] const platform::Error error = devices_.Listen(&events_);
  } else if (IsConnection(event) && event.status == 0) {
    joining_[event.interface] = event;
    // Asked at once, so that a link that is already authorized needn't wait for the next pause.
    TellOfJoined();
  } else if (event.kind == WirelessEvent::kDisconnected && joining_.contains(event.interface)) {
    // The connection was never told of, so its loss is told as a connection that failed, with
    // status 1. A failed roam had an earlier link that was told of, so there the disconnection
    // itself is passed on.
    WirelessEvent failed = joining_.extract(event.interface).mapped();
    failed.status = kUnspecifiedFailure;
    Tell(failed.kind == WirelessEvent::kRoamed ? event : failed);
  } else {
    Tell(event);
  }
}

void WlanListener::TellOfJoined() {
  // True takes the entry out, false keeps it for the next round. Tell may change links_ during
  // this walk but leaves joining_ alone.
  std::erase_if(joining_, [this](const auto& joining) {
    const auto& [interface, event] = joining;
    std::vector<platform::WirelessBss> list;
    if (devices_.GetBssList(interface, &list)) return true;  // it has gone
    const auto bss = std::ranges::find(list, true, &platform::WirelessBss::connected);
    if (bss == list.end()) return false;
    platform::WirelessLink link;
    // The kernel knows a peer with several links under another address.
    const bool can_tell = !bss->ad_hoc && !devices_.GetLink(interface, *bss, &link);
    if (can_tell && !link.authorized) return false;
    Tell(event);
    return true;
  });
}

void WlanListener::Tell(const WirelessEvent& event) {
  // Indexed by the event's kind, so the rows must stay in the order of those values. kReloaded has
  // no row, as Handle deals with it.
  constexpr std::pair<std::uint32_t, std::uint32_t> kCodes[] = {
      {Notification::kAutoConfiguration, Notification::kConnectionComplete},
      {Notification::kMediaSpecific, Notification::kRoamingEnd},
      {Notification::kAutoConfiguration, Notification::kDisconnected},
      {Notification::kAutoConfiguration, Notification::kScanComplete},
      {Notification::kAutoConfiguration, Notification::kScanFailed}};
  const auto [source, code] = kCodes[event.kind];
  // A connection brings a new name, so the links are read again. A disconnection of a known
  // interface skips this and uses the stored name.
  if (IsConnection(event) || !links_.contains(event.interface)) ReadLinks();
  // Others than those that join networks scan too.
  const auto link = links_.find(event.interface);
  if (link == links_.end() || !(sources_ & source)) return;
  const auto& [adapter, ssid] = link->second;
  // Runs on the listener's thread, so the callback must not destroy the listener: the destructor
  // would wait for the thread it is on.
  callback_({source, code, adapter, ssid, event.status, event.size}, context_);
}

}  // namespace network_services
