// The socket of a DNS query.
#pragma once

#include "platform/errors/error.h"

namespace oxu::platform {

// An unconnected IPv4 UDP socket, which the caller owns and child processes don't inherit. When a
// datagram finds its port closed or its host unreachable, the next receive fails with that.
Error OpenDatagramSocket(int* descriptor);

}  // namespace oxu::platform
