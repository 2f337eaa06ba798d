#include "oxu/remoting/calls/stub_base.h"

#include <bit>
#include <cstring>
#include <optional>

#include "oxu/remoting/calls/call_priority.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu::remoting {

class StubBase::Call {
 public:
  Call(const StubBase& stub, const IncomingCall& call, const MethodArguments& arguments,
       IObjectMarshaller* marshaller)
      : call_(call),
        arguments_(arguments),
        context_{.services = stub.services_, .marshaller = marshaller, .reply = &call.reply} {}

  result_t Serve(Invocation invoke) {
    std::optional<CallPriority> priority;
    result_t result = Open(priority);
    if (Failed(result)) return result;
    const ScopedCallPriority lowered(call_.method.static_attributes, priority);
    result = ReadArguments();
    if (Succeeded(result)) result = Invoke(invoke);
    return Failed(result) ? result : WriteReply();
  }

 private:
  static constexpr char kPrefix[] = "OXU remoting, InvokeAbstractedMethod6: ";

  result_t Open(std::optional<CallPriority>& priority);
  result_t ReadArguments();
  result_t Invoke(Invocation invoke);
  result_t WriteReply();

  bool CarriesNullFlags() const { return context_.services.flags & kCarriesNullFlags; }

  template <class... Parts>
  result_t Tell(result_t answer, const Parts&... parts) const {
    ((Trace(context_.services.tracer, kTraceDebug) << kPrefix) << ... << parts) << call_.method;
    return answer;
  }
  result_t Fail(result_t answer, const char* text, result_t cause,
                std::uint32_t level = kTraceDebug) const {
    Trace(context_.services.tracer, level)
        << kPrefix << text << ", errCode = " << ResultCodeWithText{cause} << call_.method;
    return answer;
  }
  result_t Fail(const FailedStep& step, const char* text) const {
    Trace(context_.services.tracer, kTraceError) << step << kPrefix << text << call_.method;
    return step.result;
  }

  const IncomingCall& call_;
  const MethodArguments& arguments_;
  MarshalContext context_;
  StreamReader reader_;
};

result_t StubBase::Call::Open(std::optional<CallPriority>& priority) {
  result_t result = reader_.Assign(call_.request, stream_ids::RequestData);
  if (Failed(result)) return Fail({kAssignReader, result}, "cannot process incoming packet");
  if (!(call_.method.method_id & MethodInfo::kHasPriority)) return sOk;
  std::uint32_t word = 0;
  result = reader_.TakeTrailer(&word);
  if (Failed(result)) {
    return Fail({"priority.DeserializeFromRope(reader)", result}, "cannot deserialize priority");
  }
  priority = std::bit_cast<CallPriority>(word);
  return Tell(sOk, "priority flag detected in method.");
}

result_t StubBase::Call::ReadArguments() {
  result_t result = CarriesNullFlags() ? TakeNullFlags(reader_, &context_.null_flags) : sOk;
  if (Failed(result)) {
    return Fail(eSendFailed, "Failed to read the array of null argument flags", result,
                kTraceError);
  }
  result = reader_.Join(call_.reply);
  if (Succeeded(result)) result = arguments_.Deserialize(context_.services, true, reader_);
  if (Failed(result)) {
    return Fail(FailureOfRequest(result), "Failed to deserialize input arguments", result);
  }
  if (reader_.remaining() != 0) {
    return Tell(eUnreadableMessage, "Deserialization of input arguments consumed ",
                reader_.position(), " bytes, while data size is ", reader_.size(), " bytes");
  }
  result = arguments_.Demarshal(context_);
  if (Succeeded(result)) return sOk;
  return Fail(FailureOfRequest(result), "Failed to demarshal input arguments", result);
}

result_t StubBase::Call::Invoke(Invocation invoke) {
  try {
    context_.method_result = invoke(call_.target);
    return sOk;
  } catch (...) {
    if (oxu::detail::IsThreadEnding()) throw;
    Tell(eSendFailed, "Invoked method has thrown an exception");
    if (context_.services.flags & kStubsPassExceptions) throw;
    return eSendFailed;
  }
}

result_t StubBase::Call::WriteReply() {
  context_.null_flags = 0;
  result_t result = arguments_.Marshal(context_);
  if (Failed(result)) return Fail(eUnreadableMessage, "Failed to marshal output arguments", result);
  result = arguments_.Serialize(context_.services, false, call_.reply);
  if (Failed(result)) {
    return Fail(eUnreadableMessage, "Failed to serialize output arguments", result);
  }
  if (!CarriesNullFlags()) return sOk;
  result = call_.reply.AddNodeWithCopy(BytesOf(context_.null_flags), stream_ids::RequestData);
  if (Succeeded(result)) return sOk;
  return Fail(eUnreadableMessage,
              "Failed to append a collection of null flags to the serialized out-arguments",
              result);
}

StubBase::StubBase(const MarshallingContext& context) : locator_(context.locator) {
  services_.Attach(context);
}

std::uint32_t StubBase::Release() {
  if (const std::uint32_t left = references_.fetch_sub(1) - 1; left != 0) return left;
  const ObjectPtr<IAllocator> allocator = services_.allocator;
  void* const block = dynamic_cast<void*>(this);
  this->~StubBase();
  allocator->Free(block);
  return 0;
}

result_t StubBase::Invoke(std::uint32_t method, const void* request, std::uint32_t size,
                          vector_t<std::uint8_t>* reply, IObject* connection) {
  const auto* const first = static_cast<const std::uint8_t*>(request);
  const Rope leaves[] = {Rope::Leaf({first, first + size}, stream_ids::RequestData),
                         Rope::Leaf({first, first + size}, stream_ids::FlatRequest)};
  Packet packet;
  const result_t result = Invoke(method, Rope::Composite(leaves), &packet, connection);
  if (Failed(result)) return result;
  return ReadStreamToVector(packet.rope(), stream_ids::RequestData, *reply);
}

result_t StubBase::InvokeAbstractedMethod6(const IncomingCall& call,
                                           const MethodArguments& arguments,
                                           Invocation invoke) const {
  ObjectPtr<IObjectMarshaller> marshaller;
  if (!call.connection || Failed(oxu::QueryInterface(call.connection, marshaller))) {
    return eSendFailed;
  }
  return Call(*this, call, arguments, marshaller.get()).Serve(invoke);
}

result_t StubBase::InvokeSpecialMethod4(const IncomingCall& call) const {
  const auto fail = [&](result_t answer, const auto&... parts) {
    ((Trace(tracer(), kTraceDebug) << "OXU remoting, InvokeSpecialMethod4: ") << ... << parts)
        << ". methodId = " << call.method.method_id << ", interface = " << call.method.interface_id;
    return answer;
  };
  if (!call.connection) return eInvalidArgument;
  if (call.method.method_id != kQueryInterfaceMethod) {
    return fail(eMethodNotFound, "Unknown method id");
  }

  InterfaceReply answer{eSendFailed, 0};
  std::uint8_t* const block = call.reply.Allocate(sizeof(answer));
  if (!block) return eOutOfMemory;
  std::memcpy(block, &answer, sizeof(answer));
  result_t result =
      call.reply.AddNode(Rope::Leaf({block, block + sizeof(answer)}, stream_ids::RequestData));
  StreamReader reader;
  if (Succeeded(result)) result = reader.Assign(call.request, stream_ids::RequestData);
  if (Failed(result)) return result;
  iid_t id = 0;
  if (Failed(reader.ReadNumber(&id))) {
    return fail(eSendFailed, "invalid size of request data = ", reader.size());
  }

  ObjectPtr<IObjectMarshaller> marshaller;
  ObjectPtr<ICallContext> call_context;
  result = oxu::QueryInterface(call.connection, marshaller);
  if (Succeeded(result)) result = oxu::QueryInterface(call.connection, call_context);
  if (Failed(result)) return result;
  ObjectPtr<IObject> facet;
  result = call.target->QueryInterface(id, facet.RefVoid());
  if (Failed(result)) {
    return fail(result, "QueryInterface(", id,
                ") failed with errCode = ", ResultCodeWithText{result});
  }
  std::uint64_t handle = 0;
  result = marshaller->MarshalObject(id, facet.get(), &handle);
  if (Failed(result)) {
    return fail(result, "Cannot create stub handle for the requested interface ", id,
                ", errCode = ", ResultCodeWithText{result});
  }
  answer = {result, handle};
  std::memcpy(block, &answer, sizeof(answer));
  return sOk;
}

}  // namespace oxu::remoting
