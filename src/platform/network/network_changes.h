// Hearing that something has changed in the network's configuration, without being told what.
#pragma once

#include <optional>

#include "platform/network/netlink_socket.h"
#include "platform/threads/waitable.h"

namespace oxu::platform {

class NetworkChanges {
 public:
  enum Kind {
    kInterfaces = 1,  // with their addresses
    kRoutes = 2,
    kAll = kInterfaces | kRoutes,
    kMoves = kRoutes | 4,  // with IPv4 addresses, unless these are only renewed
  };

  // Once, before all else. For the calling thread's namespace. Of the routes only the default ones
  // count.
  Error Open(Kind kind);

  // Signalled from a change until Reset; null unless open. Reset first and look then, or a change
  // may be missed.
  Waitable* signal() { return signal_ ? &*signal_ : nullptr; }
  void Reset() { socket_.Drain(); }

 private:
  NetlinkSocket socket_;
  std::optional<Descriptor> signal_;
};

}  // namespace oxu::platform
