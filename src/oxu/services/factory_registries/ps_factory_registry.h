// The factories of proxies and stubs, by the id of the interface that these serve.
#pragma once

#include <oxu/remoting/proxy_stub.h>
#include <oxu/services/registries.h>

#include "oxu/services/factory_registries/provider_registry.h"

namespace oxu::services {

struct PSFactorySource {
  using Provider = IPSFactoryProvider;
  using Value = ObjectPtr<IPSFactory>;

  static constexpr char kName[] = "oxu::services::PSFactoryRegistryImpl";
  static constexpr char kEntry[] = "Factory id";
  static constexpr bool kKeepsAnswers = false;  // providers make a new factory each time

  static Value Ask(Provider& provider, iid_t id);
  static result_t GetIds(Provider& provider, vector_t<iid_t>* out) { return provider.GetIds(out); }
};

class PSFactoryRegistryImpl : public ProviderRegistry<PSFactorySource>,
                              public Implements<IPSFactoryRegistry, IPSFactoryProviderRegistry> {
 public:
  explicit PSFactoryRegistryImpl(IServiceLocator* locator) : ProviderRegistry(locator) {}

  result_t RegisterFactory(iid_t id, IPSFactory* factory) override;
  result_t UnregisterFactory(iid_t id) override;
  result_t GetFactory(iid_t id, IPSFactory** out) override;
  result_t GetIds(vector_t<iid_t>* out) override;

  result_t Register(IPSFactoryProvider* provider) override;
  result_t Unregister(IPSFactoryProvider* provider) override;
};

}  // namespace oxu::services
