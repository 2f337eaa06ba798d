#include "oxu/remoting/calls/proxy_base.h"

#include <algorithm>
#include <optional>
#include <utility>

#include <oxu/remoting/by_value.h>

#include "oxu/remoting/calls/call_priority.h"
#include "oxu/remoting/calls/handle_text.h"

namespace oxu::remoting {
namespace {

// Interfaces that mean something only in the process of their object.
constexpr iid_t kNeverAskedOfPeers[] = {0x1EBC8213,  IRopeStub::Id, IMarshalByValue::Id,
                                        ITracer::Id, IStub::Id,     IAllocator::Id};

}  // namespace

class ProxyBase::Call {
 public:
  Call(const ProxyBase& proxy, const MethodInfo& method, const MethodArguments& arguments)
      : proxy_(proxy),
        method_(method),
        arguments_(arguments),
        context_{.services = proxy.services_, .marshaller = proxy.marshaller_.get()} {}

  result_t Send(Packet& reply);
  result_t ReadReply(const Packet& reply);

 private:
  bool CarriesNullFlags() const { return context_.services.flags & kCarriesNullFlags; }

  template <class... Parts>
  result_t Tell(result_t answer, const Parts&... parts) const {
    ((Trace(proxy_.tracer(), kTraceDebug) << "OXU remoting, SyncMethodProxy5: ") << ... << parts)
        << method_ << ", handle = " << HandleText{proxy_.handle_};
    return answer;
  }
  result_t Fail(result_t answer, const char* text, result_t cause) const {
    return Tell(answer, text, " errCode = ", ResultCodeWithText{cause});
  }

  const ProxyBase& proxy_;
  const MethodInfo& method_;
  const MethodArguments& arguments_;
  MarshalContext context_;
};

result_t ProxyBase::Call::Send(Packet& reply) {
  result_t result = arguments_.Marshal(context_);
  if (Failed(result)) {
    return Fail(FailureOfChannel(result), "Cannot marshal input arguments.", result);
  }
  Packet packet;
  result = arguments_.Serialize(context_.services, true, packet);
  if (Failed(result)) return Fail(eSendFailed, "Serialization of input arguments failed,", result);

  Rope parts[3] = {packet.rope()};
  if (CarriesNullFlags()) {
    if (context_.index >= 31) {
      return Fail(eSendFailed,
                  "Cannot append a collection of null flags to the serialized in-arguments,",
                  eInvalidSize);
    }
    parts[1] = Rope::Leaf(BytesOf(context_.null_flags), stream_ids::RequestData);
  }
  std::uint32_t method_id = method_.method_id;
  const std::optional<CallPriority> priority = CaptureCallPriority(method_.static_attributes);
  if (priority) {
    Tell(sOk, "priority will be set for call");
    parts[2] = Rope::Leaf(*priority, stream_ids::RequestData);
    method_id |= MethodInfo::kHasPriority;
  }
  result = proxy_.DoSendReceiveWithRopes(proxy_.handle_, method_id, Rope::Composite(parts), reply);
  return Failed(result) ? Fail(FailureOfChannel(result), "SendReceive failed,", result) : sOk;
}

result_t ProxyBase::Call::ReadReply(const Packet& reply) {
  StreamReader reader;
  result_t result = reader.Assign(reply.rope(), stream_ids::RequestData);
  if (Failed(result)) {
    Trace(proxy_.tracer(), kTraceError) << FailedStep{kAssignReader, result}
                                        << "OXU remoting, SyncMethodProxy5: cannot process reply"
                                        << method_ << ", handle = " << HandleText{proxy_.handle_};
    return result;
  }
  if (reader.size() == 0) return Tell(eUnreadableMessage, "Illegal reply size = 0");
  if (CarriesNullFlags()) result = TakeNullFlags(reader, &context_.null_flags);
  if (Failed(result)) {
    return Fail(eSendFailed,
                "Cannot append a collection of null flags to the serialized arguments.", result);
  }
  result = arguments_.Deserialize(context_.services, false, reader);
  if (Failed(result)) {
    return Fail(FailureOfReply(result), "Failed to deserialize output arguments,", result);
  }
  if (reader.remaining() != 0) {
    return Tell(eUnreadableMessage, "Deserialization of output arguments consumed ",
                reader.position(), " bytes, while reply size is ", reader.size(), " bytes");
  }
  result = arguments_.Demarshal(context_);
  if (Failed(result)) {
    return Fail(FailureOfReply(result), "Failed to demarshal output arguments,", result);
  }
  return sOk;
}

void ProxyBase::Attach(const MarshallingContext& context, std::uint64_t handle) {
  services_.Attach(context);
  channel_ = ObjectPtr(static_cast<IChannel*>(context.channel));
  marshaller_ = ObjectPtr(context.marshaller);
  handle_ = handle;
}

std::uint32_t ProxyBase::Release(void* proxy, void (*destroy)(void* proxy)) {
  if (const std::uint32_t left = references_.fetch_sub(1) - 1; left != 0) return left;
  // Once the connection has decided that the proxy stays, another thread may end it at any moment.
  const ObjectPtr<IObjectMarshaller> marshaller = marshaller_;
  if (marshaller->OnProxyReleased(handle_) != 0) return 1;
  const ObjectPtr<IAllocator> allocator = services_.allocator;
  destroy(proxy);
  allocator->Free(proxy);
  return 0;
}

result_t ProxyBase::SyncMethodProxy5(const MethodInfo& method,
                                     const MethodArguments& arguments) const {
  Call call(*this, method, arguments);
  Packet reply;
  const result_t result = call.Send(reply);
  return Failed(result) ? result : call.ReadReply(reply);
}

result_t ProxyBase::DoSendReceiveWithRopes(std::uint64_t handle, std::uint32_t method,
                                           const Rope& request, Packet& reply) const {
  if (ObjectPtr<IRopeChannel> ropes; Succeeded(QueryInterface(channel(), ropes))) {
    return ropes->SendReceiveRope(handle, method, request, &reply);
  }
  vector_t<std::uint8_t> sent;
  result_t result = ReadStreamToVector(request, stream_ids::RequestData, sent);
  if (Failed(result)) {
    Trace(tracer(), kTraceError)
        << FailedStep{"ReadStreamToVector(out, remoting::stream_ids::RequestData, outData)", result}
        << "OXU remoting, DoSendReceiveWithRopes: cannot place data in out packet";
    return result;
  }
  vector_t<std::uint8_t> received;
  result = channel_->SendReceive(handle, method, static_cast<std::uint32_t>(sent.size()),
                                 sent.data(), &received);
  if (Failed(result)) return result;
  result = reply.AddNodeWithData(std::move(received), stream_ids::RequestData);
  if (Failed(result)) {
    Trace(tracer(), kTraceError)
        << FailedStep{"in.AddNodeWithData(std::move(inData), remoting::stream_ids::RequestData)",
                      result}
        << "OXU remoting, DoSendReceiveWithRopes: cannot unwrap reply";
  }
  return result;
}

result_t ProxyBase::InternalQueryInterface(iid_t id, void** out) const {
  if (std::ranges::count(kNeverAskedOfPeers, id) != 0) return eNotSupported;
  constexpr char kPrefix[] = "OXU remoting, InternalQueryInterface: ";
  const auto fail = [&](result_t answer, const auto&... parts) {
    ((Trace(tracer(), kTraceDebug) << kPrefix) << ... << parts)
        << ", handle = " << HandleText{handle_} << ", queried interface = " << id;
    return answer;
  };

  Packet reply;
  result_t result = DoSendReceiveWithRopes(handle_, kQueryInterfaceMethod,
                                           Rope::Leaf(BytesOf(id), stream_ids::RequestData), reply);
  if (Failed(result)) {
    return fail(FailureOfChannel(result),
                "Cannot send a request to remote party, errCode = ", ResultCodeWithText{result});
  }
  StreamReader reader;
  result = reader.Assign(reply.rope(), stream_ids::RequestData);
  if (Failed(result)) {
    Trace(tracer(), kTraceError) << FailedStep{kAssignReader, result} << kPrefix
                                 << "cannot process reply";
    return result;
  }
  InterfaceReply answer;
  if (Failed(reader.ReadNumber(&answer))) {
    return fail(eUnreadableMessage, "QueryInterface reply is too short: ", reader.size(), " of ",
                sizeof(answer), " expected bytes.");
  }
  if (answer.result == eNotFound) return eNotFound;
  if (Failed(answer.result)) {
    return fail(answer.result, "QueryInterface failed on remote side, errCode = ",
                ResultCodeWithText{answer.result});
  }
  const std::uint64_t facet = answer.handle;
  result = facet != 0 ? marshaller_->CreateProxy(facet, id, out) : eInvalidHandle;
  if (Succeeded(result)) return sOk;
  Trace(tracer(), kTraceDebug) << kPrefix
                               << "Cannot create a proxy for a queried interface, errCode = "
                               << ResultCodeWithText{result} << ", handle = " << HandleText{handle_}
                               << ", queried interface = " << id << ", facet handle = " << facet;
  return FailureOfReply(result);
}

}  // namespace oxu::remoting
