#include "dns_client/service/dns_server_list_watcher.h"

#include "dns_client/service/dns_server_list.h"
#include "oxu/runtime/object/object.h"

namespace dns_client {

using namespace oxu;

namespace {

// Doesn't know the watcher, so an event that comes late finds nothing gone.
class NetworkConnectionEventsSink : public Implements<network_services::INetworkStatusEvents> {
 public:
  NetworkConnectionEventsSink(ITracer* tracer, ObjectPtr<IDnsServerList> list,
                              std::shared_ptr<AsyncDnsClientImpl> client)
      : tracer_(tracer), list_(std::move(list)), client_(std::move(client)) {}

  result_t OnNetworkStatusChanged(const network_services::NetworkStatus& status) override {
    Trace(tracer_, kTraceInfo) << "-> ConnectionChanged " << status.status;
    return Guarded(tracer_, nullptr, [&] {
      list_->ClearCachedSystemDnsServers();
      client_->ForgetAnswers();
    });
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<IDnsServerList> list_;
  const std::shared_ptr<AsyncDnsClientImpl> client_;
};

ObjectPtr<IDnsServerList> FindOrMakeList(IServiceLocator* locator, ITracer* tracer) {
  ObjectPtr<IDnsServerList> hosts;
  GetInterface(locator, hosts);
  if (hosts) return hosts;
  return Object<DnsServerList>::New(tracer);
}

}  // namespace

DnsServerListWatcher::DnsServerListWatcher(IServiceLocator* locator, ITracer* tracer,
                                           std::shared_ptr<AsyncDnsClientImpl> client)
    : list_(FindOrMakeList(locator, tracer)),
      client_(std::move(client)),
      sink_(Object<NetworkConnectionEventsSink>::New(tracer, list_, client_)) {
  if (const std::uint32_t error = moves_.Open(platform::NetworkChanges::kMoves)) {
    Trace(tracer, kTraceWarning) << "Cant watch the kernel's networks " << error;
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

DnsServerListWatcher::~DnsServerListWatcher() {
  if (subscription_) subscription_->Unsubscribe(sink_.get());
}

DnsServers DnsServerListWatcher::GetDnsServers() {
  // Looked at here, so that no name is resolved between the change and the news of it.
  const bool moved = moves_.signal() && moves_.signal()->Wait(0);
  if (moved) {
    moves_.Reset();
    Refresh();
  }
  vector_t<DnsServerAddress> servers;
  bool changed = false;
  ThrowIfFailed(list_->GetDnsServers(&servers, &changed));
  if (moved || changed) client_->ForgetAnswers();
  return ToDnsServerEndpoints(servers);
}

}  // namespace dns_client
