#include "oxu/remoting/proxy_stub/proxy_stub_table_provider.h"

#include <algorithm>

namespace oxu {

result_t ProxyStubTableProvider::CreateProxy(iid_t id, ContextRef context, std::uint64_t handle,
                                             void** out) {
  if (!context.IsValid()) return eInvalidVersion;
  const ProxyStubEntry* const entry = FindEntry(table_, id);
  return entry ? MakeProxy(*entry, *context.context, handle, out) : eNotFound;
}

result_t ProxyStubTableProvider::CreateStub(iid_t id, ContextRef context, IObject* object,
                                            void** out) {
  if (!context.IsValid()) return eInvalidVersion;
  const ProxyStubEntry* const entry = FindEntry(table_, id);
  return entry ? MakeStub(*entry, *context.context, object, out) : eNotFound;
}

result_t ProxyStubTableProvider::GetFactories(vector_t<ProxyStubFactoryItem>* out) {
  return ListFactories(GetServiceLocator(), table_, out);
}

result_t ProxyStubTableProvider::GetFactory(iid_t id, IPSFactory** out) {
  const ProxyStubEntry* const entry = FindEntry(table_, id);
  if (!entry) return eNotFound;
  ObjectPtr<ProxyStubEntryFactory> factory;
  const result_t result =
      Object<ProxyStubEntryFactory>::CreateInstance(GetServiceLocator(), factory, *entry);
  if (Failed(result)) return result;
  *out = factory.relinquish();
  return sOk;
}

result_t ProxyStubTableProvider::GetIds(vector_t<iid_t>* out) {
  return Guarded([&] {
    out->resize(table_.size());
    std::ranges::transform(table_, out->begin(), &ProxyStubEntry::id);
  });
}

IObject* CreateEmptyInterfaceFactory(const ConstructionContext& context) {
  try {
    return static_cast<IProxyStubCreator*>(
        Object<EmptyInterfaceFactory>::New(context.locator).relinquish());
  } catch (...) {
    throw CreateInstanceException(TraceCurrentExceptionFor(context.locator, kConstructionFailed));
  }
}

}  // namespace oxu
