// The proxy and the stub of an object that travels as a copy.
#pragma once

#include <mutex>

#include <oxu/remoting/by_value.h>

#include "oxu/remoting/calls/proxy_base.h"
#include "oxu/remoting/calls/stub_base.h"

namespace oxu::remoting {

class ByValueProxy : public ProxyOf<IMarshalByValue> {
 public:
  void Attach(const MarshallingContext& context, std::uint64_t handle) {
    ProxyOf::Attach(context, handle);
    locator_ = ObjectPtr(context.locator);
  }

  // Each call fetches the state and answers from a new copy.
  result_t QueryInterface(iid_t id, void** out) override;
  result_t Marshal(MarshalDestination, IMarshalledState** out) override;

 private:
  result_t SendReceiveWithFiles(IFileChannel& channel, MarshalledState& state) const;
  result_t Rebuild(MarshalledState& state, ObjectPtr<IMarshalByValue>& copy) const;
  result_t Fail(result_t result, const char* before, const char* after) const;

  std::recursive_mutex mutex_;
  ObjectPtr<IServiceLocator> locator_;
};

class ByValueStub : public StubBase, public IStateStub {
 public:
  ByValueStub(const MarshallingContext& context, IObject* target)
      : StubBase(context), object_(static_cast<IMarshalByValue*>(target)) {}

  std::uint32_t AddRef() override { return StubBase::AddRef(); }
  std::uint32_t Release() override { return StubBase::Release(); }
  result_t QueryInterface(iid_t id, void** out) override;

  result_t GetState(MarshalDestination destination, MarshalledState* state) override;
  // Only lets go of the object. Its state, if that was asked for, stays.
  result_t Invoke(std::uint32_t method, const Rope& request, Packet* reply,
                  IObject* connection) override;

 private:
  result_t FindState(MarshalDestination destination, ObjectPtr<IMarshalledState>& state);

  std::recursive_mutex mutex_;
  ObjectPtr<IMarshalByValue> object_;
  ObjectPtr<IMarshalledState> state_;
};

}  // namespace oxu::remoting
