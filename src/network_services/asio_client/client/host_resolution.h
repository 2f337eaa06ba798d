// Which resolver answers for a request: the caller's, the host's DNS client, or the system's.
#pragma once

#include <optional>

#include <oxu/dns_client/resolver.h>

#include "dns_client/system/system_dns_resolver.h"
#include "oxu/threading/io_context/step.h"

namespace network_casablanca {

struct ClientServices;

class HostResolution {
 public:
  // Raises CheckFailedException when the settings demand a DNS client that the host lacks.
  HostResolution(ClientServices& client, oxu::ITracer* tracer, oxu::CancellationToken stop,
                 std::optional<std::uint64_t> connect_timeout);

  // There may be no address. Fails with eCouldntResolveProxy or eCouldntResolveHost, or with
  // eCancelled after the stop, whether the resolver heeds that or not.
  oxu::Step<dns_client::DnsResolveResult> Resolve(oxu::string_t host, bool is_proxy);

  // How the request went decides whether its host skips the DNS client next time.
  void OnResponse();
  void OnFailure();

 private:
  using Answer = oxu::Step<dns_client::DnsResolveResult>;

  Answer Ask(const oxu::string_t& host, bool is_proxy);
  Answer AskDnsClient(const oxu::string_t& host);
  Answer AskSystem(const oxu::string_t& host);
  Answer FallBack(const oxu::string_t& host);
  bool MayFallBack() const;

  ClientServices& client_;
  oxu::ITracer* const tracer_;
  const oxu::CancellationToken stop_;
  dns_client::TimeLimit timeout_;
  std::optional<dns_client::SystemDnsResolver> system_;
  std::optional<oxu::string_t> fallback_host_;  // of the last lookup through the DNS client
};

}  // namespace network_casablanca
