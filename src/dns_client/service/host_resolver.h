// A DNS client that costs no thread and asks for no service until a name is resolved.
#pragma once

#include <oxu/runtime/shutdown.h>

#include "dns_client/service/pplx_dns_client.h"

namespace dns_client {

class HostResolver : public oxu::ObjectBase, public DnsClientInterfaces<oxu::IShutdown> {
 public:
  explicit HostResolver(oxu::IServiceLocator* locator) : ObjectBase(locator) {}

  oxu::Task<DnsResolveResult> ResolveAsync(oxu::string_view_t host, std::uint32_t cache_mode,
                                           const oxu::CancellationToken& token,
                                           TimeLimit timeout) override;
  oxu::Task<DnsResolveResult> ResolveAsync(oxu::string_view_t host,
                                           const oxu::CancellationToken& token,
                                           TimeLimit timeout) override;

  oxu::result_t ResolveHost(oxu::string_view_t host,
                            oxu::vector_t<oxu::string_t>* addresses) override;
  oxu::result_t ResolveHostWithTimeout(oxu::string_view_t host,
                                       oxu::vector_t<oxu::string_t>* addresses,
                                       std::uint32_t timeout_ms) override;
  oxu::result_t ResolveHostAddressTtlWithTimeout(oxu::string_view_t host, std::uint32_t timeout_ms,
                                                 oxu::vector_t<oxu::string_t>* addresses,
                                                 std::uint32_t* ttl) override;
  oxu::result_t ResolveHostOnDnsServersWithTimeout(oxu::string_view_t host,
                                                   oxu::range_t<const oxu::ip_t*> servers,
                                                   oxu::vector_t<oxu::ip_t>* addresses,
                                                   std::uint32_t timeout_ms) override;
  oxu::result_t RefreshDnsServersList() override;
  oxu::result_t ResolveHostOnDnsServersWithTimeout(oxu::string_view_t host,
                                                   const DnsServers& servers,
                                                   oxu::vector_t<oxu::ip_t>* addresses,
                                                   std::uint32_t timeout_ms) override;

  oxu::result_t SetSettings(const ConstructParameters& settings) override;
  oxu::result_t GetSettings(ConstructParameters* settings) override;

  oxu::result_t CreateSyncDohResolver(const oxu::vector_t<DohServerEntry>& servers,
                                      ISyncDohResolver** resolver) override;

  // Ends the lookups that are under way, for those who keep this object may wait for them. The
  // system's resolver can't be stopped: a lookup there ends with its token or its time limit.
  oxu::result_t Shutdown() override;

 private:
  // Raises what keeps it from being made; the next call tries again.
  oxu::ObjectPtr<PplxDnsClient> GetClient();

  template <class Call>
  oxu::result_t Forward(Call call);
  template <class... Arguments>
  oxu::Task<DnsResolveResult> ForwardAsync(const Arguments&... arguments);

  std::mutex mutex_;
  std::optional<ConstructParameters> settings_;  // those that were set before there was a client
  oxu::ObjectPtr<PplxDnsClient> client_;
  bool ended_ = false;
};

}  // namespace dns_client
