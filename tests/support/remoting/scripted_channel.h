// A connection without a peer, for proxies and stubs of all of the module's tables. It keeps what
// proxies send and answers them with what it was given.
#pragma once

#include <cstdint>
#include <vector>

#include <oxu/remoting/by_value.h>
#include <oxu/runtime/get_interface.h>
#include <oxu/serialization/serialization.h>
#include <oxu/services/registries.h>

#include "support/test_services.h"

namespace oxu::remoting {

using Message = vector_t<std::uint8_t>;

class ScriptedChannel : public Implements<IChannel, IFileChannel, IObjectMarshaller, ICallContext> {
 public:
  // All objects of an interface have this handle, and no other is taken for it.
  static constexpr std::uint64_t HandleFor(iid_t id) { return 1ull << 32 | id; }

  explicit ScriptedChannel(std::uint32_t flags = 0);

  // Of the three tables, one after the other.
  std::vector<iid_t> Interfaces() const;
  ObjectPtr<IObject> MakeProxy(iid_t id);
  ObjectPtr<IStub> MakeStub(iid_t id, IObject* target);
  template <class I>
  ObjectPtr<I> MakeProxy() {
    return ObjectPtr(static_cast<I*>(MakeProxy(I::Id).get()));
  }
  result_t Invoke(IStub& stub, std::uint32_t method, byte_range_t request, Message* answer);

  result_t SendReceive(std::uint64_t handle, std::uint32_t method, std::uint32_t size,
                       const void* request, Message* answer) override;
  result_t SendReceiveWithFiles(std::uint64_t handle, std::uint32_t method, std::uint32_t size,
                                const void* request, const FileList*, Message* answer,
                                FileList*) override {
    return SendReceive(handle, method, size, request, answer);
  }
  result_t ReleaseHandle(std::uint64_t handle, std::uint32_t) override {
    released.push_back(handle);
    return sOk;
  }
  result_t MarshalObject(iid_t id, IObject*, std::uint64_t* handle) override;
  result_t CreateProxy(std::uint64_t handle, iid_t id, void** out) override;
  int OnProxyReleased(std::uint64_t) override { return 0; }

  struct Request {
    std::uint32_t method;
    Message bytes;
  };

  TestServices services;
  ObjectPtr<IMetaInfoProvider> metainfo;  // the module's, the schedules and the addresses
  ObjectPtr<IBinarySerializer> serializer;
  MarshallingContext context;

  result_t result = sOk;
  Message reply;
  std::vector<Request> requests;
  std::vector<std::uint64_t> released;

 private:
  std::vector<ObjectPtr<IProxyStubCreator>> factories_;
};

}  // namespace oxu::remoting
