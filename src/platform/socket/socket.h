// Sockets that a library uses and closes by itself.
#pragma once

namespace oxu::platform {

// Takes the system's own numbers. The descriptor is not passed on to programs that the process
// starts. -1 when there is none.
int OpenSocket(int family, int type, int protocol);

}  // namespace oxu::platform
