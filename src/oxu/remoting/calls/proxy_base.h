// What every proxy is made of: the calling side of a connection, for one handle.
#pragma once

#include <atomic>
#include <cstdint>

#include "oxu/remoting/calls/method_arguments.h"

namespace oxu::remoting {

class ProxyBase {
 public:
  void Attach(const MarshallingContext& context, std::uint64_t handle);

  std::uint32_t AddRef() { return references_.fetch_add(1) + 1; }
  // `proxy` is the block of the object that this is a part of. With the last reference it is
  // destroyed and freed, unless the connection has handed it out again.
  std::uint32_t Release(void* proxy, void (*destroy)(void* proxy));

  // Answers whether the call could be carried; the method's own result is then in the frame.
  result_t SyncMethodProxy5(const MethodInfo& method, const MethodArguments& arguments) const;
  result_t DoSendReceiveWithRopes(std::uint64_t handle, std::uint32_t method, const Rope& request,
                                  Packet& reply) const;
  // Asks the peer, also for the interface that the proxy has.
  result_t InternalQueryInterface(iid_t id, void** out) const;

  const CallServices& services() const { return services_; }
  ITracer* tracer() const { return services_.tracer.get(); }
  IChannel* channel() const { return channel_.get(); }
  std::uint64_t handle() const { return handle_; }

 private:
  class Call;

  CallServices services_;
  ObjectPtr<IChannel> channel_;
  ObjectPtr<IObjectMarshaller> marshaller_;
  std::uint64_t handle_ = 0;
  std::atomic<std::uint32_t> references_{1};
};

// A proxy of the interface I, as far as that does not depend on its methods.
template <class I>
class ProxyOf : public I {
 public:
  void Attach(const MarshallingContext& context, std::uint64_t handle) {
    base_.Attach(context, handle);
  }
  result_t QueryInterface(iid_t id, void** out) override {
    return base_.InternalQueryInterface(id, out);
  }

 protected:
  ProxyBase base_;
};

// Completes a class that derives from a ProxyOf.
template <class Proxy>
class CountedProxy final : public Proxy {
 public:
  // A ProxyCreator.
  static result_t Create(void* memory, const MarshallingContext* context,
                         const std::uint64_t* handle, void** out) {
    auto* const proxy = new (memory) CountedProxy;
    proxy->Attach(*context, *handle);
    *out = static_cast<IObject*>(proxy);
    return sOk;
  }

  std::uint32_t AddRef() override { return this->base_.AddRef(); }
  std::uint32_t Release() override {
    return this->base_.Release(
        this, [](void* self) { static_cast<CountedProxy*>(self)->~CountedProxy(); });
  }
};

}  // namespace oxu::remoting
