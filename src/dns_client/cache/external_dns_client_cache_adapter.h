// The host's cache in the place of the module's own. Its results are passed on as they are.
#pragma once

#include "dns_client/cache/dns_client_cache.h"

namespace dns_client {

class ExternalDnsClientCacheAdapter : public oxu::Implements<IDnsClientCache> {
 public:
  ExternalDnsClientCacheAdapter(oxu::ITracer* tracer,
                                oxu::ObjectPtr<IExternalDnsClientCache> external);
  ~ExternalDnsClientCacheAdapter();

  // Leaves out the texts that are no addresses.
  oxu::result_t AddToCache(const oxu::string_t& host, const AddressTexts& addresses,
                           std::uint32_t ttl) override;
  oxu::result_t GetFromCache(const oxu::string_t& host, AddressTexts* addresses,
                             std::uint64_t* remaining) override;
  oxu::result_t ClearCache() override;

 private:
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::ObjectPtr<IExternalDnsClientCache> external_;
};

}  // namespace dns_client
