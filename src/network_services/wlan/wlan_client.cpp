#include "network_services/wlan/wlan_client.h"

#include <set>

#include "network_services/network_info/system_error_text.h"
#include "network_services/wlan/wlan_records.h"
#include "network_services/wlan/wlan_text.h"
#include "platform/errors/error.h"

namespace network_services {

using namespace oxu;
using namespace wlan_api;

WlanClient::WlanClient(TracerRef tracer, IWlanApi& api) : tracer_(tracer), api_(api) {
  const std::uint32_t error = api_.WlanOpenHandle(kApiVersion, &version_, &handle_);
  opened_ = error == 0;
  if (opened_) return;
  handle_ = nullptr;
  Trace(tracer_, kTraceError) << "Unable to open WLAN service, error=" << SystemErrorText{error};
}

WlanClient::~WlanClient() {
  if (opened_) api_.WlanCloseHandle(handle_);
}

bool WlanClient::Has(std::uint32_t functions, const char* name) const {
  const bool has = (api_.GetFunctions() & functions) == functions;
  if (!has) Trace(tracer_, kTraceError) << "m_wlanApi." << name << " is null";
  return has;
}

void WlanClient::Register(NotificationCallback callback, void* context) {
  if (registered_ || !Has(kRegisterNotification, "WlanRegisterNotification")) return;
  const std::uint32_t error =
      api_.WlanRegisterNotification(handle_, Notification::kAllSources, callback, context);
  if (error) {
    Trace(tracer_, kTraceError)
        << "Unable to register notification callback, error=" << SystemErrorText{error}
        << (error == platform::kAccessDenied ? "; check wiFiControl device capability" : "");
  }
  registered_ = error == 0;
}

void WlanClient::Unregister() {
  if (!std::exchange(registered_, false)) return;
  if (const std::uint32_t error = api_.WlanRegisterNotification(handle_, 0, nullptr, nullptr)) {
    Trace(tracer_, kTraceError) << "Unable to unregister notification callback, error="
                                << SystemErrorText{error};
  }
}

vector_t<InterfaceInfo> WlanClient::GetAdapters() const {
  if (!Has(kEnumInterfaces, "WlanEnumInterfaces")) return {};
  vector_t<InterfaceInfo> adapters;
  if (const std::uint32_t error = api_.WlanEnumInterfaces(handle_, &adapters)) {
    Trace(tracer_, kTraceError) << "Unable to enum WLAN interfaces, error="
                                << SystemErrorText{error};
    return {};
  }
  Trace(tracer_, kTraceInfo) << "Number of WLAN interfaces found: " << adapters.size();
  return adapters;
}

vector_t<WlanBand> WlanClient::GetBands(const guid_t& adapter) const {
  if (!Has(kGetInterfaceCapability, "WlanGetInterfaceCapability")) return {};
  vector_t<Phy> phys;
  if (const std::uint32_t error = api_.WlanGetInterfaceCapability(handle_, adapter, &phys)) {
    Trace(tracer_, kTraceError) << "Unable to WlanGetInterfaceCapability, error="
                                << SystemErrorText{error};
    return {};
  }
  std::set<WlanBand> all;
  for (const Phy phy : phys) {
    const std::span<const WlanBand> bands = BandsOf(phy);
    if (bands.empty()) Trace(tracer_, kTraceWarning) << "Skip unexpected .11 PHY type: " << +phy;
    all.insert(bands.begin(), bands.end());
  }
  return vector_t<WlanBand>(all.begin(), all.end());
}

result_t WlanClient::GetNetworks(const InterfaceInfo& adapter,
                                 vector_t<AvailableNetwork>* networks) const {
  if (!Has(kGetAvailableNetworkList, "WlanGetAvailableNetworkList")) return sOk;
  if (const std::uint32_t error = api_.WlanGetAvailableNetworkList(handle_, adapter.id, networks)) {
    Trace(tracer_, kTraceError) << "Unable to get networks on interface: " << adapter.id << "-"
                                << adapter.description << ", error=" << error;
    return error == platform::kAccessDenied ? eProhibited : Win32ErrorToResult(error);
  }
  Trace(tracer_, kTraceInfo) << "Number of networks found on interface" << adapter.id << "-"
                             << adapter.description << " :" << networks->size();
  for (const AvailableNetwork& network : *networks) Trace(tracer_, kTraceDebug) << network;
  return sOk;
}

bool WlanClient::GetBssList(const guid_t& adapter, const string_t* ssid, BssType type,
                            bool security_enabled, vector_t<BssEntry>* entries) const {
  const std::uint32_t error =
      api_.WlanGetNetworkBssList(handle_, adapter, ssid, type, security_enabled, entries);
  if (error) {
    Trace(tracer_, kTraceError) << "Unable to get network bss list on interface: " << adapter
                                << ", error=" << SystemErrorText{error};
  }
  return error == 0;
}

vector_t<BssEntry> WlanClient::GetAccessPoints(const guid_t& adapter,
                                               const AvailableNetwork& network) const {
  vector_t<BssEntry> entries;
  if (!Has(kGetNetworkBssList, "WlanGetNetworkBssList") ||
      !GetBssList(adapter, &network.ssid, network.bssType, network.securityEnabled, &entries)) {
    return {};
  }
  return entries;
}

std::optional<WlanNetwork> WlanClient::GetConnectedNetwork(const guid_t& adapter,
                                                           const string_t& ssid) const {
  if (!Has(kQueryInterface, "WlanQueryInterface")) return std::nullopt;
  Connection connection;
  if (const std::uint32_t error = api_.WlanQueryInterface(handle_, adapter, &connection)) {
    Trace(tracer_, kTraceError) << "Unable to get current connection on interface: " << adapter
                                << ", error=" << SystemErrorText{error};
    return std::nullopt;
  }
  return MakeNetwork(adapter, ssid, connection);
}

AdapterSurroundings WlanClient::GetSurroundings(const guid_t& adapter) const {
  AdapterSurroundings surroundings;
  if (Connection connection; Has(kQueryInterface, "WlanQueryInterface") &&
                             api_.WlanQueryInterface(handle_, adapter, &connection) == 0) {
    surroundings.connection = std::move(connection);
  }
  if (!Has(kGetAvailableNetworkList, "WlanGetAvailableNetworkList")) return surroundings;
  vector_t<AvailableNetwork> networks;
  if (const std::uint32_t error = api_.WlanGetAvailableNetworkList(handle_, adapter, &networks)) {
    Trace(tracer_, kTraceError) << "Unable to WlanGetAvailableNetworkList on interface: " << adapter
                                << ", error=" << SystemErrorText{error};
    return surroundings;
  }
  for (const AvailableNetwork& network : networks) {
    if (network.ssid.empty()) continue;
    surroundings.authentications.emplace(SsidOf(network.ssid),
                                         ToAuthentication(network.authentication));
  }
  return surroundings;
}

result_t WlanClient::Scan(const guid_t& adapter, AccessPointCache::Time now,
                          AccessPointCache& cache) const {
  if (!Has(kGetNetworkBssList | kScan, "WlanGetNetworkBssList or m_wlanApi.WlanScan"))
    return sFalse;
  vector_t<BssEntry> entries;
  if (!GetBssList(adapter, nullptr, kAnyBss, true, &entries)) return eNotReady;
  for (const BssEntry& entry : entries) cache.Add(entry, now);
  if (const std::uint32_t error = api_.WlanScan(handle_, adapter)) {
    Trace(tracer_, kTraceError) << "Unable to start WlanScan on interface: " << adapter
                                << ", error=" << SystemErrorText{error};
    return eNotReady;
  }
  return sOk;
}

}  // namespace network_services
