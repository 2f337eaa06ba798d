// Noticing that the machine is in another network, for those who keep what the former one answered.
#pragma once

#include <oxu/network_services/network_info/network_status.h>

#include "oxu/runtime/trace/trace_stream.h"
#include "platform/network/network_changes.h"

namespace network_services {

class NetworkMoves {
 public:
  // The kernel tells it of IPv4 addresses and default routes that come or go, and
  // INetworkInfoProvider, if there is one, of what changes without these, as after a log-in page.
  NetworkMoves(oxu::IServiceLocator* locator, oxu::TracerRef tracer);
  NetworkMoves(const NetworkMoves&) = delete;
  ~NetworkMoves();

  // On any thread: whether there may be another network than at the last call.
  bool Take();

 private:
  class Sink;

  oxu::platform::NetworkChanges changes_;
  const oxu::ObjectPtr<Sink> sink_;
  oxu::ObjectPtr<INetworkInfoProvider> subscription_;
};

}  // namespace network_services
