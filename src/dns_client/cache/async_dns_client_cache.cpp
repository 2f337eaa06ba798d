#include "dns_client/cache/async_dns_client_cache.h"

#include "dns_client/cache/dns_client_cache.h"

namespace dns_client {

using namespace oxu;

namespace {

class AsyncDnsClientCache : public Implements<IAsyncDnsClientCache> {
 public:
  explicit AsyncDnsClientCache(ObjectPtr<IDnsClientCache> cache) : cache_(std::move(cache)) {}

  result_t ClearCache() override { return cache_->ClearCache(); }

  void AddToCache(const string_t& host, const DnsResolveResult& result) override {
    cache_->AddToCache(host, ToString(result.addresses), static_cast<std::uint32_t>(result.ttl));
  }

  bool GetFromCache(const string_t& host, DnsResolveResult* result) override {
    AddressTexts addresses;
    std::uint64_t remaining = 0;
    if (Failed(cache_->GetFromCache(host, &addresses, &remaining))) return false;
    *result = {ParseIpAddresses(addresses), remaining};
    return true;
  }

 private:
  const ObjectPtr<IDnsClientCache> cache_;
};

}  // namespace

ObjectPtr<IAsyncDnsClientCache> CreateAsyncDnsClientCache(IServiceLocator* locator,
                                                          ITracer* tracer) {
  return Object<AsyncDnsClientCache>::New(CreateDnsClientCache(tracer, locator));
}

}  // namespace dns_client
