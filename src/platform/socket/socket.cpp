#include "platform/socket/socket.h"

#include <errno.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace oxu::platform {

int OpenSocket(int family, int type, int protocol) {
  return socket(family, type | SOCK_CLOEXEC, protocol);
}

void CloseSocket(int socket) { close(socket); }

std::uint16_t GetLocalPort(int socket) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  if (getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) != 0) return 0;
  if (address.ss_family == AF_INET) {
    return ntohs(reinterpret_cast<const sockaddr_in&>(address).sin_port);
  }
  return address.ss_family == AF_INET6
             ? ntohs(reinterpret_cast<const sockaddr_in6&>(address).sin6_port)
             : 0;
}

bool IsReadable(int socket) {
  pollfd state{.fd = socket, .events = POLLIN, .revents = 0};
  return poll(&state, 1, 0) == 1;
}

PeerSigns GetPeerSigns(int socket) {
  constexpr std::chrono::milliseconds kTick(10);  // by which the system counts, or by a shorter one
  tcp_info info{};
  socklen_t size = sizeof info;
  getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size);
  int unconfirmed = 0;
  ioctl(socket, TIOCOUTQ, &unconfirmed);
  const std::chrono::milliseconds silence(info.tcpi_last_data_recv);
  return {unconfirmed != 0, std::chrono::steady_clock::now() - silence - kTick};
}

bool IsReset(long system_error) { return system_error == ECONNRESET || system_error == EPIPE; }

void Acknowledge(int socket) {
  const int on = 1;
  setsockopt(socket, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
}

}  // namespace oxu::platform
