#include "network_services/wlan/system_wlan_api.h"

#include <memory>

#include "network_services/wlan/bss_facts.h"
#include "network_services/wlan/wlan_listener.h"
#include "platform/network/adapters.h"

namespace network_services {

using namespace oxu;
using namespace wlan_api;
using platform::Error;
using platform::WirelessBand;
using platform::WirelessBss;
using platform::WirelessDevices;
using platform::WirelessInterface;

namespace {

// What a handle stands for. Everything else is asked anew each time.
struct Registration {
  std::unique_ptr<WlanListener> listener;
};

// System error numbers of what has failed, for operations that don't raise.
template <class Operation>
std::uint32_t Answer(Handle handle, Operation operation) noexcept {
  if (!handle) return platform::kInvalidHandle;
  try {
    return operation();
  } catch (const std::bad_alloc&) {
    return platform::kNotEnoughMemory;
  } catch (...) {
    return platform::kGeneralFailure;
  }
}

Error FindInterface(const WirelessDevices& devices, const guid_t& adapter, WirelessInterface* out) {
  std::vector<WirelessInterface> interfaces;
  if (const Error error = devices.GetInterfaces(&interfaces)) return error;
  for (WirelessInterface& interface : interfaces) {
    if (platform::AdapterGuid(interface.name) != adapter) continue;
    *out = std::move(interface);
    return platform::kNoError;
  }
  return platform::kFileNotFound;
}

Error ReadBssList(const WirelessDevices& devices, const guid_t& adapter,
                  std::vector<WirelessBss>* list) {
  WirelessInterface interface;
  const Error error = FindInterface(devices, adapter, &interface);
  return error ? error : devices.GetBssList(interface.index, list);
}

BssType TypeOf(const WirelessBss& bss) { return bss.ad_hoc ? kIndependent : kInfrastructure; }

std::uint32_t StateOf(const WirelessDevices& devices, const WirelessInterface& interface) {
  enum : std::uint32_t {
    kNotReady = 0,
    kConnected = 1,
    kAdHocNetworkFormed = 2,
    kDisconnected = 4
  };
  if (interface.off) return kNotReady;
  std::vector<WirelessBss> list;
  const Error error = devices.GetBssList(interface.index, &list);
  if (error || std::ranges::count(list, true, &WirelessBss::connected) == 0) return kDisconnected;
  return interface.ad_hoc ? kAdHocNetworkFormed : kConnected;
}

// Adds what one of a network's access points tells of it.
void Merge(const WirelessBss& bss, AvailableNetwork& network) {
  ++network.bssidCount;
  network.signalQuality = std::max(network.signalQuality, LinkQuality(bss.signal));
  if (bss.connected) network.flags |= AvailableNetwork::kConnected;
}

}  // namespace

std::uint32_t SystemWlanApi::WlanOpenHandle(std::uint32_t version,
                                            std::uint32_t* negotiated_version, Handle* handle) {
  *handle = nullptr;
  if (const Error error = devices_.Find()) return error;
  *negotiated_version = version;
  *handle = new (std::nothrow) Registration;
  return *handle ? platform::kNoError : platform::kNotEnoughMemory;
}

std::uint32_t SystemWlanApi::WlanCloseHandle(Handle handle) {
  return Answer(handle, [&] {
    delete static_cast<Registration*>(handle);
    return platform::kNoError;
  });
}

std::uint32_t SystemWlanApi::WlanRegisterNotification(Handle handle, std::uint32_t sources,
                                                      NotificationCallback callback,
                                                      void* context) {
  return Answer(handle, [&] {
    std::unique_ptr<WlanListener>& listener = static_cast<Registration*>(handle)->listener;
    listener.reset();
    if (!callback) return platform::kNoError;
    listener = std::make_unique<WlanListener>(devices_, sources, callback, context);
    const Error error = listener->Start();
    if (error) listener.reset();
    return error;
  });
}

std::uint32_t SystemWlanApi::WlanEnumInterfaces(Handle handle, vector_t<InterfaceInfo>* out) {
  return Answer(handle, [&] {
    std::vector<WirelessInterface> interfaces;
    const Error error = devices_.GetInterfaces(&interfaces);
    for (const WirelessInterface& interface : interfaces) {
      out->push_back({platform::AdapterGuid(interface.name), text::ToWideLossy(interface.name),
                      StateOf(devices_, interface)});
    }
    return error;
  });
}

std::uint32_t SystemWlanApi::WlanGetAvailableNetworkList(Handle handle, const guid_t& adapter,
                                                         vector_t<AvailableNetwork>* out) {
  return Answer(handle, [&] {
    std::vector<WirelessBss> list;
    const Error error = ReadBssList(devices_, adapter, &list);
    std::ranges::sort(list, std::greater(), &WirelessBss::signal);
    for (const WirelessBss& bss : list) {
      const string_t ssid = ToBssEntry(bss).ssid;
      const BssProtection protection = ProtectionOf(bss);
      auto network = std::ranges::find_if(*out, [&](const AvailableNetwork& known) {
        return known.ssid == ssid && known.bssType == TypeOf(bss) &&
               known.securityEnabled == protection.enabled;
      });
      if (network == out->end()) {
        out->push_back({.ssid = ssid,
                        .bssType = TypeOf(bss),
                        .securityEnabled = protection.enabled,
                        .authentication = protection.authentication,
                        .cipher = protection.cipher});
        network = std::prev(out->end());
      }
      Merge(bss, *network);
    }
    return error;
  });
}

std::uint32_t SystemWlanApi::WlanQueryInterface(Handle handle, const guid_t& adapter,
                                                Connection* out) {
  return Answer(handle, [&] {
    WirelessInterface interface;
    if (const Error error = FindInterface(devices_, adapter, &interface)) return error;
    std::vector<WirelessBss> list;
    if (const Error error = devices_.GetBssList(interface.index, &list)) return error;
    const auto bss = std::ranges::find(list, true, &WirelessBss::connected);
    if (bss == list.end()) return platform::kFileNotFound;

    platform::WirelessLink link;
    // An ad hoc network has no one station to ask for.
    if (!bss->ad_hoc && devices_.GetLink(interface.index, *bss, &link))
      return platform::kFileNotFound;
    const BssProtection protection = ProtectionOf(*bss);
    *out = {.ssid = ToBssEntry(*bss).ssid,
            .bssType = TypeOf(*bss),
            .bssid = bss->id,
            .signalQuality = LinkQuality(bss->signal),
            .rxRate = link.rx_rate,
            .txRate = link.tx_rate,
            .authentication = protection.authentication,
            .cipher = protection.cipher};
    return platform::kNoError;
  });
}

std::uint32_t SystemWlanApi::WlanGetNetworkBssList(Handle handle, const guid_t& adapter,
                                                   const string_t* ssid, BssType type,
                                                   bool security_enabled, vector_t<BssEntry>* out) {
  return Answer(handle, [&] {
    std::vector<WirelessBss> list;
    const Error error = ReadBssList(devices_, adapter, &list);
    for (const WirelessBss& bss : list) {
      BssEntry entry = ToBssEntry(bss);
      if (type != kAnyBss && type != TypeOf(bss)) continue;
      if (ssid && (entry.ssid != *ssid || ProtectionOf(bss).enabled != security_enabled)) continue;
      out->push_back(std::move(entry));
    }
    return error;
  });
}

// A type stands for all the bands in which it exists, so an adapter that lacks one of them doesn't
// have it: its bands follow from its other types.
std::uint32_t SystemWlanApi::WlanGetInterfaceCapability(Handle handle, const guid_t& adapter,
                                                        vector_t<Phy>* out) {
  return Answer(handle, [&] {
    WirelessInterface interface;
    if (const Error error = FindInterface(devices_, adapter, &interface)) return error;
    std::vector<WirelessBand> bands;
    const Error error = devices_.GetBands(interface.index, &bands);
    const auto band = [&](WirelessBand::Frequency frequency) {
      const auto found = std::ranges::find(bands, frequency, &WirelessBand::frequency);
      return found == bands.end() ? nullptr : &*found;
    };
    const WirelessBand* const low = band(WirelessBand::k2_4GHz);
    const WirelessBand* const middle = band(WirelessBand::k5GHz);
    const WirelessBand* const high = band(WirelessBand::k6GHz);
    const std::pair<Phy, bool> types[] = {{kHrDsss, low},
                                          {kErp, low},
                                          {kOfdm, middle},
                                          {kHt, low && middle && low->n && middle->n},
                                          {kVht, middle && middle->ac},
                                          {kHe, low && middle && high && high->ax},
                                          {kEht, low && middle && high && high->be},
                                          {kDmg, band(WirelessBand::k60GHz)}};
    for (const auto& [type, present] : types) {
      if (present) out->push_back(type);
    }
    return error;
  });
}

std::uint32_t SystemWlanApi::WlanScan(Handle handle, const guid_t& adapter) {
  return Answer(handle, [&] {
    WirelessInterface interface;
    if (const Error error = FindInterface(devices_, adapter, &interface)) return error;
    const Error error = devices_.StartScan(interface.index);
    return error == platform::kBusy ? platform::kNoError : error;
  });
}

IObject* CreateSystemWlanApi(const ConstructionContext&) {
  return Object<SystemWlanApi>::New().relinquish();
}

}  // namespace network_services
