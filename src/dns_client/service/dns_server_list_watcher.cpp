#include "dns_client/service/dns_server_list_watcher.h"

#include "dns_client/service/dns_server_list.h"
#include "oxu/runtime/object/object.h"

namespace dns_client {

using namespace oxu;

namespace {

// Knows the list and not the watcher, so an event that comes late finds nothing gone.
class NetworkConnectionEventsSink : public Implements<network_services::INetworkStatusEvents> {
 public:
  NetworkConnectionEventsSink(ITracer* tracer, ObjectPtr<IDnsServerList> list)
      : tracer_(tracer), list_(std::move(list)) {}

  result_t OnNetworkStatusChanged(const network_services::NetworkStatus& status) override {
    Trace(tracer_, kTraceInfo) << "-> ConnectionChanged " << status.status;
    return Guarded(tracer_, nullptr, [&] { list_->ClearCachedSystemDnsServers(); });
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<IDnsServerList> list_;
};

ObjectPtr<IDnsServerList> FindOrMakeList(IServiceLocator* locator, ITracer* tracer) {
  ObjectPtr<IDnsServerList> hosts;
  GetInterface(locator, hosts);
  if (hosts) return hosts;
  return Object<DnsServerList>::New(tracer);
}

}  // namespace

DnsServerListWatcher::DnsServerListWatcher(IServiceLocator* locator, ITracer* tracer,
                                           ObjectPtr<IAsyncDnsClientCache> cache)
    : list_(FindOrMakeList(locator, tracer)),
      cache_(std::move(cache)),
      sink_(Object<NetworkConnectionEventsSink>::New(tracer, list_)) {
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

DnsServers DnsServerListWatcher::GetDnsServers() const {
  vector_t<DnsServerAddress> servers;
  bool changed = false;
  ThrowIfFailed(list_->GetDnsServers(&servers, &changed));
  if (changed) cache_->ClearCache();
  return ToDnsServerEndpoints(servers);
}

}  // namespace dns_client
