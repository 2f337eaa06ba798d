#include "platform/resolver/datagram_socket.h"

#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/errors/native_error.h"

namespace oxu::platform {

Error OpenDatagramSocket(int* descriptor) {
  const int opened = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP);
  if (opened == -1) return TranslateErrno(errno);
  // Without it the socket hears of closed ports alone.
  const int on = 1;
  if (setsockopt(opened, IPPROTO_IP, IP_RECVERR, &on, sizeof on) == -1) {
    const Error error = TranslateErrno(errno);
    close(opened);
    return error;
  }
  *descriptor = opened;
  return kNoError;
}

std::size_t MostDescriptors() {
  rlimit limit;
  return getrlimit(RLIMIT_NOFILE, &limit) == 0 ? limit.rlim_cur : 1024;
}

}  // namespace oxu::platform
