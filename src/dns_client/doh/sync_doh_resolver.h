// DNS over HTTPS for callers that wait.
#pragma once

#include <oxu/runtime/implements.h>

#include "dns_client/doh/doh_resolver_factory.h"

namespace dns_client {

class SyncDohResolver : public oxu::Implements<ISyncDohResolver> {
 public:
  SyncDohResolver(oxu::ITracer* tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                  const DohResolverFactory& factory, const oxu::vector_t<DohServerEntry>& servers,
                  oxu::ObjectPtr<IAsyncDnsClientCache> cache, ISyncDohResolverFactory* owner);

  oxu::result_t ResolveDomainName(const oxu::string_view_t& host, std::uint32_t timeout_ms,
                                  oxu::vector_t<oxu::ip_t>* addresses) override;

 private:
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::ObjectPtr<ISyncDohResolverFactory> owner_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  ProxyMultiDohClient client_;
};

}  // namespace dns_client
