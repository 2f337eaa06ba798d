#include "oxu/services/factory_registries/ps_factory_registry.h"

namespace oxu::services {

PSFactorySource::Value PSFactorySource::Ask(Provider& provider, iid_t id) {
  Value factory;
  return Succeeded(provider.GetFactory(id, factory.Ref())) ? factory : nullptr;
}

result_t PSFactoryRegistryImpl::RegisterFactory(iid_t id, IPSFactory* factory) {
  return Guarded([&] {
    if (!factory) ThrowCheckFailed();
    return AddEntry(id, ObjectPtr<IPSFactory>(factory), "RegisterFactory") ? eFound : sOk;
  });
}

result_t PSFactoryRegistryImpl::UnregisterFactory(iid_t id) {
  return Guarded([&] { return RemoveEntry(id); });
}

result_t PSFactoryRegistryImpl::GetFactory(iid_t id, IPSFactory** out) {
  return Guarded([&] {
    if (!out) ThrowCheckFailed();
    *out = FindEntry(id).relinquish();
    return *out ? sOk : eNotFound;
  });
}

result_t PSFactoryRegistryImpl::GetIds(vector_t<iid_t>* out) {
  return Guarded([&] {
    if (!out) ThrowCheckFailed();
    ListIds(*out);
  });
}

result_t PSFactoryRegistryImpl::Register(IPSFactoryProvider* provider) {
  return Guarded([&] { return AddProvider(provider, "Register"); });
}

result_t PSFactoryRegistryImpl::Unregister(IPSFactoryProvider* provider) {
  return Guarded([&] { return RemoveProvider(provider); });
}

}  // namespace oxu::services
