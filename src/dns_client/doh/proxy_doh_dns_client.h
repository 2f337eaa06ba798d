// One DoH server: the queries for both address families are posted to it at once.
#pragma once

#include "dns_client/alternative/alternative_resolver.h"
#include "dns_client/messages/dns_message.h"
#include "network_services/asio_client/client/http_client.h"

namespace dns_client {

class ProxyDohDnsClient final : public IAlternativeResolver,
                                public std::enable_shared_from_this<ProxyDohDnsClient> {
 public:
  ProxyDohDnsClient(oxu::ITracer* tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                    std::shared_ptr<network_casablanca::HttpClient> http, oxu::string_view_t url)
      : tracer_(tracer), io_(std::move(io)), http_(std::move(http)), url_(url) {}

  // The addresses of one family are enough. Raises what the HTTP client does, and eInvalidResult
  // for an answer other than 200 with a DNS message.
  oxu::Step<DnsResolveResult> Resolve(const oxu::string_t& host,
                                      oxu::CancellationToken token) override;

 private:
  oxu::Task<DnsResolveResult> Ask(DnsQuery query, oxu::CancellationToken token);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const std::shared_ptr<network_casablanca::HttpClient> http_;
  const oxu::string_t url_;
};

}  // namespace dns_client
