#include "network_services/dns_resolver/caching_resolver_factory.h"

#include <oxu/services/registries.h>

#include "network_services/dns_resolver/system_resolver.h"
#include "oxu/runtime/object/factory.h"

namespace network_services::dns_resolver {

using namespace oxu;

namespace {

// By the factory that the host has registered for the class, else by the module's.
template <class Kind>
ObjectPtr<typename Kind::Resolver> MakeResolver(IServiceLocator* locator, clsid_t id) {
  ObjectPtr<IFactoryRegistry> registry;
  ObjectPtr<IObjectFactory> factory;
  if (Failed(GetInterface(locator, registry)) || Failed(registry->GetFactory(id, factory.Ref()))) {
    ThrowIfFailed(kComponentFactory<SystemResolver<Kind>>(locator, id, factory.Ref()));
  }
  ObjectPtr<typename Kind::Resolver> resolver;
  ThrowIfFailed(factory->CreateInstance(locator, Kind::Resolver::Id, resolver.RefVoid()));
  return resolver;
}

class CachingResolverFactory final : public oxu::detail::FactoryBase {
 public:
  // Nobody counts the only one.
  std::uint32_t AddRef() override { return 0; }
  std::uint32_t Release() override { return 0; }

  result_t CreateInstance(IServiceLocator* locator, iid_t id, void** out) override {
    if (id != IDnsForwardResolver::Id && id != IDnsReverseLookuper::Id) return eNoInterface;
    return Guarded(locator, kConstructionFailed, [&] {
      const auto cache = GetInterfaceOrThrow<IDnsCache>(locator);
      if (id == IDnsForwardResolver::Id) {
        return cache->CreateCachingForwardResolver(
            MakeResolver<Forward>(locator, CLSID_DnsForwardResolver).get(),
            reinterpret_cast<IDnsForwardResolver**>(out));
      }
      return cache->CreateCachingReverseLookuper(
          MakeResolver<Reverse>(locator, CLSID_DnsReverseLookuper).get(),
          reinterpret_cast<IDnsReverseLookuper**>(out));
    });
  }
};

}  // namespace

result_t GetCachingResolverFactory(IServiceLocator*, clsid_t, IObjectFactory** out) {
  static constinit CachingResolverFactory factory;
  *out = &factory;
  return sOk;
}

}  // namespace network_services::dns_resolver
