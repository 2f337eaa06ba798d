#include "network_services/network_info/network_moves.h"

#include <atomic>

#include "oxu/runtime/object/object.h"

namespace network_services {

using namespace oxu;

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
  if (const std::uint32_t error = changes_.Open(platform::NetworkChanges::kMoves)) {
    Trace(tracer, kTraceWarning) << "Cant hear of networks from the kernel " << error;
  }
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
  if (changes_.signal() && changes_.signal()->Wait(0)) {
    changes_.Reset();
    moved = true;
  }
  return moved;
}

}  // namespace network_services
