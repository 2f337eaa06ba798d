#include "network_services/network_info/network_moves.h"

#include <algorithm>
#include <atomic>

#include "oxu/runtime/object/object.h"

namespace network_services {

using namespace oxu;

namespace {

// What leads to other machines, with all that comes anew with another network. Bridges to the
// machine's own containers don't, unless nothing else leads anywhere.
std::vector<platform::Adapter> ReadWaysOut() {
  std::vector<platform::Adapter> adapters;
  if (platform::ReadAdapters(&adapters)) return {};
  const auto has_default_route = [](const platform::Adapter& adapter) {
    return adapter.ipv4.has_default_route || adapter.ipv6.has_default_route;
  };
  if (std::ranges::any_of(adapters, has_default_route)) {
    std::erase_if(adapters, [&](const platform::Adapter& adapter) {
      const bool stays_inside = adapter.type == platform::kInterfaceEthernet ||
                                adapter.type == platform::kInterfaceLoopback ||
                                (adapter.ipv4.networks.empty() && adapter.ipv6.networks.empty());
      return stays_inside && !has_default_route(adapter);
    });
  }
  for (platform::Adapter& adapter : adapters) adapter.ipv6.networks.clear();  // new ones every day
  return adapters;
}

}  // namespace

class NetworkMoves::Sink : public Implements<INetworkStatusEvents> {
 public:
  explicit Sink(TracerRef tracer) : tracer_(tracer.get()) {}

  result_t OnNetworkStatusChanged(const NetworkStatus& status) override {
    Trace(tracer_, kTraceInfo) << "-> ConnectionChanged " << status.status;
    changed = true;
    return sOk;
  }

  std::atomic<bool> changed = false;

 private:
  const ObjectPtr<ITracer> tracer_;
};

NetworkMoves::NetworkMoves(IServiceLocator* locator, TracerRef tracer)
    : sink_(Object<Sink>::New(tracer)) {
  if (const std::uint32_t error = changes_.Open(platform::NetworkChanges::kAll)) {
    Trace(tracer, kTraceWarning) << "Cant hear of networks from the kernel " << error;
  }
  ways_out_ = ReadWaysOut();
  result_t result = GetInterface(locator, subscription_);
  if (Succeeded(result)) {
    result = subscription_ ? subscription_->Subscribe(sink_.get()) : eNoInterface;
  }
  if (Succeeded(result)) {
    Trace(tracer, kTraceDebug) << "Subscribed to INetworkConnectionEventsSubscription";
  } else {
    subscription_.reset();
    Trace(tracer, kTraceError) << "Cant subscribe to INetworkConnectionEventsSubscription "
                               << ResultCodeWithText{result};
  }
}

NetworkMoves::~NetworkMoves() {
  if (subscription_) subscription_->Unsubscribe(sink_.get());
}

bool NetworkMoves::Take() {
  bool moved = sink_->changed.exchange(false);
  const std::lock_guard lock(mutex_);
  if (changes_.signal() && changes_.signal()->Wait(0)) {
    changes_.Reset();
    std::vector<platform::Adapter> now = ReadWaysOut();
    moved |= now != ways_out_;
    ways_out_ = std::move(now);
  }
  return moved;
}

}  // namespace network_services
