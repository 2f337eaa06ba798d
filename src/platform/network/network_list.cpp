#include "platform/network/network_list.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

#include <oxu/runtime/text/text_convert.h>

#include "platform/network/adapters.h"
#include "platform/network/network_changes.h"
#include "platform/network/network_services.h"
#include "platform/threads/event.h"

namespace oxu::platform {
namespace {

bool IsLinkLocal(ipv4_t address) { return address.value >> 16 == 0xA9FE; }
bool IsLinkLocal(const ipv6_t& address) { return (address.group(0) & 0xFFC0) == 0xFE80; }

template <class Protocol>
std::uint32_t Reach(const Protocol& protocol, Connectivity subnet, Connectivity local,
                    Connectivity internet) {
  std::uint32_t reach = 0;
  for (const auto& network : protocol.networks) {
    reach |= IsLinkLocal(network.address) ? subnet : local;
  }
  return (reach & local) && protocol.has_default_route ? reach | internet : reach;
}

std::uint32_t ConnectivityOf(const Adapter& adapter) {
  if (!adapter.up || adapter.type == kInterfaceLoopback) return 0;
  return Reach(adapter.ipv4, kIpv4Subnet, kIpv4LocalNetwork, kIpv4Internet) |
         Reach(adapter.ipv6, kIpv6Subnet, kIpv6LocalNetwork, kIpv6Internet);
}

class SystemNetworkList final : public NetworkList {
 public:
  Error GetNetworks(std::vector<Network>* networks) override {
    std::vector<Adapter> adapters;
    if (const Error error = ReadAdapters(&adapters)) return error;
    networks->clear();
    NetworkServices services;
    for (const Adapter& adapter : adapters) {
      const std::uint32_t connectivity = ConnectivityOf(adapter);
      if (connectivity == 0) continue;
      networks->push_back({NetworkGuid(adapter.name),
                           std::u16string(text::ToWideLossy(adapter.name)),
                           CategoryOf(adapter.name, services),
                           services.Checked(adapter.name, connectivity),
                           {AdapterGuid(adapter.name)}});
    }
    if (services.gave_up()) incomplete_ = true;
    return kNoError;
  }

  void SetCategory(std::u16string_view name, NetworkTrust category) override {
    const std::lock_guard lock(mutex_);
    categories_[std::u16string(name)] = category;
    category_set_.Set();
  }

  Error Advise() override {
    WatchServices();
    return changes_.Open(NetworkChanges::kAll);
  }

  Error WaitForChange(Waitable& stop, std::uint32_t milliseconds) override {
    if (stop.Wait(0)) return kOperationAborted;  // before what may take long
    if (!services_->connected()) WatchServices();
    if (incomplete_.exchange(false)) milliseconds = std::min(milliseconds, kPauseMs);
    constexpr std::size_t kStop = 0, kServices = 3;
    for (std::size_t which = kServices; which == kServices;) {
      // What came while the connection was asked lies in it and no longer signals.
      if (services_->TakeSignals()) return kNoError;
      std::vector<Waitable*> things = {&stop, &category_set_, changes_.signal()};
      if (Waitable* const signal = services_->signal()) things.push_back(signal);
      if (const Error error = WaitForAny(things, &which, milliseconds)) return error;
      if (which == kStop) return kOperationAborted;
    }
    changes_.Reset();
    return kNoError;
  }

 private:
  void WatchServices() {
    services_.emplace();
    WatchNetworkServices(*services_);
  }

  // What the host says goes before what the services know.
  NetworkTrust CategoryOf(const std::string& interface, NetworkServices& services) {
    {
      const std::lock_guard lock(mutex_);
      const auto told = categories_.find(std::u16string(text::ToWideLossy(interface)));
      if (told != categories_.end()) return told->second;
    }
    return services.GetTrust(interface).value_or(NetworkTrust::kPublic);
  }

  // firewalld takes some seconds to start, and doesn't tell when it has.
  static constexpr std::uint32_t kPauseMs = 3000;

  NetworkChanges changes_;
  std::optional<SystemBus> services_;
  Event category_set_{Event::kAutoReset};
  std::atomic<bool> incomplete_ = false;  // a reading, for want of an answer
  std::mutex mutex_;
  std::map<std::u16string, NetworkTrust> categories_;
};

}  // namespace

std::unique_ptr<NetworkList> MakeSystemNetworkList() {
  return std::make_unique<SystemNetworkList>();
}

}  // namespace oxu::platform
