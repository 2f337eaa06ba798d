// Sockets that a library uses as it likes, but that we open and close for it.
#pragma once

#include <chrono>
#include <cstdint>

namespace oxu::platform {

// Takes the system's own numbers. The descriptor is not passed on to programs that the process
// starts. -1 when there is none.
int OpenSocket(int family, int type, int protocol);

void CloseSocket(int socket);

// Of its own end; 0 when it has none.
std::uint16_t GetLocalPort(int socket);

// Whether a read would not wait, be it for the end of the stream.
bool IsReadable(int socket);

// What a TCP connection tells of its peer, until it is closed.
struct PeerSigns {
  // Whether its system hasn't confirmed all that was sent. It does so within 40 ms, and no more
  // once the peer has ended the connection.
  bool has_lost_bytes;
  // When something came to be read, or a moment before: never later.
  std::chrono::steady_clock::time_point last_heard;
};
PeerSigns GetPeerSigns(int socket);

// Whether that error of a connection, as the system numbers it, says that its peer has ended it
// before its program had read all that was sent.
bool IsReset(long system_error);

// Confirms now what has been received, which the system would put off for up to 40 ms.
void Acknowledge(int socket);

}  // namespace oxu::platform
