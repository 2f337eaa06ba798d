// The other end of a Connection, as proxies and stubs see it. It lives as long as one of its
// proxies does.
#pragma once

#include <cstdint>

#include <oxu/host/remoting/connection.h>
#include <oxu/host/remoting/exchange.h>
#include <oxu/host/remoting/handle_table.h>
#include <oxu/serialization/serialization.h>

namespace oxu::host {

// Proxies send through the channel interfaces, exchange_ delivers incoming frames through
// FrameHandler, and the marshaller's methods turn objects into handles and back for either
// direction. All of them share handles_.
class Peer : public Implements<remoting::IChannel, remoting::IRopeChannel, remoting::IFileChannel,
                               IObjectMarshaller, remoting::ICallContext, FrameHandler> {
 public:
  Peer(IServiceLocator* locator, Descriptor socket, const ConnectionOptions& options);

  // Null services are allowed: the other end then finds an empty locator.
  void Start(IServiceLocator* services);
  void Stop();
  ObjectPtr<IServiceLocator> Services();
  Exchange& exchange() { return exchange_; }

  result_t SendReceive(std::uint64_t handle, std::uint32_t method, std::uint32_t size,
                       const void* request, vector_t<std::uint8_t>* reply) override;
  result_t ReleaseHandle(std::uint64_t handle, std::uint32_t count) override;
  result_t SendReceiveRope(std::uint64_t handle, std::uint32_t method,
                           const remoting::Rope& request, remoting::Packet* reply) override;
  // Files travel as objects, and only in replies: their number and handles stand before the bytes.
  result_t SendReceiveWithFiles(std::uint64_t handle, std::uint32_t method, std::uint32_t size,
                                const void* request, const remoting::FileList* request_files,
                                vector_t<std::uint8_t>* reply,
                                remoting::FileList* reply_files) override;

  // A handle from here is meant for one CreateProxy at the other end. If it names an object of
  // that end, it carries one reference, which CreateProxy takes back.
  result_t MarshalObject(iid_t id, IObject* object, std::uint64_t* handle) override;
  result_t CreateProxy(std::uint64_t handle, iid_t id, void** out) override;
  // Returns 0 once the proxy's references have been given back to the other end, and 1 if there
  // was no record of the proxy to forget.
  int OnProxyReleased(std::uint64_t handle) override;

  // Counts the reference that MarshalReference at the other end posts ahead of a handle.
  void OnRetain(std::uint64_t handle) override { handles_.Retain(handle); }
  void OnFrame(const Frame& frame) override;
  void OnClosed() override;

 private:
  result_t MarshalReference(iid_t id, IObject* object, std::uint64_t* handle);
  result_t Unmarshal(std::uint64_t handle, iid_t id, void** out);
  result_t TakeFiles(vector_t<std::uint8_t>& bytes, remoting::FileList& files);
  result_t Serve(const Frame& request, remoting::IRopeStub& stub, remoting::Packet& reply);
  result_t ServeState(remoting::IRopeStub& stub, remoting::Packet& reply);

  // The order of these members matters, as they are made from top to bottom and destroyed from the
  // bottom up. context_ takes pointers from the services above it, handles_ is built with
  // context_, and exchange_ with link_.
  const ObjectPtr<IServiceLocator> locator_;
  const ObjectPtr<IAllocator> allocator_;
  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<IBinarySerializer> serializer_;
  const ObjectPtr<IMetaInfoProvider> metainfo_;
  const MarshallingContext context_;
  HandleTable handles_;
  FrameLink link_;
  Exchange exchange_;
};

}  // namespace oxu::host
