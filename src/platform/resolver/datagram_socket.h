// The socket of a DNS query.
#pragma once

#include <cstddef>

#include "platform/errors/error.h"

namespace oxu::platform {

// An IPv4 UDP socket, which the caller owns and child processes don't inherit. Once it is connected
// and a datagram finds its port closed or its host unreachable, the next receive fails with that.
// kInsufficientResources when the process has no free descriptor.
Error OpenDatagramSocket(int* descriptor);

// Has a socket forget the server that it is connected to, and the address that it took for this:
// the machine may have lost it. What the socket was bound to by itself stays.
Error Disconnect(int descriptor);

// How many descriptors the process may have open.
std::size_t MostDescriptors();

}  // namespace oxu::platform
