// Calls between two processes over a stream socket, both ways and from any number of threads.
//
//   // in one process                              // in the other
//   Connection server(host, socket,                Connection client(host, socket,
//       {.services = what_the_peer_may_use});          {.is_client = true});
//   server.WaitUntilClosed();                      auto io = GetInterfaceOrThrow<IRandomAccessIO>(
//                                                      client.PeerServices().get());
//
// What travels is any interface that the host's IPSFactoryRegistry has a factory for. The first
// connection registers those of the module: files, disks, tasks, the scheduler, proxy settings,
// network and wireless state, revocation and TLS caches, port and host scans. One of your own needs
// an IPSFactory there that is an IProxyStubCreator too, with stubs that have IRopeStub (see
// oxu/remoting/connection.h). A call with any other fails with eSendFailed. Objects with
// IMarshalByValue travel as copies.
//
// The peer may call whatever it is given, and all that this leads to. Make sure who it is: by the
// rights of the socket, or with a secure session.
//
// When the connection ends, whoever ended it, calls fail with eSessionClosed, the peer's references
// are dropped and its listeners are unsubscribed. That takes a proxy of the subscription which the
// peer has not released: keep it for as long as you are subscribed. There are no time limits on
// calls: Close ends those that wait.
//
// What either side takes for one call, bytes and all that is made of them, is at most 256 MiB. More
// fails with eOutOfMemory or eSendFailed: read and write remote files in smaller pieces.
//
// A secret that one process has encrypted can't be opened in another: not by the module's
// IMemoryCryptor, whose key is the process's own. Where they shall travel, as the passwords of
// proxies do with an IProxySettingsProvider, give both ends one IMemoryCryptor of your own.
#pragma once

#include <chrono>
#include <cstdint>

#include <oxu/host/host.h>
#include <oxu/network_services/secure_transport/secure_session.h>
#include <oxu/remoting/connection.h>

namespace oxu::host {

class Peer;

// What the caller is told of a call that the other end has no thread for.
inline constexpr auto eTooManyCalls = static_cast<result_t>(0x80020301);

struct ConnectionOptions {
  bool is_client = false;  // exactly one of the two is
  // All that the peer can ask for; may be null.
  ObjectPtr<IServiceLocator> services = {};
  std::uint32_t flags = remoting::kCarriesNullFlags;
  // Optional, and new: the connection does the handshake.
  ObjectPtr<remoting::ISecureSession> session = {};
  std::chrono::milliseconds handshake_timeout = std::chrono::seconds(30);
  // That serve the peer's calls, started as needed; further calls wait. Threads that wait for the
  // peer themselves don't count, so callbacks can nest: up to 16 times as many calls are served at
  // once, and one more fails with eTooManyCalls. So does a call for which the system has given the
  // process no thread within five seconds.
  std::uint32_t most_threads = 64;
};

class Connection {
 public:
  // Takes over the connected socket, also when it raises.
  Connection(const Host& host, int socket, const ConnectionOptions& options);
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;
  // Closes, and waits for the calls that are being served on other threads. Proxies may outlive it.
  ~Connection();

  ObjectPtr<IServiceLocator> PeerServices() const;

  void Close();
  void WaitUntilClosed() const;

 private:
  ObjectPtr<Peer> peer_;
};

}  // namespace oxu::host
