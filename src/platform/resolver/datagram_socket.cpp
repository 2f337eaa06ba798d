#include "platform/resolver/datagram_socket.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/errors/native_error.h"

namespace oxu::platform {

Error OpenDatagramSocket(int* descriptor) {
  const int opened = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP);
  if (opened == -1) return TranslateErrno(errno);
  // Without it only connected sockets hear of such failures.
  const int on = 1;
  if (setsockopt(opened, IPPROTO_IP, IP_RECVERR, &on, sizeof on) == -1) {
    const Error error = TranslateErrno(errno);
    close(opened);
    return error;
  }
  *descriptor = opened;
  return kNoError;
}

}  // namespace oxu::platform
