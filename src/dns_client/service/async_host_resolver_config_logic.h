// Resolving where the system's DNS servers may be blocked or may lie. A name with known addresses
// tells whether they do; the servers of the configuration are asked then.
#pragma once

#include <chrono>
#include <functional>
#include <optional>

#include "dns_client/doh/doh_resolver_factory.h"
#include "dns_client/service/dns_server_list_watcher.h"
#include "oxu/threading/io_context/task.h"

namespace dns_client {

// What a DNS client is made of, whatever its settings.
struct ResolverParts {
  oxu::ObjectPtr<oxu::ITracer> tracer;
  std::shared_ptr<oxu::IIoContextProvider> io;
  std::shared_ptr<DnsServerListWatcher> watcher;
  std::shared_ptr<AsyncDnsClientImpl> udp;
  DohResolverFactory doh;
  oxu::CancellationSource stop;  // at the client's end
};

struct DnsResolveResultWithMode {
  DnsResolveResult result;
  bool usedBlockingMode = false;
};

// For one configuration: new settings get a new object, and so a new verdict. It is made on any
// thread and used on the I/O thread.
class AsyncHostResolverConfigLogic
    : public std::enable_shared_from_this<AsyncHostResolverConfigLogic> {
 public:
  using Time = std::chrono::steady_clock::time_point;

  static constexpr std::uint64_t kCheckTimeoutMs = 3000;
  static constexpr std::chrono::seconds kVerdictLifetime{60};

  // REQUIRES: the settings have a configuration.
  AsyncHostResolverConfigLogic(ResolverParts parts, const ConstructParameters& settings,
                               std::function<Time()> now = std::chrono::steady_clock::now);

  // Ends only with an answer or with the token.
  oxu::Step<DnsResolveResultWithMode> Resolve(const oxu::string_t& host, std::uint32_t cache_mode,
                                              oxu::CancellationToken token);

 private:
  oxu::Step<bool> IsBlockingDetected(oxu::CancellationToken token);
  oxu::Task<bool> RunCheck();
  ProxyMultiDohClient& GetAlternative();
  // Whether it has addresses, after those of the static table have taken the place of its own.
  bool UpdateDnsResolveResult(DnsResolveResult& result, oxu::string_view_t host) const;

  const ResolverParts parts_;
  const HostResolverConfigSettings config_;
  const std::function<Time()> now_;
  oxu::vector_t<oxu::ip_t> white_list_;
  oxu::vector_t<DohServerEntry> doh_servers_;
  DnsServers udp_servers_;

  oxu::Task<bool> verdict_;  // one check serves all who ask while it runs
  Time verdict_expires_ = Time::min();
  std::uint32_t verdict_network_ = 0;
  std::optional<ProxyMultiDohClient> alternative_;
};

}  // namespace dns_client
