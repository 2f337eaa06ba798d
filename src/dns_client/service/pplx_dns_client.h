// The DNS client service. Its resolves run on one thread, and hold what they need: those that are
// under way at its last release end with eNotFound.
#pragma once

#include <mutex>

#include <oxu/runtime/host_services.h>

#include "dns_client/service/async_host_resolver_config_logic.h"
#include "oxu/runtime/object/object.h"

namespace dns_client {

template <class... Others>
using DnsClientInterfaces = oxu::Implements<IDnsResolver, IHostResolver5, IDnsClientSettings2,
                                            ISystemDnsResolver, ISyncDohResolverFactory, Others...>;

class PplxDnsClient : public oxu::ObjectBase, public DnsClientInterfaces<> {
 public:
  explicit PplxDnsClient(oxu::IServiceLocator* locator, IDnsSocketCallback* callback = nullptr);
  ~PplxDnsClient();

  // At once, as its last release does; later ones too.
  void EndLookups() { parts_.stop.RequestStop(); }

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
                                      ISyncDohResolver** resolver) override {
    return CreateSyncDohResolverFor(this, servers, resolver);
  }
  // The resolver keeps `owner` alive.
  oxu::result_t CreateSyncDohResolverFor(ISyncDohResolverFactory* owner,
                                         const oxu::vector_t<DohServerEntry>& servers,
                                         ISyncDohResolver** resolver);

 private:
  // Needs the lock.
  HostIpUsage FindHostIpUsage(oxu::string_view_t host);

  // These are called without the lock.
  bool IsIpv6Disabled() const;
  oxu::result_t ResolveSync(oxu::string_view_t host, std::uint32_t cache_mode,
                            std::uint32_t timeout_ms, oxu::vector_t<oxu::string_t>* addresses,
                            std::uint32_t* ttl);

  const ResolverParts parts_;
  oxu::ObjectPtr<oxu::IFeatureFlags> flags_;  // may be null

  std::mutex mutex_;
  ConstructParameters settings_;
  std::shared_ptr<AsyncHostResolverConfigLogic> logic_;  // null while the check is off
};

}  // namespace dns_client
