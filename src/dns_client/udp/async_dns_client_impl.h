// Resolving with queries of our own, over UDP.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <oxu/dns_client/resolver.h>

#include "dns_client/cache/async_dns_client_cache.h"
#include "oxu/runtime/sync/cancellation.h"
#include "oxu/threading/io_context/io_context_provider.h"
#include "oxu/threading/io_context/step.h"

namespace dns_client {

inline constexpr std::uint16_t kDnsPort = 53;

using DnsServers = oxu::vector_t<oxu::ip_endpoint_t>;

DnsServers ToDnsServerEndpoints(oxu::range_t<const oxu::ip_t*> addresses);
DnsServers ToDnsServerEndpoints(const oxu::vector_t<DnsServerAddress>& servers);

// Where a resolve takes its servers from, in the order in which they are asked. It is looked at
// again while they are silent, for a change of network may bring others.
using DnsServerSource = std::function<DnsServers()>;

DnsServerSource Always(DnsServers servers);

// What one server knows of one address family.
struct SingleResolveResult {
  DnsResolveResult result;
  oxu::ip_endpoint_t server;
  bool no_such_name = false;  // in either family
};
using SingleResolveResults = std::vector<SingleResolveResult>;

// Each address once, in the order of the results, with their smallest time to live.
DnsResolveResult MergeResolveResults(const SingleResolveResults& results);

// The result for a host that is the text of an address other than 0.0.0.0 and ::.
std::optional<DnsResolveResult> ResolveNumericHost(oxu::string_view_t host);

// The result for a name of the system's hosts file, for "localhost" and for all names below that.
std::optional<DnsResolveResult> ResolveLocalName(oxu::string_view_t host);

struct ResolveContext;

class AsyncDnsClientImpl : public std::enable_shared_from_this<AsyncDnsClientImpl> {
 public:
  // The cache may be null.
  AsyncDnsClientImpl(oxu::ITracer* tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                     oxu::ObjectPtr<IAsyncDnsClientCache> cache);
  ~AsyncDnsClientImpl();

  // Before the first resolve.
  void SetSocketCallback(IDnsSocketCallback* callback);

  // From any thread: the addresses of a local name, the cached result, or else the merged answers,
  // which are then cached. Fails with eNotFound when they have no address.
  oxu::Task<DnsResolveResult> ResolveAsync(const oxu::string_t& host, DnsServerSource servers,
                                           std::uint32_t cache_mode, oxu::CancellationToken token,
                                           TimeLimit timeout);

  // On the I/O thread, past the cache: what the server whose word counts has said before the end,
  // for IPv4 first. Without an answer it raises eNotFound, or eCancelled after the token has
  // stopped.
  oxu::Step<DnsResolveResult> AsyncResolve(const oxu::string_t& host,
                                           const DnsServerSource& servers,
                                           oxu::CancellationToken token, TimeLimit timeout);

  // From any thread, at a change of network: clears the cache, also of the answers to resolves that
  // are under way.
  void ForgetAnswers();
  // How often that has been.
  std::uint32_t networks() const { return networks_; }

 private:
  oxu::Step<DnsResolveResult> ResolveAndCache(const oxu::string_t& host,
                                              const DnsServerSource& servers,
                                              oxu::CancellationToken token, TimeLimit timeout);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const oxu::ObjectPtr<IAsyncDnsClientCache> cache_;
  std::shared_ptr<ResolveContext> context_;
  std::atomic<std::uint32_t> networks_ = 0;
};

}  // namespace dns_client
