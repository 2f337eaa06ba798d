// The sockets of libcurl's connections, which it keeps to itself: so that a kept connection can be
// looked at before it serves another request. For the processor's thread.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>

#include <oxu/runtime/value/ip_address.h>

#include "platform/socket/socket.h"

namespace network_services::http_client {

struct ConnectionSocket {
  using Clock = std::chrono::steady_clock;

  int number = -1;                       // until libcurl has closed it
  oxu::ip_endpoint_t peer = {};          // without a scope, which libcurl doesn't tell
  std::uint16_t local_port = 0;          // since it has been looked for
  Clock::time_point in_vain_since = {};  // when the last one to that peer was sent that waited so
};

class ConnectionSockets {
 public:
  ConnectionSockets() = default;
  ConnectionSockets(const ConnectionSockets&) = delete;

  // -1 when there is none.
  int Open(int family, int type, int protocol, const oxu::ip_endpoint_t& peer) {
    const int number = oxu::platform::OpenSocket(family, type, protocol);
    if (number >= 0) {
      sockets_[number] = std::make_shared<ConnectionSocket>(
          ConnectionSocket{number, {peer.address(), peer.port()}});
    }
    return number;
  }
  void Close(int number) {
    if (const auto entry = sockets_.extract(number)) entry.mapped()->number = -1;
    oxu::platform::CloseSocket(number);
  }

  // Null for a UNIX socket, which has no port.
  std::shared_ptr<const ConnectionSocket> Find(const oxu::ip_endpoint_t& peer,
                                               std::uint16_t local_port) {
    if (local_port == 0) return nullptr;
    for (const auto& [number, socket] : sockets_) {
      if (socket->peer != peer) continue;
      if (socket->local_port == 0) socket->local_port = oxu::platform::GetLocalPort(number);
      if (socket->local_port == local_port) return socket;
    }
    return nullptr;
  }

  // A request to that peer was sent then, and has waited in vain.
  void OnVainWait(const oxu::ip_endpoint_t& peer, ConnectionSocket::Clock::time_point sent) {
    for (const auto& [number, socket] : sockets_) {
      if (socket->peer == peer) socket->in_vain_since = std::max(socket->in_vain_since, sent);
    }
  }

 private:
  std::map<int, std::shared_ptr<ConnectionSocket>> sockets_;
};

}  // namespace network_services::http_client
