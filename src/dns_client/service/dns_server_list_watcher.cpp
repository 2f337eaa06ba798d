#include "dns_client/service/dns_server_list_watcher.h"

#include "dns_client/service/dns_server_list.h"
#include "oxu/runtime/object/object.h"

namespace dns_client {

using namespace oxu;

namespace {

ObjectPtr<IDnsServerList> FindOrMakeList(IServiceLocator* locator, ITracer* tracer) {
  ObjectPtr<IDnsServerList> hosts;
  GetInterface(locator, hosts);
  if (hosts) return hosts;
  return Object<DnsServerList>::New(tracer);
}

}  // namespace

DnsServerListWatcher::DnsServerListWatcher(IServiceLocator* locator, ITracer* tracer,
                                           std::shared_ptr<AsyncDnsClientImpl> client)
    : list_(FindOrMakeList(locator, tracer)), client_(std::move(client)), moves_(locator, tracer) {}

DnsServers DnsServerListWatcher::GetDnsServers() {
  const bool moved = moves_.Take();
  if (moved) Refresh();
  vector_t<DnsServerAddress> servers;
  bool changed = false;
  ThrowIfFailed(list_->GetDnsServers(&servers, &changed));
  if (moved || changed) client_->ForgetAnswers();
  return ToDnsServerEndpoints(servers);
}

}  // namespace dns_client
