#include "platform/socket/socket.h"

#include <sys/socket.h>

namespace oxu::platform {

int OpenSocket(int family, int type, int protocol) {
  return socket(family, type | SOCK_CLOEXEC, protocol);
}

}  // namespace oxu::platform
