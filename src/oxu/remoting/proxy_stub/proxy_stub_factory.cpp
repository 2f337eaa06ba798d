#include "oxu/remoting/proxy_stub/proxy_stub_factory.h"

#include <algorithm>

namespace oxu {
namespace {

// These interfaces are declared above this layer, which only hands them on.
constexpr iid_t kBinarySerializerId = 0x239FC1DB;
constexpr iid_t kTypeProgramSerializerId = 0x7FC56A0A;
constexpr iid_t kObjectMarshallerId = 0xE361F249;

ObjectPtr<IObject> FindService(IServiceLocator* locator, iid_t id) {
  ObjectPtr<IObject> service;
  locator->GetInterface(id, 0, service.RefVoid());
  return service;
}

// A context made of a factory's own services, which it holds.
class OwnContext {
 public:
  // The channel is null for a stub.
  OwnContext(IServiceLocator* locator, IAllocator* allocator, ITracer* tracer, IObject* channel)
      : binary_(FindService(locator, kBinarySerializerId)),
        type_program_(FindService(locator, kTypeProgramSerializerId)) {
    GetInterface(locator, metainfo_);
    if (channel) channel->QueryInterface(kObjectMarshallerId, marshaller_.RefVoid());
    complete_ = binary_ && type_program_ && metainfo_ && (!channel || marshaller_);

    context_.locator = locator;
    context_.allocator = allocator;
    context_.tracer = tracer;
    context_.binary_serializer = reinterpret_cast<IBinarySerializer*>(binary_.get());
    context_.type_program_serializer =
        reinterpret_cast<ITypeProgramSerializer*>(type_program_.get());
    context_.channel = channel;
    context_.marshaller = reinterpret_cast<IObjectMarshaller*>(marshaller_.get());
    context_.metainfo = metainfo_.get();
  }

  bool IsComplete() const { return complete_; }
  const MarshallingContext& operator*() const { return context_; }

 private:
  ObjectPtr<IObject> binary_;
  ObjectPtr<IObject> type_program_;
  ObjectPtr<IObject> marshaller_;
  ObjectPtr<IMetaInfoProvider> metainfo_;
  MarshallingContext context_;
  bool complete_;
};

// Calls `create` with memory from the context, which takes it back when that fails.
template <class Create>
result_t CreateInPlace(const MarshallingContext& context, std::size_t size, Create create) {
  void* const memory = context.allocator->Alloc(size);
  if (!memory) return eOutOfMemory;
  const result_t result = create(memory);
  if (Failed(result)) context.allocator->Free(memory);
  return result;
}

}  // namespace

const ProxyStubEntry* FindEntry(ProxyStubTable table, iid_t id) {
  const auto entry = std::ranges::find(table, id, &ProxyStubEntry::id);
  return entry == table.end() ? nullptr : &*entry;
}

result_t MakeProxy(const ProxyStubEntry& entry, const MarshallingContext& context,
                   std::uint64_t handle, void** out) {
  return CreateInPlace(context, entry.proxy_size, [&](void* memory) {
    return entry.create_proxy(memory, &context, &handle, out);
  });
}

result_t MakeStub(const ProxyStubEntry& entry, const MarshallingContext& context, IObject* object,
                  void** out) {
  return CreateInPlace(context, entry.stub_size, [&](void* memory) {
    return entry.create_stub(memory, &context, object, out);
  });
}

result_t ListFactories(IServiceLocator* locator, ProxyStubTable table,
                       vector_t<ProxyStubFactoryItem>* out) {
  ObjectPtr<ProxyStubIndexedFactory> factory;
  const result_t result = Object<ProxyStubIndexedFactory>::CreateInstance(locator, factory, table);
  if (Failed(result)) return result;
  return Guarded([&] {
    out->resize(table.size());
    for (std::uint32_t index = 0; index < table.size(); ++index) {
      (*out)[index] = {factory, index, table[index].id};
    }
  });
}

result_t ProxyStubFactory::CreateProxy(std::uint32_t key, ContextRef context, std::uint64_t handle,
                                       void** out) {
  if (!out) return eInvalidArgument;
  const ProxyStubEntry* const entry = FindByKey(key);
  if (!entry) return unknown_;
  return context.IsValid() ? MakeProxy(*entry, *context.context, handle, out) : eInvalidVersion;
}

result_t ProxyStubFactory::CreateStub(std::uint32_t key, ContextRef context, IObject* object,
                                      void** out) {
  if (!object || !out) return eInvalidArgument;
  const ProxyStubEntry* const entry = FindByKey(key);
  if (!entry) return unknown_;
  return context.IsValid() ? MakeStub(*entry, *context.context, object, out) : eInvalidVersion;
}

result_t ProxyStubFactory::GetFactories(vector_t<ProxyStubFactoryItem>* out) {
  return ListFactories(GetServiceLocator(), table_, out);
}

result_t ProxyStubFactory::CreateProxy(iid_t id, IObject* channel, std::uint64_t handle,
                                       void** out) {
  if (!channel || !out) return eInvalidArgument;
  const ProxyStubEntry* const entry = FindEntry(table_, id);
  if (!entry) return unknown_;
  const OwnContext context(GetServiceLocator(), allocator().get(), tracer(), channel);
  return context.IsComplete() ? MakeProxy(*entry, *context, handle, out) : eNoInterface;
}

result_t ProxyStubFactory::CreateStub(iid_t id, IObject* object, void** out) {
  if (!object || !out) return eInvalidArgument;
  const ProxyStubEntry* const entry = FindEntry(table_, id);
  if (!entry) return unknown_;
  const OwnContext context(GetServiceLocator(), allocator().get(), tracer(), nullptr);
  return context.IsComplete() ? MakeStub(*entry, *context, object, out) : eNoInterface;
}

}  // namespace oxu
