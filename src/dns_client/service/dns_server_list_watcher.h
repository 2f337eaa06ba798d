// Keeps the list of servers current, and has a client forget what another network has answered.
#pragma once

#include <oxu/network_services/network_info/network_status.h>

#include "dns_client/udp/async_dns_client_impl.h"
#include "platform/network/network_changes.h"

namespace dns_client {

class DnsServerListWatcher : public std::enable_shared_from_this<DnsServerListWatcher> {
 public:
  // Over the locator's IDnsServerList, or else the system's. It hears of another network from the
  // kernel, and from INetworkInfoProvider, if there is one, of what the kernel doesn't know, as
  // after a log-in page.
  DnsServerListWatcher(oxu::IServiceLocator* locator, oxu::ITracer* tracer,
                       std::shared_ptr<AsyncDnsClientImpl> client);
  DnsServerListWatcher(const DnsServerListWatcher&) = delete;
  DnsServerListWatcher& operator=(const DnsServerListWatcher&) = delete;
  ~DnsServerListWatcher();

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
  oxu::platform::NetworkChanges moves_;
  const oxu::ObjectPtr<network_services::INetworkStatusEvents> sink_;
  oxu::ObjectPtr<network_services::INetworkInfoProvider> subscription_;
};

}  // namespace dns_client
