#include "oxu/remoting/framework_interfaces/by_value.h"

#include <cstring>
#include <ios>

#include "oxu/remoting/calls/handle_text.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu::remoting {
namespace {

constexpr char kByValueError[] = " marshalled by value, error 0x";

result_t TraceCode(TracerRef tracer, const char* text, result_t result) {
  Trace(tracer, kTraceError) << "OXU remoting: " << text << ", error 0x" << std::hex << result;
  return result;
}

}  // namespace

result_t ByValueProxy::Fail(result_t result, const char* before, const char* after) const {
  Trace(base_.tracer(), kTraceError)
      << "OXU remoting: " << before << HandleText{base_.handle()} << after << std::hex << result;
  return result;
}

result_t ByValueProxy::QueryInterface(iid_t id, void** out) {
  std::unique_lock lock(mutex_);
  ObjectPtr<IFileChannel> channel;
  result_t result = oxu::QueryInterface(base_.channel(), channel);
  if (Failed(result)) {
    return Fail(result,
                "syncRPC does not implement the interface for transferring marshalled state of an "
                "object. While trying to reconstruct object ",
                kByValueError);
  }
  MarshalledState state;
  result = SendReceiveWithFiles(*channel, state);
  // The peer keeps the object for another attempt.
  if (Failed(result)) return result;
  ObjectPtr<IMarshalByValue> copy;
  result = Rebuild(state, copy);
  lock.unlock();

  vector_t<std::uint8_t> nothing;
  const result_t released =
      channel->SendReceive(base_.handle(), kReleaseCopiedObjectMethod, 0, nullptr, &nothing);
  if (Failed(released)) {
    TraceCode(base_.tracer(),
              "SendReceive failed when sending a request to release the object state blobs",
              released);
  }
  if (Failed(result)) return result;
  Trace(base_.tracer(), kTraceDebug)
      << "OXU remoting: interface " << id << "(0x" << std::hex
      << reinterpret_cast<std::uintptr_t>(copy.get()) << ") has been marshalled by value";
  return copy->QueryInterface(id, out);
}

result_t ByValueProxy::Marshal(MarshalDestination, IMarshalledState** out) {
  if (out) *out = nullptr;
  return eNotSupported;
}

result_t ByValueProxy::SendReceiveWithFiles(IFileChannel& channel, MarshalledState& state) const {
  const result_t result = channel.SendReceiveWithFiles(base_.handle(), kGetStateMethod, 0, nullptr,
                                                       nullptr, &state.state, &state.files);
  if (Failed(result)) {
    return Fail(result,
                "Error in SendReceiveWithFiles. While obtaining data to reconstruct object ",
                kByValueError);
  }
  if (state.state.size() < sizeof(state.class_id)) {
    Trace(base_.tracer(), kTraceError) << "OXU remoting: marshalled data for object "
                                       << HandleText{base_.handle()} << " is too small.";
    return eInvalidSize;
  }
  std::memcpy(&state.class_id, state.state.data(), sizeof(state.class_id));
  state.state.erase(state.state.begin(), state.state.begin() + sizeof(state.class_id));
  return sOk;
}

result_t ByValueProxy::Rebuild(MarshalledState& state, ObjectPtr<IMarshalByValue>& copy) const {
  ObjectPtr<IObjectFactory2> classes;
  result_t result = GetInterface(locator_.get(), classes);
  if (Failed(result)) {
    return Fail(result,
                "unable to retrieve IObjectFactory2 from the service locator. While marshalling "
                "by value ",
                ". Error 0x");
  }
  ObjectPtr<IMarshalledObjectFactory> factory;
  result = classes->CreateInstance(state.class_id, IMarshalledObjectFactory::Id, locator_.get(), {},
                                   factory.RefVoid());
  if (Failed(result)) {
    return Fail(result,
                "unable to create IMarshalledObjectFactory from the IObjectFactory2. While "
                "marshalling by value ",
                ". Error 0x");
  }
  result = factory->CreateObject(state, IMarshalByValue::Id, copy.RefVoid());
  return Failed(result) ? Fail(result, "Error reconstructing object ", kByValueError) : sOk;
}

result_t ByValueStub::QueryInterface(iid_t id, void** out) {
  if (id != IObject::Id && id != IStateStub::Id) return StubBase::QueryInterface(id, out);
  AddRef();
  *out = static_cast<IStateStub*>(this);
  return sOk;
}

result_t ByValueStub::FindState(MarshalDestination destination,
                                ObjectPtr<IMarshalledState>& state) {
  const std::lock_guard lock(mutex_);
  if (!state_) {
    if (!object_) return eInvalidState;
    const result_t result = object_->Marshal(destination, state.Ref());
    if (Failed(result)) return result;
    state_ = state;
  }
  state = state_;
  return state ? sOk : eUnexpected;
}

result_t ByValueStub::GetState(MarshalDestination destination, MarshalledState* state) {
  ObjectPtr<IMarshalledState> source;
  result_t result = FindState(destination, source);
  if (Failed(result)) {
    return TraceCode(tracer(), "cannot marshal an object for pass-by-value call", result);
  }
  result = source->GetState(state);
  if (Failed(result)) {
    return TraceCode(tracer(), "error obtaining the state of the object for marshalling by value",
                     result);
  }
  const byte_range_t class_id = BytesOf(state->class_id);
  return Guarded(
      [&] { state->state.insert(state->state.begin(), class_id.begin(), class_id.end()); });
}

result_t ByValueStub::Invoke(std::uint32_t method, const Rope&, Packet*, IObject*) {
  if (method != kReleaseCopiedObjectMethod) {
    Trace(tracer(), kTraceError) << "OXU remoting: A stub for marshalled-by-value object is called "
                                    "with unsupported methodId "
                                 << method;
    return eNotImplemented;
  }
  ObjectPtr<IMarshalByValue> released;  // after the lock
  const std::lock_guard lock(mutex_);
  released.swap(object_);
  return sOk;
}

}  // namespace oxu::remoting
