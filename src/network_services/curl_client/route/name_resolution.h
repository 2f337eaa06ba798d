// Finding the addresses that a transfer connects to: by the caller's resolver or the module's, or
// else by the system's, which libcurl asks on a thread of its own. For one thread at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include <oxu/dns_client/resolver.h>
#include <oxu/network_services/http/http_client.h>

#include "network_services/http/request_trace.h"
#include "network_services/http/system_resolver_fallback_cache.h"
#include "oxu/runtime/sync/cancellation.h"

namespace network_services::http_client {

// Any of them may be missing.
struct ResolverSet {
  // With `asynchronous`, also takes the interfaces that work with tasks, if `resolver` has them.
  void SetDnsResolver(dns_client::IHostResolver2* resolver, bool asynchronous);

  oxu::ObjectPtr<dns_client::IHostResolver2> dns;
  oxu::ObjectPtr<ICustomDnsResolver> custom;
  oxu::ObjectPtr<dns_client::ISystemDnsResolver> async_fallback;
  oxu::ObjectPtr<dns_client::IDnsResolver> async_client;

  bool use_dns_client_for_proxy = false;
  bool disable_fallback = false;
};

class NameResolution {
 public:
  struct Target {
    std::string url_host;
    std::string host;  // to connect to: the same, or the proxy's
    std::uint16_t port;
    bool is_proxy;
    std::uint32_t timeout_ms;
  };

  // The arguments outlive it.
  NameResolution(const RequestLog& log, const ResolverSet& resolvers,
                 SystemResolverFallbackCache& cache, oxu::IServiceLocator& locator)
      : log_(log), resolvers_(resolvers), cache_(cache), locator_(locator) {}

  // True when it has resolved, for which it may have blocked. False when a lookup has begun: `done`
  // is then called once, on any thread, also when the token stops, and may be called before this
  // returns.
  bool PerformDnsResolve(Target target, const oxu::CancellationToken& token,
                         const std::function<void()>& done);

  // After either: the entry for CURLOPT_RESOLVE, or none when libcurl is to find the host. Raises
  // eCouldntResolveHost or eCouldntResolveProxy when it may not.
  std::string OnStopDnsResolve();

  // Whether libcurl was left to look a name up.
  bool left_to_libcurl() const { return left_to_libcurl_; }

  // Has the client remember how the fallback did.
  void OnRequestFinished(oxu::result_t result);

 private:
  void ResolveDomainName();
  oxu::result_t AskCustomResolver();
  oxu::result_t AskDnsResolver();
  void Await(const pplx::task<dns_client::DnsResolveResult>& lookup,
             const oxu::CancellationToken& token, const std::function<void()>& done);
  void TakeAddresses(const dns_client::DnsResolveResult& answer);
  bool HasHostEnded() const;

  const RequestLog& log_;
  const ResolverSet& resolvers_;
  SystemResolverFallbackCache& cache_;
  oxu::IServiceLocator& locator_;

  Target target_{};
  oxu::vector_t<oxu::string_t> addresses_;
  bool needs_no_addresses_ = false;
  bool fallback_used_ = false;
  bool left_to_libcurl_ = false;
};

}  // namespace network_services::http_client
