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
  // One with this port of ours; -1 when there is none.
  int Find(std::uint16_t local_port) const {
    const auto found = std::find_if(sockets_.rbegin(), sockets_.rend(), [&](int socket) {
      return oxu::platform::GetLocalPort(socket) == local_port;
    });
    return found == sockets_.rend() ? -1 : *found;
  }
  // Nothing happens when libcurl has closed it meanwhile.
  void Acknowledge(int socket) const {
    if (sockets_.contains(socket)) oxu::platform::Acknowledge(socket);
  }

 private:
  std::set<int> sockets_;
};

}  // namespace network_services::http_client
