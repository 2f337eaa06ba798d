/*
 * Carries GetInterface of a service locator over a connection in messages laid out by hand. The
 * proxy sends both arguments as raw bytes. The stub asks its target, turns the service into a
 * handle with the connection's marshaller and replies with the target's result and that handle,
 * from which the proxy side makes a proxy object. A stub request for another method goes to
 * InvokeSpecialMethod4.
 */
#include "oxu/remoting/framework_interfaces/remote_locator.h"

#include <cstring>

namespace oxu::remoting {
namespace {

struct ServiceRequest {
  iid_t id;
  std::uint32_t key;
};

}  // namespace

// Answered without a message to the peer. For other ids *out stays untouched.
result_t LocatorProxy::QueryInterface(iid_t id, void** out) {
  if (id != IObject::Id && id != IServiceLocator::Id) return eNoInterface;
  AddRef();
  *out = static_cast<IServiceLocator*>(this);
  return sOk;
}

result_t LocatorProxy::GetInterface(iid_t id, std::uint32_t key, void** out) {
  const ServiceRequest request{id, key};
  vector_t<std::uint8_t> reply;
  result_t result = base_.channel()->SendReceive(base_.handle(), kGetInterfaceMethod,
                                                 sizeof(request), &request, &reply);
  if (Failed(result)) return FailureOfChannel(result);
  InterfaceReply answer;
  if (reply.size() < sizeof(answer)) {
    Trace(base_.tracer(), kTraceWarning)
        << "OXU remoting: GetInterface reply is too short. Received " << reply.size()
        << " bytes of " << sizeof(answer) << "expected.";
    return eUnreadableMessage;
  }
  // The reply is a plain byte buffer, so the record is copied out rather than read in place, where
  // it could be misaligned.
  std::memcpy(&answer, reply.data(), sizeof(answer));
  if (Failed(answer.result)) return answer.result;
  const std::uint64_t handle = answer.handle;
  // No object came. A success other than sOk with handle 0 passes through with a null pointer.
  if (handle == 0) {
    *out = nullptr;
    // After sOk the caller would use the service.
    return answer.result == sOk ? eUnreadableMessage : answer.result;
  }

  ObjectPtr<IObjectMarshaller> marshaller;
  result = oxu::QueryInterface(base_.channel(), marshaller);
  if (Succeeded(result)) {
    result = marshaller->CreateProxy(handle, id, out);
    if (Succeeded(result)) return answer.result;
    Trace(base_.tracer(), kTraceWarning)
        << "OXU remoting: GetInterface method of a remote service locator cannot create a proxy "
           "object for the requested interface. iid:0x"
        << Hex(id) << ", res = " << ResultCodeWithText{result} << ", handle = " << handle;
  }
  // No proxy took over the handle, so its one reference goes back to the peer, which would
  // otherwise keep the object registered.
  base_.channel()->ReleaseHandle(handle, 1);
  return FailureOfReply(result);
}

result_t LocatorStub::Invoke(std::uint32_t method, const Rope& request, Packet* reply,
                             IObject* connection) {
  if (!connection) return eInvalidArgument;
  ObjectPtr<IObjectMarshaller> marshaller;
  result_t result = oxu::QueryInterface(connection, marshaller);
  if (Failed(result)) return result;
  const auto method_id = static_cast<std::uint16_t>(method);
  if (method_id != kGetInterfaceMethod) {
    return InvokeSpecialMethod4(
        {{IServiceLocator::Id, method_id}, request, *reply, connection, target_.get()});
  }

  StreamReader reader;
  result = reader.Assign(request, stream_ids::RequestData);
  if (Failed(result)) return result;
  ServiceRequest wanted;
  // The size must match exactly, whereas the proxy accepts a reply that is longer than it needs.
  if (reader.size() != sizeof(wanted) || Failed(reader.ReadNumber(&wanted))) {
    Trace(tracer(), kTraceWarning)
        << "OXU remoting: GetInterface request length is incorrect. Received " << reader.size()
        << " bytes of " << sizeof(wanted) << "expected.";
    return eUnreadableMessage;
  }
  ObjectPtr<IObject> service;
  const result_t found = target_->GetInterface(wanted.id, wanted.key, service.RefVoid());
  std::uint64_t handle = 0;
  // For a result other than sOk the handle stays 0 and the result still travels in the reply. Only
  // a marshalling failure makes the call itself fail below.
  if (found == sOk) result = marshaller->MarshalObject(wanted.id, service.get(), &handle);
  if (Failed(result)) {
    Trace(tracer(), kTraceWarning)
        << "Failed to register stub, res = " << ResultCodeWithText{result} << ", iid:0x"
        << Hex(wanted.id);
    return result;
  }
  return reply->AddNodeWithCopy(BytesOf(InterfaceReply{found, handle}), stream_ids::RequestData);
}

}  // namespace oxu::remoting
