/*
 * Lets objects at the two ends of a connection call each other through handles. Outgoing calls go
 * through SendReceive and its variants to exchange_, which brings back the reply. Incoming
 * requests reach OnFrame, which finds the stub in handles_, serves the request and posts the
 * answer. MarshalObject and Unmarshal turn objects into handles and back, and the two ends must
 * agree on who gives up the reference that travels with a handle. Start comes before any serving:
 * it exports the services and then starts exchange_.
 */
#include <oxu/host/remoting/peer.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include <oxu/remoting/by_value.h>

namespace oxu::host {
namespace {

using remoting::Packet;
using remoting::Rope;
constexpr std::uint32_t kCallData = remoting::stream_ids::RequestData;

// Turns an exception into a result. OnFrame wraps Serve in it, so a stub that throws still leads
// to an answer with a failure code.
template <class Operation>
result_t WithoutRaising(Operation operation) {
  try {
    return operation();
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  } catch (...) {  // from a stub that passes the exceptions of its target
    return remoting::eSendFailed;
  }
}

// Adds the number's bytes as they lie in memory, so its type sets the width in the message: 4
// bytes for a std::uint32_t, 8 for a std::uint64_t. TakeNumber must read the same types in the
// same order.
template <class Number>
result_t AddNumber(Packet& packet, Number number) {
  const auto* const first = reinterpret_cast<const std::uint8_t*>(&number);
  return packet.AddNodeWithCopy({first, first + sizeof(number)}, kCallData);
}

template <class Number>
bool TakeNumber(byte_range_t& bytes, Number* number) {
  // Too few bytes leave both `bytes` and `number` as they were.
  if (bytes.size() < sizeof(Number)) return false;
  std::memcpy(number, bytes.data(), sizeof(Number));
  bytes.remove_prefix(sizeof(Number));
  return true;
}

}  // namespace

Peer::Peer(IServiceLocator* locator, Descriptor socket, const ConnectionOptions& options)
    : locator_(locator),
      allocator_(GetInterfaceOrThrow<IAllocator>(locator)),
      tracer_(GetInterfaceOrThrow<ITracer>(locator)),
      serializer_(GetInterfaceOrThrow<IBinarySerializer>(locator)),
      metainfo_(GetInterfaceOrThrow<IMetaInfoProvider>(locator)),
      context_{.locator = locator,
               .allocator = allocator_.get(),
               .tracer = tracer_.get(),
               .binary_serializer = serializer_.get(),
               .channel = static_cast<IChannel*>(this),
               .marshaller = this,
               .metainfo = metainfo_.get(),
               .connection_flags = options.flags},
      handles_(context_, options.is_client),
      link_(std::move(socket), options.session, options.handshake_timeout),
      exchange_(link_, *this, options.most_threads) {}

void Peer::Start(IServiceLocator* services) {
  // Null services are replaced with an empty locator, so something is exported in either case
  // before exchange_ starts.
  const ObjectPtr<IServiceLocator> none = MakeObject<ServiceLocator>();
  std::uint64_t handle = 0;
  ThrowIfFailed(handles_.Export(IServiceLocator::Id, services ? services : none.get(), &handle));
  exchange_.Start();
}

void Peer::Stop() {
  exchange_.Close();
  exchange_.Join();
}

ObjectPtr<IServiceLocator> Peer::Services() {
  ObjectPtr<IServiceLocator> services;
  ThrowIfFailed(
      handles_.Import(handles_.PeerServicesHandle(), IServiceLocator::Id, services.RefVoid()));
  return services;
}

result_t Peer::SendReceive(std::uint64_t handle, std::uint32_t method, std::uint32_t size,
                           const void* request, vector_t<std::uint8_t>* reply) {
  const auto* const first = static_cast<const std::uint8_t*>(request);
  return exchange_.Call(handle, method, Rope::Leaf({first, first + size}, kCallData), reply);
}

result_t Peer::ReleaseHandle(std::uint64_t handle, std::uint32_t count) {
  // The count travels in `code`, where OnFrame reads it back. A release gets no answer.
  return exchange_.Post({.kind = FrameKind::kRelease, .code = count, .handle = handle});
}

result_t Peer::SendReceiveRope(std::uint64_t handle, std::uint32_t method, const Rope& request,
                               Packet* reply) {
  Packet::Block bytes;
  const result_t result = exchange_.Call(handle, method, request, &bytes);
  // A failed call leaves `reply` as it was.
  return Failed(result) ? result : reply->AddNodeWithData(std::move(bytes), kCallData);
}

result_t Peer::SendReceiveWithFiles(std::uint64_t handle, std::uint32_t method, std::uint32_t size,
                                    const void* request, const remoting::FileList* request_files,
                                    vector_t<std::uint8_t>* reply,
                                    remoting::FileList* reply_files) {
  if (request_files && !request_files->empty()) return eNotSupported;
  const result_t result = SendReceive(handle, method, size, request, reply);
  return Failed(result) ? result : WithoutRaising([&] { return TakeFiles(*reply, *reply_files); });
}

// They count like the rest of the message.
result_t Peer::TakeFiles(vector_t<std::uint8_t>& bytes, remoting::FileList& files) {
  constexpr std::uint64_t kMemoryOfFile = 320;  // its proxy and what is known of that
  // `rest` is a view into `bytes` that moves past what has been read: 4 bytes for the count, then
  // 8 for each handle. With 2 files it ends up 20 bytes in, where the caller's own bytes begin.
  // ServeState writes the same layout.
  byte_range_t rest = bytes;
  std::uint32_t count = 0;
  if (!TakeNumber(rest, &count)) return remoting::eUnreadableMessage;
  // The count comes from the other end, so its cost is checked before the first proxy is made. The
  // product has 64 bits: even 4,294,967,295 files don't overflow it.
  if (bytes.size() + count * kMemoryOfFile > kMostMessageMemory) return eOutOfMemory;
  for (; count != 0; --count) {
    std::uint64_t handle = 0;
    // A file by value could have files by value, without end.
    if (!TakeNumber(rest, &handle) || (handle & remoting::kHandleOfWholeObject)) {
      return remoting::eUnreadableMessage;
    }
    ObjectPtr<IRandomAccessIO> file;
    const result_t result = Unmarshal(handle, IRandomAccessIO::Id, file.RefVoid());
    if (Failed(result)) return result;
    files.push_back(std::move(file));
  }
  // This comes last because `rest` points into `bytes`.
  bytes.erase(bytes.begin(), rest.begin());
  return sOk;
}

result_t Peer::MarshalObject(iid_t id, IObject* object, std::uint64_t* handle) {
  if (!object) return eInvalidArgument;
  return WithoutRaising([&] {
    ObjectPtr<remoting::IMarshalByValue> copyable;
    // An object that offers IMarshalByValue is exported under that interface, whatever `id` says.
    // Any other goes by reference under `id`.
    return Succeeded(oxu::QueryInterface(object, copyable))
               ? handles_.Export(remoting::IMarshalByValue::Id, copyable.get(), handle)
               : MarshalReference(id, object, handle);
  });
}

// A proxy for the peer's object goes back as the handle it stands for, not as a proxy to a proxy.
// The kRetain is posted before this returns, hence before the caller can send the handle on.
// Unmarshal at the other end drops that reference again.
result_t Peer::MarshalReference(iid_t id, IObject* object, std::uint64_t* handle) {
  *handle = handles_.HandleOfProxy(object, id);
  if (*handle == 0) return handles_.Export(id, object, handle);
  // The peer's own object goes home. Our proxy may end before it gets there.
  return exchange_.Post({.kind = FrameKind::kRetain, .handle = *handle});
}

result_t Peer::CreateProxy(std::uint64_t handle, iid_t id, void** out) {
  return WithoutRaising([&] { return Unmarshal(handle, id, out); });
}

// An own handle gives back the object itself. One without kHandleOfWholeObject is imported under
// `id`, and one with it as IMarshalByValue, which is then asked for `id`.
result_t Peer::Unmarshal(std::uint64_t handle, iid_t id, void** out) {
  if (handle == 0) return eInvalidHandle;
  if (handles_.IsOwn(handle)) {
    ObjectPtr<IObject> object = handles_.FindObject(handle, id);
    if (!object) return eInvalidHandle;
    // The travelling reference is given up only now that `object` holds one of its own; otherwise
    // the object could end here.
    handles_.Release(handle, 1);
    *out = object.relinquish();
    return sOk;
  }
  if (!(handle & remoting::kHandleOfWholeObject)) return handles_.Import(handle, id, out);
  ObjectPtr<IObject> original;
  const result_t result =
      handles_.Import(handle, remoting::IMarshalByValue::Id, original.RefVoid());
  return Failed(result) ? result : original->QueryInterface(id, out);
}

int Peer::OnProxyReleased(std::uint64_t handle) {
  const std::optional<std::uint64_t> references = handles_.ForgetProxy(handle);
  if (!references) return 1;
  for (std::uint64_t left = *references; left != 0;) {
    // A release frame counts in 32 bits, so a larger number goes in pieces: 5,000,000,000 as
    // 4,294,967,295 and then 705,032,705.
    const auto count = static_cast<std::uint32_t>(
        std::min<std::uint64_t>(left, std::numeric_limits<std::uint32_t>::max()));
    ReleaseHandle(handle, count);
    left -= count;
  }
  return 0;
}

void Peer::OnFrame(const Frame& frame) {
  const FrameHeader& header = frame.header;
  if (header.kind == FrameKind::kRelease) return handles_.Release(header.handle, header.code);

  const ObjectPtr<remoting::IRopeStub> stub = handles_.FindStub(header.handle);
  Packet reply;
  // An unknown handle is answered too, with eInvalidHandle, because a call at the other end
  // expects a reply.
  const result_t result =
      stub ? WithoutRaising([&] { return Serve(frame, *stub, reply); }) : eInvalidHandle;
  const auto answer = [&](result_t code, const Rope& body) {
    return exchange_.Post(
        {.kind = FrameKind::kReply, .call = header.call, .code = static_cast<std::uint32_t>(code)},
        body);
  };
  // An answer too big to post is replaced with the bare failure code, or the caller would hear
  // nothing.
  if (answer(result, Succeeded(result) ? reply.rope() : Rope()) == eInvalidSize) {
    answer(eInvalidSize, Rope());
  }
  // The call may have subscribed after the stub was disconnected.
  if (stub && handles_.IsClosed()) stub->Disconnect();
}

result_t Peer::Serve(const Frame& request, remoting::IRopeStub& stub, Packet& reply) {
  const FrameHeader& header = request.header;
  // The state method is special only for a whole object. Under any other handle the same number
  // goes to the stub like the rest.
  if ((header.handle & remoting::kHandleOfWholeObject) &&
      header.code == remoting::kGetStateMethod) {
    return ServeState(stub, reply);
  }
  return stub.Invoke(header.code, Rope::Leaf(request.body, kCallData), &reply,
                     static_cast<ICallContext*>(this));
}

result_t Peer::ServeState(remoting::IRopeStub& stub, Packet& reply) {
  ObjectPtr<remoting::IStateStub> source;
  remoting::MarshalledState state;
  // Once `result` is a failure, the later steps are skipped and the loop runs through without
  // effect.
  result_t result = oxu::QueryInterface(&stub, source);
  if (Succeeded(result)) result = source->GetState({}, &state);
  if (Succeeded(result)) result = AddNumber(reply, static_cast<std::uint32_t>(state.files.size()));
  for (const ObjectPtr<IRandomAccessIO>& file : state.files) {
    std::uint64_t handle = 0;
    // MarshalObject won't do here: it could send a file by value, and TakeFiles refuses such
    // handles.
    if (Succeeded(result)) result = MarshalReference(IRandomAccessIO::Id, file.get(), &handle);
    if (Succeeded(result)) result = AddNumber(reply, handle);
  }
  return Failed(result) ? result : reply.AddNodeWithData(std::move(state.state), kCallData);
}

void Peer::OnClosed() {
  // A stub that throws ends the loop, but the exception goes no further than this.
  WithoutRaising([&] {
    for (const ObjectPtr<remoting::IRopeStub>& stub : handles_.Close()) stub->Disconnect();
    return sOk;
  });
}

}  // namespace oxu::host
