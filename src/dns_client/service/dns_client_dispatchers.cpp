#include "dns_client/service/dns_client_dispatchers.h"

#include "dns_client/service/host_resolver.h"
#include "oxu/runtime/object/factory.h"

namespace dns_client {

using namespace oxu;

namespace {

class PplxDnsClientConstruct : public ObjectBase, public Implements<IDnsClientConstruct> {
 public:
  explicit PplxDnsClientConstruct(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t CreateHostResolver(IDnsSocketCallback* callback, IHostResolver2** resolver) override {
    if (!resolver) return eInvalidArgument;
    ObjectPtr<PplxDnsClient> client;
    const result_t result =
        Object<PplxDnsClient>::CreateInstance(GetServiceLocator(), client, callback);
    *resolver = client.relinquish();
    return result;
  }
};

}  // namespace

result_t DnsClientResolverDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  static constexpr ClassEntry kClasses[] = {
      {CLSID_HostResolver, kComponentFactory<HostResolver>},
      {CLSID_HostResolver2, kComponentFactory<HostResolver>},
  };
  return DispatchClass(kClasses, locator, id, out);
}

result_t DnsClientFactoriesDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  static constexpr ClassEntry kClasses[] = {
      {CLSID_PplxDnsClient, kComponentFactory<PplxDnsClient>},
      {CLSID_PplxDnsClientConstruct, kComponentFactory<PplxDnsClientConstruct>},
  };
  return DispatchClass(kClasses, locator, id, out);
}

}  // namespace dns_client
