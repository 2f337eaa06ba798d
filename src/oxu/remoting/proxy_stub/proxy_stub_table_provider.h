// Offers the proxies and stubs of a static table.
#pragma once

#include <oxu/remoting/proxy_stub.h>
#include <oxu/services/registries.h>

#include "oxu/remoting/proxy_stub/proxy_stub_factory.h"

namespace oxu {

// A proxy/stub registry takes it as a provider.
class ProxyStubTableProvider
    : public ObjectBase,
      public ImplementsNulling<IProxyStubCreator, IProxyStubFactoryList, IPSFactoryRegistry> {
 public:
  ProxyStubTableProvider(IServiceLocator* locator, ProxyStubTable table)
      : ObjectBase(locator), table_(table) {}

  result_t CreateProxy(iid_t id, ContextRef context, std::uint64_t handle, void** out) override;
  result_t CreateStub(iid_t id, ContextRef context, IObject* object, void** out) override;

  result_t GetFactories(vector_t<ProxyStubFactoryItem>* out) override;

  result_t RegisterFactory(iid_t, IPSFactory*) override { return eNotSupported; }
  result_t UnregisterFactory(iid_t) override { return eNotSupported; }
  result_t GetFactory(iid_t id, IPSFactory** out) override;
  result_t GetIds(vector_t<iid_t>* out) override;

 private:
  const ProxyStubTable table_;
};

class EmptyInterfaceFactory : public ProxyStubTableProvider {
 public:
  explicit EmptyInterfaceFactory(IServiceLocator* locator) : ProxyStubTableProvider(locator, {}) {}
};

IObject* CreateEmptyInterfaceFactory(const ConstructionContext& context);

}  // namespace oxu
