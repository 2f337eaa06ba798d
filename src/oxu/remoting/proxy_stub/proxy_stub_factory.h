// The factories that are made of a table of proxies and stubs: for one entry, and for a whole table
// by position.
#pragma once

#include <oxu/remoting/proxy_stub.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

// Null when the table has no entry for the interface.
const ProxyStubEntry* FindEntry(ProxyStubTable table, iid_t id);

// In memory of the context's allocator.
result_t MakeProxy(const ProxyStubEntry& entry, const MarshallingContext& context,
                   std::uint64_t handle, void** out);
result_t MakeStub(const ProxyStubEntry& entry, const MarshallingContext& context, IObject* object,
                  void** out);

// One item for each entry of the table; they share a factory.
result_t ListFactories(IServiceLocator* locator, ProxyStubTable table,
                       vector_t<ProxyStubFactoryItem>* out);

class ProxyStubFactory
    : public ObjectBase,
      public ImplementsNulling<IProxyStubCreator, IProxyStubFactoryList, IPSFactory> {
 public:
  result_t CreateProxy(std::uint32_t key, ContextRef context, std::uint64_t handle,
                       void** out) override;
  result_t CreateStub(std::uint32_t key, ContextRef context, IObject* object, void** out) override;

  result_t GetFactories(vector_t<ProxyStubFactoryItem>* out) override;

  result_t CreateProxy(iid_t id, IObject* channel, std::uint64_t handle, void** out) override;
  result_t CreateStub(iid_t id, IObject* object, void** out) override;

 protected:
  // `unknown` is the answer for a key or an interface that the factory has no entry for.
  ProxyStubFactory(IServiceLocator* locator, ProxyStubTable table, result_t unknown)
      : ObjectBase(locator), table_(table), unknown_(unknown) {}
  ~ProxyStubFactory() = default;

  virtual const ProxyStubEntry* FindByKey(std::uint32_t key) const = 0;

  const ProxyStubTable table_;

 private:
  const result_t unknown_;
};

class ProxyStubEntryFactory : public ProxyStubFactory {
 public:
  ProxyStubEntryFactory(IServiceLocator* locator, const ProxyStubEntry& entry)
      : ProxyStubFactory(locator, {&entry, 1}, eNoInterface) {}

 protected:
  const ProxyStubEntry* FindByKey(iid_t id) const override { return FindEntry(table_, id); }
};

class ProxyStubIndexedFactory : public ProxyStubFactory {
 public:
  ProxyStubIndexedFactory(IServiceLocator* locator, ProxyStubTable table)
      : ProxyStubFactory(locator, table, eNotFound) {}

 protected:
  const ProxyStubEntry* FindByKey(std::uint32_t index) const override {
    return index < table_.size() ? &table_[index] : nullptr;
  }
};

}  // namespace oxu
