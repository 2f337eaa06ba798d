// Keeps the list of servers current, and the cache free of the answers of former ones.
#pragma once

#include <oxu/network_services/network_info/network_status.h>

#include "dns_client/udp/async_dns_client_impl.h"

namespace dns_client {

class DnsServerListWatcher : public std::enable_shared_from_this<DnsServerListWatcher> {
 public:
  // Over the locator's IDnsServerList, or else the system's. Without INetworkInfoProvider it does
  // not hear of changes of the network.
  DnsServerListWatcher(oxu::IServiceLocator* locator, oxu::ITracer* tracer,
                       oxu::ObjectPtr<IAsyncDnsClientCache> cache);
  DnsServerListWatcher(const DnsServerListWatcher&) = delete;
  DnsServerListWatcher& operator=(const DnsServerListWatcher&) = delete;
  ~DnsServerListWatcher();

  // All on any thread.
  DnsServers GetDnsServers() const;
  // Names no servers any more once this has gone.
  DnsServerSource GetSource() const {
    return [weak = weak_from_this()] {
      const auto self = weak.lock();
      return self ? self->GetDnsServers() : DnsServers();
    };
  }
  void Refresh() const { list_->ClearCachedSystemDnsServers(); }

 private:
  const oxu::ObjectPtr<IDnsServerList> list_;
  const oxu::ObjectPtr<IAsyncDnsClientCache> cache_;
  const oxu::ObjectPtr<network_services::INetworkStatusEvents> sink_;
  oxu::ObjectPtr<network_services::INetworkInfoProvider> subscription_;
};

}  // namespace dns_client
