// Building the proxies and stubs through which objects of different processes call each other.
//
// The remoting layer makes a pair of creators for each interface and lists them in a static table.
// What is declared here turns such a table into objects that a registry and a connection can use.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>
#include <oxu/runtime/value/metainfo.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

inline constexpr DirectClass CLSID_EmptyInterfaceFactory{0xE8A2813D};

struct IBinarySerializer;
struct IObjectMarshaller;
struct ITypeProgramSerializer;

// What proxies and stubs work with. It lives for the call that makes one: the creator takes its own
// references to what it keeps.
struct MarshallingContext {
  IServiceLocator* locator = nullptr;
  IAllocator* allocator = nullptr;
  ITracer* tracer = nullptr;
  IBinarySerializer* binary_serializer = nullptr;
  ITypeProgramSerializer* type_program_serializer = nullptr;
  IObject* channel = nullptr;               // null for a stub
  IObjectMarshaller* marshaller = nullptr;  // the channel's
  IMetaInfoProvider* metainfo = nullptr;
  std::uint32_t connection_flags = 0;
};

// A context as callers pass it; eInvalidVersion when it is of another make.
struct ContextRef {
  static constexpr std::uint32_t kTag = 0x719C7543;

  const MarshallingContext* context = nullptr;
  std::uint32_t tag = kTag;

  bool IsValid() const { return context && tag == kTag; }
};

// Both build their object in `memory`, which has the size that the entry states and which the last
// Release gives back to the context's allocator. After a failure the memory is the caller's again.
using ProxyCreator = result_t (*)(void* memory, const MarshallingContext* context,
                                  const std::uint64_t* handle, void** out);
using StubCreator = result_t (*)(void* memory, const MarshallingContext* context, IObject* object,
                                 void** out);

struct ProxyStubEntry {
  ProxyCreator create_proxy;
  StubCreator create_stub;
  std::uint16_t proxy_size;
  std::uint16_t stub_size;
  iid_t id;
};

// The first entry of an interface is the one that counts.
using ProxyStubTable = std::span<const ProxyStubEntry>;

// `key` is an interface id, or for the factories that IProxyStubFactoryList hands out, the index of
// an entry. A handle names the remote object on its connection.
struct IProxyStubCreator : Interface<0x0CB0DB9C> {
  virtual result_t CreateProxy(std::uint32_t key, ContextRef context, std::uint64_t handle,
                               void** out) = 0;
  virtual result_t CreateStub(std::uint32_t key, ContextRef context, IObject* object,
                              void** out) = 0;
};

struct ProxyStubFactoryItem {
  ObjectPtr<IProxyStubCreator> factory;
  std::uint32_t index = 0;
  iid_t id = 0;
};

struct IProxyStubFactoryList : Interface<0x1058C6CD> {
  virtual result_t GetFactories(vector_t<ProxyStubFactoryItem>* out) = 0;
};

// Builds proxies and stubs with the services of its own locator. eNoInterface for an interface that
// it does not serve, and when a service or the channel's marshaller is missing.
struct IPSFactory : Interface<0x9C6D308A> {
  virtual result_t CreateProxy(iid_t id, IObject* channel, std::uint64_t handle, void** out) = 0;
  virtual result_t CreateStub(iid_t id, IObject* object, void** out) = 0;
};

}  // namespace oxu
