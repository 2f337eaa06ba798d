/*
 * Opens the UDP socket of a query, undoes its connection so that it can be used again, and tells
 * the limit on descriptors. Failures of the socket calls come back as translated errno values.
 */
#include "platform/resolver/datagram_socket.h"

#include <net/if.h>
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
    // Taken before close, which may change errno.
    const Error error = TranslateErrno(errno);
    close(opened);
    return error;
  }
  *descriptor = opened;
  return kNoError;
}

Error Disconnect(int descriptor) {
  // The system forgets the device along with the server.
  char device[IFNAMSIZ];
  socklen_t size = sizeof device;
  const sockaddr nobody{.sa_family = AF_UNSPEC, .sa_data = {}};
  // The device must be read before connect drops it and set again after. A socket bound to no
  // device reports size 0, so nothing is restored.
  if (getsockopt(descriptor, SOL_SOCKET, SO_BINDTODEVICE, device, &size) == -1 ||
      connect(descriptor, &nobody, sizeof nobody) == -1 ||
      (size > 0 && setsockopt(descriptor, SOL_SOCKET, SO_BINDTODEVICE, device, size) == -1)) {
    return TranslateErrno(errno);
  }
  return kNoError;
}

std::size_t MostDescriptors() {
  rlimit limit;
  // 1024 stands in when the limit can't be read.
  return getrlimit(RLIMIT_NOFILE, &limit) == 0 ? limit.rlim_cur : 1024;
}

}  // namespace oxu::platform
