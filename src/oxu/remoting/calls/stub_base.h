// What every stub is made of: the serving side of a connection, for one object.
#pragma once

#include <atomic>
#include <cstdint>

#include <oxu/runtime/implements.h>

#include "oxu/remoting/calls/method_arguments.h"

namespace oxu::remoting {

struct IncomingCall {
  MethodInfo method;
  const Rope& request;
  Packet& reply;
  IObject* connection;
  IObject* target;
};

// Calls the method of the target with the arguments of a frame.
class Invocation {
 public:
  template <class Function>
  explicit Invocation(Function& function)
      : function_(&function),
        call_([](void* self, IObject* target) { return (*static_cast<Function*>(self))(target); }) {
  }

  result_t operator()(IObject* target) const { return call_(function_, target); }

 private:
  void* const function_;
  result_t (*const call_)(void* function, IObject* target);
};

class StubBase : public Implements<IStub, IRopeStub> {
 public:
  std::uint32_t AddRef() override { return references_.fetch_add(1) + 1; }
  std::uint32_t Release() override;

  using IRopeStub::Invoke;
  result_t Invoke(std::uint32_t method, const void* request, std::uint32_t size,
                  vector_t<std::uint8_t>* reply, IObject* connection) override;
  result_t Disconnect() override { return sOk; }

  // Both answer whether the call could be carried. `invoke` fills the frame's first position.
  result_t InvokeAbstractedMethod6(const IncomingCall& call, const MethodArguments& arguments,
                                   Invocation invoke) const;
  // A peer's QueryInterface.
  result_t InvokeSpecialMethod4(const IncomingCall& call) const;

  const CallServices& services() const { return services_; }
  ITracer* tracer() const { return services_.tracer.get(); }

 protected:
  // The object lies in a block of the context's allocator.
  explicit StubBase(const MarshallingContext& context);
  virtual ~StubBase() = default;

 private:
  class Call;

  CallServices services_;
  const ObjectPtr<IServiceLocator> locator_;
  std::atomic<std::uint32_t> references_{1};
};

// The StubCreator of a class that is constructed from the context, the target and `kMore`.
template <class Stub, auto&... kMore>
result_t CreateStub(void* memory, const MarshallingContext* context, IObject* target, void** out) {
  if (!target) return eInvalidArgument;
  *out = static_cast<IStub*>(new (memory) Stub(*context, target, kMore...));
  return sOk;
}

}  // namespace oxu::remoting
