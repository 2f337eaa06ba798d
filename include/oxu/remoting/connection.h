// What proxies and stubs expect of the connection between two parties, and what they offer it.
//
// The connection is the host's (the kit has one: <oxu/host/remoting/connection.h>). It moves
// requests and replies, keeps the tables of handles, and has the factories below make proxies and
// stubs. They rely on this:
//
// - The same object and interface get the same handle, and a handle gets the same proxy for as long
//   as one lives: listeners are told apart by their addresses.
// - Calls into a party go on while it waits for a reply.
// - The connection's own failures have facility 2. All others become eSendFailed.
// - When it ends, every stub is disconnected.
//
// Whoever holds a proxy of a locator can ask it for any service, and a peer names the class of what
// it sends by value. Authenticate peers first.
#pragma once

#include <cstdint>

#include <oxu/remoting/proxy_stub.h>
#include <oxu/remoting/rope.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>

namespace oxu {

// Providers for the IPSFactoryProviderRegistry: of the framework's interfaces and of the
// components'. <oxu/legacy/data_source.h> has a third.
inline constexpr FactoryClass CLSID_FrameworkProxyStubFactory{0x2839FB5E};
inline constexpr FactoryClass CLSID_ModuleProxyStubFactory{0x3D9491CC};
// The components' records, for the IMetaInfoRegistry.
inline constexpr FactoryClass CLSID_ModuleMetaInfoProvider{0xB25DC118};

// Turns objects into handles and back. A handle is never 0, which stands for no object.
struct IObjectMarshaller : Interface<0xE361F249> {
  virtual result_t MarshalObject(iid_t id, IObject* object, std::uint64_t* handle) = 0;
  virtual result_t Reserved5() { return eNotImplemented; }
  virtual result_t Reserved6() { return eNotImplemented; }
  virtual result_t Reserved7() { return eNotImplemented; }
  virtual result_t CreateProxy(std::uint64_t handle, iid_t id, void** out) = 0;
  virtual result_t Reserved9() { return eNotImplemented; }
  virtual result_t Reserved10() { return eNotImplemented; }
  // Called whenever the count of a proxy has reached 0. Not 0: it was handed out again meanwhile,
  // and stays.
  virtual int OnProxyReleased(std::uint64_t handle) = 0;
};

namespace remoting {

// A call could not be sent or its arguments not be prepared.
inline constexpr auto eSendFailed = static_cast<result_t>(0x80020224);
inline constexpr auto eUnreadableMessage = static_cast<result_t>(0x80020226);

// Both parties must have the same.
enum ConnectionFlags : std::uint32_t {
  kCarriesNullFlags = 0x1,     // without it, pointers to values must not be null
  kStubsPassExceptions = 0x2,  // what a method raises leaves the stub's Invoke
  kProxiesMayRaise = 0x4,      // with the one before, for methods that answer nothing
  kInterfacesAsFields = 0x8,   // the serializer, not the frame, turns them into handles
};

// Bits of a handle.
inline constexpr std::uint64_t kHandleOfClient = 1ull << 63;
inline constexpr std::uint64_t kHandleOfWholeObject = 1ull << 62;  // which travels by value

// Method ids. The methods of an interface count from 0.
inline constexpr std::uint32_t kQueryInterfaceMethod = 1000;
inline constexpr std::uint32_t kGetInterfaceMethod = 1001;
inline constexpr std::uint32_t kReleaseCopiedObjectMethod = 1002;
inline constexpr std::uint32_t kGetStateMethod = 0;  // of an object that travels by value

// MarshallingContext::channel. It also answers IObjectMarshaller, and may answer the next two.
struct IChannel : Interface<IObject::Id> {
  virtual result_t Reserved4() { return eNotImplemented; }
  virtual result_t Reserved5() { return eNotImplemented; }
  virtual result_t SendReceive(std::uint64_t handle, std::uint32_t method, std::uint32_t size,
                               const void* request, vector_t<std::uint8_t>* reply) = 0;
  // Gives back references that came with the handle and did not become a proxy.
  virtual result_t ReleaseHandle(std::uint64_t handle, std::uint32_t count) = 0;
};

struct IRopeChannel : Interface<0x31FAA9D8> {
  virtual result_t SendReceiveRope(std::uint64_t handle, std::uint32_t method, const Rope& request,
                                   Packet* reply) = 0;
};

using FileList = vector_t<ObjectPtr<IRandomAccessIO>>;

struct IFileChannel : Interface<0x9B4D47BA> {
  virtual result_t SendReceive(std::uint64_t handle, std::uint32_t method, std::uint32_t size,
                               const void* request, vector_t<std::uint8_t>* reply) = 0;
  virtual result_t Reserved5() { return eNotImplemented; }
  virtual result_t SendReceiveWithFiles(std::uint64_t handle, std::uint32_t method,
                                        std::uint32_t size, const void* request,
                                        const FileList* request_files,
                                        vector_t<std::uint8_t>* reply, FileList* reply_files) = 0;
};

// What a stub is given with a call answers this and IObjectMarshaller.
struct ICallContext : Interface<0xCB53CC21> {};

// What factories hand out as a stub. The answer tells whether the call could be carried; the
// method's own is in the reply.
struct IStub : Interface<0x7B28A942> {
  virtual result_t Invoke(std::uint32_t method, const void* request, std::uint32_t size,
                          vector_t<std::uint8_t>* reply, IObject* connection) = 0;
};

struct IRopeStub : Interface<0x2F49A170> {
  virtual result_t Invoke(std::uint32_t method, const Rope& request, Packet* reply,
                          IObject* connection) = 0;
  // Ends the subscriptions that the peer made through this stub. At any time, more than once.
  virtual result_t Disconnect() = 0;
};

}  // namespace remoting
}  // namespace oxu
