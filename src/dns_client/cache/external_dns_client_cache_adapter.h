// The host's cache in the place of the module's own.
#pragma once

#include "dns_client/cache/async_dns_client_cache.h"
#include "oxu/runtime/object/object.h"

namespace dns_client {

// Holds no entries and no lock of its own: since any thread may call the interface, the host's
// cache has to cope with calls from several threads at once.
class ExternalDnsClientCacheAdapter : public oxu::Implements<IAsyncDnsClientCache> {
 public:
  ExternalDnsClientCacheAdapter(oxu::ITracer* tracer,
                                oxu::ObjectPtr<IExternalDnsClientCache> external);
  ~ExternalDnsClientCacheAdapter();

  oxu::result_t ClearCache() override;
  void AddToCache(const oxu::string_t& host, const DnsResolveResult& result) override;
  bool GetFromCache(const oxu::string_t& host, DnsResolveResult* result) override;

 private:
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  // Must not be null, as calls go to it without a check.
  const oxu::ObjectPtr<IExternalDnsClientCache> external_;
};

}  // namespace dns_client
