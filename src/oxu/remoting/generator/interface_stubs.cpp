/*
 * Serves incoming calls from per-interface tables: the masked method number picks a handler or a
 * member function. A subscription stub also keeps a list of the listeners it has registered with
 * the target, so that Disconnect can unregister those that remain. Register and Disconnect may
 * overlap, and a counter under the mutex lets Register notice it.
 */
#include "oxu/remoting/generator/interface_stubs.h"

#include <algorithm>
#include <utility>

#include "oxu/remoting/generator/special_arguments.h"
#include "oxu/remoting/generator/value_arguments.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu::remoting {

result_t InterfaceStub::Invoke(std::uint32_t method, const Rope& request, Packet* reply,
                               IObject* connection) {
  const IncomingCall call{
      {table_.id, static_cast<std::uint16_t>(method)}, request, *reply, connection, target_.get()};
  const std::uint32_t index = method & MethodInfo::kIndexMask;
  // The table comes first: the special QueryInterface number counts only when it lies past the
  // table's end.
  if (index < table_.methods.size()) return table_.methods[index](*this, call);
  return index == kQueryInterfaceMethod ? InvokeSpecialMethod4(call) : eMethodNotFound;
}

result_t SubscriptionStub::Invoke(std::uint32_t method, const Rope& request, Packet* reply,
                                  IObject* connection) {
  const IncomingCall call{
      {table_.id, static_cast<std::uint16_t>(method)}, request, *reply, connection, target_.get()};
  const std::uint32_t index = method & MethodInfo::kIndexMask;
  if (index >= table_.methods.size()) {
    return index == kQueryInterfaceMethod ? InvokeSpecialMethod4(call) : eMethodNotFound;
  }
  MethodResult::Stub result;
  ReceivedObject listener(table_.listener_id);
  auto invoke = [&](IObject* target) {
    if (index == kRegister) return *result.value() = Register(listener.object);
    *result.value() = table_.methods[index](target, listener.object.get());
    // Forgotten even if the target refused to unregister it, so Disconnect will not try again.
    Forget(listener.object);
    return *result.value();
  };
  Argument* const positions[] = {&result, &listener};
  return InvokeAbstractedMethod6(call, MethodArguments(positions), Invocation(invoke));
}

// The listener is listed before the target hears of it, so a disconnection during the target's
// call finds it. If the counter was 0 at listing and is 1 afterwards, Disconnect has emptied the
// list, and its unregistering may have preceded the registration, so it is repeated here.
result_t SubscriptionStub::Register(const ObjectPtr<IObject>& listener) {
  std::unique_lock lock(mutex_);
  const std::uint64_t disconnections = disconnections_;
  result_t result = Guarded([&] { listeners_.push_back(listener); });
  lock.unlock();
  if (Failed(result)) return result;

  result = table_.methods[kRegister](target_.get(), listener.get());
  if (Failed(result)) {
    Forget(listener);
    return result;
  }
  // A disconnection meanwhile may have come too early to unregister it.
  lock.lock();
  const bool was_disconnected = disconnections != disconnections_;
  lock.unlock();
  if (was_disconnected && listener) table_.methods[kUnregister](target_.get(), listener.get());
  return result;
}

// The caller's reference outlasts the lock.
void SubscriptionStub::Forget(const ObjectPtr<IObject>& listener) {
  const std::lock_guard lock(mutex_);
  // Removes one entry only: a listener registered twice stays listed once. Finding none is normal
  // after Disconnect has taken the list.
  const auto found = std::ranges::find(listeners_, listener);
  if (found != listeners_.end()) listeners_.erase(found);
}

result_t SubscriptionStub::Disconnect() {
  std::vector<ObjectPtr<IObject>> listeners;
  {
    const std::lock_guard lock(mutex_);
    // The swap and the count share one lock, so Register sees both or neither.
    listeners.swap(listeners_);
    ++disconnections_;
  }
  for (const ObjectPtr<IObject>& listener : listeners) {
    if (!listener) continue;
    // The result is dropped, so one failure does not keep the remaining listeners registered.
    Guarded(tracer(), nullptr,
            [&] { return table_.methods[kUnregister](target_.get(), listener.get()); });
  }
  return sOk;
}

}  // namespace oxu::remoting
