// The sockets of libcurl's connections, which it keeps to itself: so that a kept connection can be
// looked at before it serves another request. For the processor's thread.
#pragma once

#include <algorithm>
#include <cstdint>
#include <set>

#include "platform/socket/socket.h"

namespace network_services::http_client {

class ConnectionSockets {
 public:
  ConnectionSockets() = default;
  ConnectionSockets(const ConnectionSockets&) = delete;

  // -1 when there is none.
  int Open(int family, int type, int protocol) {
    const int socket = oxu::platform::OpenSocket(family, type, protocol);
    if (socket >= 0) sockets_.insert(socket);
    return socket;
  }
  void Close(int socket) {
    sockets_.erase(socket);
    oxu::platform::CloseSocket(socket);
  }

  // Whether the connection with this port of ours has something to read, if only its end. Two that
  // lead to different servers can have the same port: then this is about both.
  bool HasUnreadBytes(std::uint16_t local_port) const {
    return std::ranges::any_of(sockets_, [&](int socket) {
      return oxu::platform::GetLocalPort(socket) == local_port && oxu::platform::IsReadable(socket);
    });
  }
  void Acknowledge(std::uint16_t local_port) const {
    for (const int socket : sockets_) {
      if (oxu::platform::GetLocalPort(socket) == local_port) oxu::platform::Acknowledge(socket);
    }
  }

 private:
  std::set<int> sockets_;
};

}  // namespace network_services::http_client
