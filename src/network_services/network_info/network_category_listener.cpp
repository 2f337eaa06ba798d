#include "network_services/network_info/network_category_listener.h"

#include "network_services/network_info/category_rule.h"

namespace network_services {

using namespace oxu;
using namespace oxu::platform;

namespace {

const Network* Find(const std::vector<Network>& networks, const guid_t& id) {
  const auto found = std::ranges::find(networks, id, &Network::id);
  return found == networks.end() ? nullptr : &*found;
}

}  // namespace

NetworkCategoryListener::NetworkCategoryListener(TracerRef tracer, INetworkCategoryEvents& sink,
                                                 std::vector<Network> networks)
    : tracer_(tracer), sink_(sink), networks_(std::move(networks)) {
  Trace(tracer_, kTraceDebug) << "NetworkCategoryListener::Initialize: init competed";
}

NetworkCategoryListener::~NetworkCategoryListener() {
  Trace(tracer_, kTraceDebug) << "NetworkCategoryListener::Deinitialize";
}

void NetworkCategoryListener::Update(std::vector<Network> networks) {
  const std::vector<Network> former = std::exchange(networks_, std::move(networks));
  for (const Network& network : former) {
    if (Find(networks_, network.id)) continue;
    Trace(tracer_, kTraceDebug) << "NetworkCategoryListener::NetworkDeleted: "
                                << SwapIdLayout(network.id);
  }
  for (const Network& network : networks_) {
    const Network* const before = Find(former, network.id);
    if (!before) {
      Trace(tracer_, kTraceDebug) << "NetworkCategoryListener::NetworkAdded: "
                                  << SwapIdLayout(network.id);
    }
    bool tell = before && NetworkPropertyChanged(*before, network);
    if (!before || before->connectivity != network.connectivity) {
      tell |= NetworkConnectivityChanged(network);
    }
    if (!tell) continue;
    for (const guid_t& adapter : network.adapters) CategoryChangedNotification(network, adapter);
  }
}

bool NetworkCategoryListener::NetworkConnectivityChanged(const Network& network) const {
  Trace(tracer_, kTraceInfo) << "NetworkCategoryListener::NetworkConnectivityChanged: "
                             << SwapIdLayout(network.id)
                             << ", newConnectivity = " << network.connectivity;
  return network.connectivity &
         (kIpv4LocalNetwork | kIpv4Internet | kIpv6LocalNetwork | kIpv6Internet);
}

bool NetworkCategoryListener::NetworkPropertyChanged(const Network& before,
                                                     const Network& network) const {
  constexpr std::uint32_t kConnectionChanged = 0x1;
  constexpr std::uint32_t kCategoryChanged = 0x10;
  const std::uint32_t flags = (before.adapters != network.adapters ? kConnectionChanged : 0) |
                              (before.category != network.category ? kCategoryChanged : 0);
  if (flags == 0) return false;
  Trace(tracer_, kTraceInfo) << "NetworkCategoryListener::NetworkPropertyChanged: "
                             << SwapIdLayout(network.id) << ", flags = " << flags;
  return true;
}

void NetworkCategoryListener::CategoryChangedNotification(const Network& network,
                                                          const guid_t& adapter) const {
  NetworkCategoryChange change{SwapIdLayout(adapter), SwapIdLayout(network.id)};
  if (Failed(GetCategory(tracer_, network, &change.category))) return;
  Trace(tracer_, kTraceDebug) << "NetworkCategoryListener::CategoryChangedNotification:"
                              << " networkId = " << change.networkId
                              << " adapterId = " << change.adapterId << " network category = "
                              << static_cast<std::uint32_t>(change.category);
  sink_.OnNetworkCategoryChanged(change);
}

}  // namespace network_services
