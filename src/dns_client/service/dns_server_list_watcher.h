// Keeps the list of servers current, and has a client forget what another network has answered.
#pragma once

#include "dns_client/udp/async_dns_client_impl.h"
#include "network_services/network_info/network_moves.h"

namespace dns_client {

class DnsServerListWatcher : public std::enable_shared_from_this<DnsServerListWatcher> {
 public:
  // Over the locator's IDnsServerList, or else the system's.
  DnsServerListWatcher(oxu::IServiceLocator* locator, oxu::ITracer* tracer,
                       std::shared_ptr<AsyncDnsClientImpl> client);

  // All on any thread.
  DnsServers GetDnsServers();
  // Names no servers any more once this has gone.
  DnsServerSource GetSource() {
    return [weak = weak_from_this()] {
      const auto self = weak.lock();
      return self ? self->GetDnsServers() : DnsServers();
    };
  }
  void Refresh() const { list_->ClearCachedSystemDnsServers(); }

 private:
  const oxu::ObjectPtr<IDnsServerList> list_;
  const std::shared_ptr<AsyncDnsClientImpl> client_;
  network_services::NetworkMoves moves_;
};

}  // namespace dns_client
