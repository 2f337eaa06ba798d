// The sockets of libcurl's connections, which it keeps to itself: so that a kept connection can be
// looked at before it serves another request. For the processor's thread.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>

#include <oxu/runtime/value/ip_address.h>

#include "platform/socket/socket.h"

namespace network_services::http_client {

class ConnectionSockets {
 public:
  ConnectionSockets() = default;
  ConnectionSockets(const ConnectionSockets&) = delete;

  // -1 when there is none.
  int Open(int family, int type, int protocol, const oxu::ip_endpoint_t& peer) {
    const int socket = oxu::platform::OpenSocket(family, type, protocol);
    if (socket >= 0) sockets_[socket] = {peer};
    return socket;
  }
  void Close(int socket) {
    sockets_.erase(socket);
    oxu::platform::CloseSocket(socket);
  }

  // Whether the connection with this port of ours has something to read, if only its end. Two that
  // lead to different servers can have the same port: then this is about both.
  bool HasUnreadBytes(std::uint16_t local_port) const {
    return std::ranges::any_of(sockets_, [&](const auto& entry) {
      return oxu::platform::GetLocalPort(entry.first) == local_port &&
             oxu::platform::IsReadable(entry.first);
    });
  }
  // One with this port of ours; -1 when there is none.
  int Find(std::uint16_t local_port) const {
    const auto found = std::find_if(sockets_.rbegin(), sockets_.rend(), [&](const auto& entry) {
      return oxu::platform::GetLocalPort(entry.first) == local_port;
    });
    return found == sockets_.rend() ? -1 : found->first;
  }

  // Where one connection has fallen silent, the others to that peer may have lost their path too.
  void Distrust(const oxu::ip_endpoint_t& peer) {
    for (auto& [socket, connection] : sockets_) connection.may_be_lost |= connection.peer == peer;
  }
  bool MayBeLost(std::uint16_t local_port) const {
    const auto found = sockets_.find(Find(local_port));
    return found != sockets_.end() && found->second.may_be_lost;
  }

  // Nothing happens when libcurl has closed it meanwhile.
  void Acknowledge(int socket) const {
    if (sockets_.contains(socket)) oxu::platform::Acknowledge(socket);
  }

 private:
  struct Connection {
    oxu::ip_endpoint_t peer;
    bool may_be_lost = false;
  };
  std::map<int, Connection> sockets_;
};

}  // namespace network_services::http_client
