// Servers that are asked in place of the system's, and past its cache.
#pragma once

#include <memory>
#include <vector>

#include "dns_client/udp/async_dns_client_impl.h"

namespace dns_client {

// One server. It is used on the I/O thread.
class IAlternativeResolver {
 public:
  virtual ~IAlternativeResolver() = default;

  // No addresses when the server knows none.
  virtual oxu::Step<DnsResolveResult> Resolve(const oxu::string_t& host,
                                              oxu::CancellationToken token) = 0;
};

using AlternativeResolvers = std::vector<std::shared_ptr<IAlternativeResolver>>;

class ProxyUdpDnsClient final : public IAlternativeResolver {
 public:
  ProxyUdpDnsClient(std::shared_ptr<AsyncDnsClientImpl> client, const oxu::ip_endpoint_t& server)
      : client_(std::move(client)), server_(Always({server})) {}

  oxu::Step<DnsResolveResult> Resolve(const oxu::string_t& host,
                                      oxu::CancellationToken token) override;

 private:
  const std::shared_ptr<AsyncDnsClientImpl> client_;
  const DnsServerSource server_;
};

// Several servers behind one cache.
class ProxyMultiDohClient {
 public:
  ProxyMultiDohClient(oxu::ITracer* tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                      AlternativeResolvers resolvers, oxu::ObjectPtr<IAsyncDnsClientCache> cache);

  // On the I/O thread. Asks all at once, and the first answer with addresses wins. Without one it
  // raises the last failure, unless a server has said that there are none. eNotFound without
  // servers, and when the time is over.
  oxu::Step<DnsResolveResult> Resolve(const oxu::string_t& host, std::uint32_t cache_mode,
                                      oxu::CancellationToken token, TimeLimit timeout);
  void ForgetAnswers() { cache_->ClearCache(); }

 private:
  oxu::Step<DnsResolveResult> AskAll(const oxu::string_t& host, oxu::CancellationToken token);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const AlternativeResolvers resolvers_;
  const oxu::ObjectPtr<IAsyncDnsClientCache> cache_;
};

}  // namespace dns_client
