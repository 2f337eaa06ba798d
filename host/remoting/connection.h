// Calls between two processes over a stream socket, both ways and from any number of threads.
//
//   // in one process                              // in the other
//   Connection server(host, socket,                Connection client(host, socket,
//       {.services = what_the_peer_may_use});          {.is_client = true});
//   server.WaitUntilClosed();                      GetInterface(client.PeerServices().get(), io);
//
// What travels is any interface that the host's IPSFactoryRegistry has a factory for; the module's
// own are registered with the first connection. Objects with IMarshalByValue travel as copies.
//
// The peer may call whatever it is given, and all that this leads to. Make sure who it is: by the
// rights of the socket, or with a secure session.
//
// When the connection ends, whoever ended it, calls fail with eSessionClosed, the peer's references
// are dropped and its listeners are unsubscribed. That takes a proxy of the subscription which the
// peer has not released: keep it for as long as you are subscribed. There are no time limits on
// calls: Close ends those that wait.
#pragma once

#include <chrono>
#include <cstdint>

#include <oxu/host/host.h>
#include <oxu/network_services/secure_transport/secure_session.h>
#include <oxu/remoting/connection.h>

namespace oxu::host {

class Peer;

struct ConnectionOptions {
  bool is_client = false;  // exactly one of the two is
  // All that the peer can ask for; may be null.
  ObjectPtr<IServiceLocator> services = {};
  std::uint32_t flags = remoting::kCarriesNullFlags;
  // Optional, and new: the connection does the handshake.
  ObjectPtr<remoting::ISecureSession> session = {};
  std::chrono::milliseconds handshake_timeout = std::chrono::seconds(30);
  // That serve the peer's calls, started as needed. Further calls wait, so this is also how deep
  // callbacks can nest.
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
