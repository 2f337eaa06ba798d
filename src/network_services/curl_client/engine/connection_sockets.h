// The sockets of libcurl's connections, which it keeps to itself: so that a kept connection can be
// looked at before it serves another request. For the processor's thread.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <ranges>

#include <oxu/runtime/value/ip_address.h>

#include "platform/socket/socket.h"

namespace network_services::http_client {

struct ConnectionSocket {
  int number = -1;  // until libcurl has closed it
  oxu::ip_endpoint_t peer = {};
  bool may_be_lost = false;
};

class ConnectionSockets {
 public:
  ConnectionSockets() = default;
  ConnectionSockets(const ConnectionSockets&) = delete;

  // -1 when there is none.
  int Open(int family, int type, int protocol, const oxu::ip_endpoint_t& peer) {
    const int number = oxu::platform::OpenSocket(family, type, protocol);
    if (number >= 0) {
      sockets_[number] = std::make_shared<ConnectionSocket>(ConnectionSocket{number, peer});
    }
    return number;
  }
  void Close(int number) {
    if (const auto entry = sockets_.extract(number)) entry.mapped()->number = -1;
    oxu::platform::CloseSocket(number);
  }

  // One with this port of ours; a closed one when there is none.
  std::shared_ptr<const ConnectionSocket> Find(std::uint16_t local_port) const {
    for (const auto& [number, socket] : std::views::reverse(sockets_)) {
      if (oxu::platform::GetLocalPort(number) == local_port) return socket;
    }
    return std::make_shared<ConnectionSocket>();
  }
  // Whether the connection with this port of ours has something to read, if only its end. Two that
  // lead to different servers can have the same port: then this is about both.
  bool HasUnreadBytes(std::uint16_t local_port) const {
    return std::ranges::any_of(sockets_, [&](const auto& entry) {
      return oxu::platform::GetLocalPort(entry.first) == local_port &&
             oxu::platform::IsReadable(entry.first);
    });
  }

  // Where one connection has fallen silent, the others to that peer may have lost their path too.
  void Distrust(const oxu::ip_endpoint_t& peer) {
    for (auto& [number, socket] : sockets_) socket->may_be_lost |= socket->peer == peer;
  }

 private:
  std::map<int, std::shared_ptr<ConnectionSocket>> sockets_;
};

}  // namespace network_services::http_client
