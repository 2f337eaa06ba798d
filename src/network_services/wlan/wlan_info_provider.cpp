#include "network_services/wlan/wlan_info_provider.h"

#include "network_services/wlan/wlan_records.h"
#include "network_services/wlan/wlan_text.h"

namespace network_services {

using namespace oxu;
using wlan_api::AvailableNetwork;
using wlan_api::Notification;

namespace {

// Calls `visit(adapter id, network)` for every network of every adapter, up to the first adapter
// that refuses its list.
template <class Visit>
result_t ForEachNetwork(const WlanClient& client, Visit visit) {
  for (const wlan_api::InterfaceInfo& adapter : client.GetAdapters()) {
    vector_t<AvailableNetwork> networks;
    if (const result_t result = client.GetNetworks(adapter, &networks); Failed(result)) {
      return result;
    }
    for (const AvailableNetwork& network : networks) visit(adapter.id, network);
  }
  return sOk;
}

// Of two records of one thing the first stays, unless only the second is connected.
void MergeDuplicate(TracerRef tracer, const char* what, WlanNetwork& first, WlanNetwork second) {
  const bool update =
      first.connectionStatus == kWlanDisconnected && second.connectionStatus == kWlanConnected;
  if (update) first = std::move(second);
  Trace(tracer, kTraceDebug) << "Found duplicated " << what << (update ? ", updated" : ", skipped");
}

// Octets count as signed.
bool HasLowerSsid(const WlanNetwork& a, const WlanNetwork& b) {
  return std::ranges::lexicographical_compare(SsidOf(a), SsidOf(b), std::less<signed char>());
}

}  // namespace

WlanInfoProvider::WlanInfoProvider(IServiceLocator* locator)
    : ObjectBase(locator), events_(GetInterfaceOrThrow<IWlanEvents>(locator)) {
  GetInterface(locator, api_);
  Trace(tracer(), kTraceDebug) << "WlanInfoProvider " << this;
  MakeReady();
}

WlanInfoProvider::~WlanInfoProvider() {
  if (listening_) listening_->Unregister();
  listening_.reset();
  Trace(tracer(), kTraceDebug) << "~WlanInfoProvider " << this;
}

bool WlanInfoProvider::MakeReady() {
  if (!api_ || !(api_->GetFunctions() & wlan_api::kOpenHandle)) {
    Trace(tracer(), kTraceError) << "WLAN API is not available";
    return false;
  }
  const std::lock_guard lock(open_mutex_);
  if (!listening_) {
    if (!listening_.emplace(tracer(), *api_).opened()) {
      listening_.reset();
      return false;
    }
    if (listening_->version() != WlanClient::kApiVersion) {
      Trace(tracer(), kTraceInfo) << "Supported WLAN API service version differs from requested: "
                                  << listening_->version();
    }
  }
  listening_->Register(&NotificationCallback, this);
  return true;
}

template <class Operation>
result_t WlanInfoProvider::WhenReady(Operation operation) {
  return Guarded(tracer(), nullptr,
                 [&] { return MakeReady() ? operation(WlanClient(tracer(), *api_)) : sOk; });
}

result_t WlanInfoProvider::GetAvailableNetworks(std::uint32_t status_mask,
                                                vector_t<WlanNetwork>* networks) {
  return WhenReady(
      [&](const WlanClient& client) { return ListNetworks(client, status_mask, networks); });
}

result_t WlanInfoProvider::ListNetworks(const WlanClient& client, std::uint32_t status_mask,
                                        vector_t<WlanNetwork>* networks) const {
  Trace(tracer(), kTraceDebug) << "-> GetAvailableNetworks " << WlanStatusText{status_mask};
  std::vector<WlanNetwork> sorted;
  const result_t result =
      ForEachNetwork(client, [&](const guid_t& adapter, const AvailableNetwork& available) {
        std::optional<WlanNetwork> network;
        if (available.flags & available.kConnected) {
          network = client.GetConnectedNetwork(adapter, available.ssid);
        }
        if (!network) network = MakeNetwork(adapter, available);
        const auto place = std::ranges::lower_bound(sorted, *network, HasLowerSsid);
        if (place != sorted.end() && SsidOf(*place) == SsidOf(*network)) {
          MergeDuplicate(tracer(), "SSID", *place, std::move(*network));
        } else {
          sorted.insert(place, std::move(*network));
        }
      });
  for (WlanNetwork& network : sorted) {
    if (network.connectionStatus & status_mask) networks->push_back(std::move(network));
  }
  Trace(tracer(), kTraceDebug) << "GetAvailableNetworks result: " << *networks;
  return result;
}

result_t WlanInfoProvider::GetAvailableAccessPoints(vector_t<WlanNetwork>* points) {
  const auto merge = [&](WlanNetwork point) {
    for (WlanNetwork& known : *points) {
      if (std::ranges::equal(known.bssid, point.bssid) && SsidOf(known) == SsidOf(point)) {
        return MergeDuplicate(tracer(), "access points", known, std::move(point));
      }
    }
    points->push_back(std::move(point));
  };
  return WhenReady([&](const WlanClient& client) {
    Trace(tracer(), kTraceDebug) << "-> GetAvailableAccessPoints";
    const result_t result =
        ForEachNetwork(client, [&](const guid_t& adapter, const AvailableNetwork& network) {
          for (const wlan_api::BssEntry& entry : client.GetAccessPoints(adapter, network)) {
            merge(MakeNetwork(adapter, network, entry));
          }
        });
    if (points->empty()) Trace(tracer(), kTraceInfo) << "No available access points were found";
    Trace(tracer(), kTraceDebug) << "GetAvailableAccessPoints result: " << *points;
    return result;
  });
}

result_t WlanInfoProvider::GetWlanAdapters(vector_t<WlanAdapter>* adapters) {
  return WhenReady([&](const WlanClient& client) {
    adapters->clear();
    for (const wlan_api::InterfaceInfo& adapter : client.GetAdapters()) {
      adapters->push_back({adapter.id, text::ToUtf8Lossy(adapter.description),
                           ToAdapterState(adapter.state), client.GetBands(adapter.id)});
    }
    return sOk;
  });
}

template <class Record>
result_t WlanInfoProvider::ListAccessPoints(const guid_t& adapter, vector_t<Record>* points) {
  return WhenReady([&](const WlanClient& client) {
    points->clear();
    const AdapterSurroundings surroundings = client.GetSurroundings(adapter);
    const std::lock_guard lock(cache_mutex_);
    const AccessPointCache::Time now = std::chrono::steady_clock::now();
    AccessPointCache& cache = caches_.try_emplace(adapter.bytes, tracer()).first->second;
    const result_t result = client.Scan(adapter, now, cache);
    if (result == sOk) cache.List(surroundings, now, points);
    return Failed(result) ? result : sOk;
  });
}

result_t WlanInfoProvider::GetAccessPointsAvailableForAdapter(const guid_t& adapter_id,
                                                              vector_t<WlanAccessPoint>* points) {
  return ListAccessPoints(adapter_id, points);
}

result_t WlanInfoProvider::GetAccessPointsAvailableForAdapterWithIes(
    const guid_t& adapter_id, vector_t<WlanAccessPointWithIes>* points) {
  return ListAccessPoints(adapter_id, points);
}

void WlanInfoProvider::NotificationCallback(const Notification& notification, void* context) {
  // A listener may release the provider, whose end waits for this very call.
  const ModuleThreadScope scope;
  const auto* const self = static_cast<const WlanInfoProvider*>(context);
  Guarded(self->tracer(), nullptr, [&] { self->OnWlanNotification(notification); });
}

void WlanInfoProvider::OnWlanNotification(const Notification& notification) const {
  Trace(tracer(), kTraceDebug) << notification;
  Trace(tracer(), kTraceInfo) << "OnWlanNotification NotificationSource " << notification.source
                              << " NotificationCode " << notification.code << " InterfaceGuid "
                              << notification.adapter;
  if (notification.source == Notification::kAutoConfiguration) {
    if (notification.code == Notification::kConnectionComplete) OnConnected(notification, false);
    if (notification.code == Notification::kDisconnected) OnDisconnected(notification);
  } else if (notification.source == Notification::kMediaSpecific) {
    if (notification.code == Notification::kRoamingEnd) OnConnected(notification, true);
  }
}

void WlanInfoProvider::OnConnected(const Notification& notification, bool roaming) const {
  std::optional<WlanNetwork> network;
  if (notification.reason == 0) {
    network = listening_->GetConnectedNetwork(notification.adapter, notification.ssid);
  }
  if (!network) {
    Trace(tracer(), kTraceDebug) << (roaming ? "WLAN roaming failed " : "WLAN connection failed ")
                                 << notification.reason;
    return;
  }
  if (roaming) network->connectionStatus |= kWlanRoamingFlag;
  Trace(tracer(), kTraceInfo) << "<- OnWlanNotification: WLAN "
                              << (roaming ? "roaming connected " : "connected ") << *network;
  events_->OnWlanEvent(*network);
}

void WlanInfoProvider::OnDisconnected(const Notification& notification) const {
  if (listening_->version() < WlanClient::kApiVersion) {
    vector_t<WlanNetwork> connected;
    ListNetworks(WlanClient(tracer(), *api_), kWlanConnected, &connected);
    Trace(tracer(), kTraceInfo) << "Connected networks count " << connected.size();
  }
  const WlanNetwork network = MakeNetwork(notification.adapter, notification.ssid);
  Trace(tracer(), kTraceInfo) << "<- OnWlanNotification: WLAN disconnected " << network;
  events_->OnWlanEvent(network);
}

}  // namespace network_services
