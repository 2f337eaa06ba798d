// The stubs of all described interfaces: what differs between them is a table.
#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include "oxu/remoting/calls/stub_base.h"

namespace oxu::remoting {

using MethodHandler = result_t (*)(const StubBase& stub, const IncomingCall& call);

class InterfaceStub : public StubBase {
 public:
  struct Table {
    iid_t id;
    std::span<const MethodHandler> methods;
  };

  InterfaceStub(const MarshallingContext& context, IObject* target, const Table& table)
      : StubBase(context), target_(target), table_(table) {}

  result_t Invoke(std::uint32_t method, const Rope& request, Packet* reply,
                  IObject* connection) override;

 private:
  const ObjectPtr<IObject> target_;
  const Table& table_;
};

// For an interface whose first method registers a listener and whose others unregister it. It
// remembers the peer's listeners, to unregister them when the peer is gone.
class SubscriptionStub : public StubBase {
 public:
  using Method = result_t (*)(IObject* target, IObject* listener);
  struct Table {
    iid_t id;
    iid_t listener_id;
    std::span<const Method> methods;
  };

  SubscriptionStub(const MarshallingContext& context, IObject* target, const Table& table)
      : StubBase(context), table_(table), target_(target) {}

  result_t Invoke(std::uint32_t method, const Rope& request, Packet* reply,
                  IObject* connection) override;
  result_t Disconnect() override;

 private:
  enum : std::size_t { kRegister, kUnregister };

  result_t Register(const ObjectPtr<IObject>& listener);
  void Forget(const ObjectPtr<IObject>& listener);

  const Table& table_;
  std::mutex mutex_;  // never held while the target or a listener is called
  std::vector<ObjectPtr<IObject>> listeners_;
  std::uint64_t disconnections_ = 0;
  const ObjectPtr<IObject> target_;
};

}  // namespace oxu::remoting
