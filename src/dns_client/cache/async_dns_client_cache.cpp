/*
 * Chooses the cache that the module works with and adapts the host's cache to the module's
 * interface. The adapter passes each call on, converts between seconds here and milliseconds
 * there, and traces both the call and its outcome. It keeps no entries itself, so what is stored
 * and when it expires is up to the host's cache.
 */
#include "dns_client/cache/async_dns_client_cache.h"

#include "dns_client/cache/dns_client_cache.h"

namespace dns_client {

using namespace oxu;

namespace {

constexpr char kExternalCacheTag[] = "dnsclnt\text cache\t";

class ExternalDnsClientCacheAdapter : public Implements<IAsyncDnsClientCache> {
 public:
  ExternalDnsClientCacheAdapter(ITracer* tracer, ObjectPtr<IExternalDnsClientCache> external)
      : tracer_(tracer), external_(std::move(external)) {
    Trace(tracer_, kTraceInfo) << kExternalCacheTag << "Using external cache " << external_.get();
  }
  ~ExternalDnsClientCacheAdapter() {
    Trace(tracer_, kTraceDebug) << kExternalCacheTag << "~ExternalDnsClientCacheAdapter";
  }

  // Nothing is reported to the caller: a failure code is only traced, and the result of Guarded is
  // dropped, so a resolution that has its answer goes on without the cache.
  void AddToCache(const string_t& host, const DnsResolveResult& added) override {
    Guarded(tracer_, "dnsclnt\t", [&] {
      // For example, 5,000,000 seconds would be 5,000,000,000 ms, of which 705,032,704 remain,
      // about eight days.
      const auto ttl_ms = static_cast<std::uint32_t>(added.ttl * 1000);  // wraps, to a shorter time
      Trace(tracer_, kTraceDebug) << kExternalCacheTag << "->AddToCache " << host << " "
                                  << added.addresses.size() << " ips with ttl " << ttl_ms;
      const result_t result = external_->AddToCache(host, added.addresses, ttl_ms);
      Trace(tracer_, kTraceDebug) << kExternalCacheTag << "AddToCache returned "
                                  << ResultCodeWithText{result};
    });
  }

  // True for every success code, not just sOk. Another one counts as a hit without addresses, and
  // the caller then gets an empty answer instead of asking a server. A failure or an exception is
  // a miss.
  bool GetFromCache(const string_t& host, DnsResolveResult* found) override {
    return Succeeded(Guarded(tracer_, "dnsclnt\t", [&] {
      Trace(tracer_, kTraceDebug) << kExternalCacheTag << "->GetFromCache " << host;
      vector_t<ip_t> addresses;
      std::uint32_t ttl_ms = 0;
      const result_t result = external_->GetFromCache(host, &addresses, &ttl_ms);
      Trace(tracer_, kTraceDebug) << kExternalCacheTag << "GetFromCache returned "
                                  << ResultCodeWithText{result} << " " << addresses.size()
                                  << " ips with ttl " << ttl_ms;
      // Cleared only on success, because a miss must leave the caller's result alone.
      if (Succeeded(result)) *found = {};
      // Part of a second is cut off: 1999 ms become 1 second, and less than 1000 ms become 0.
      if (result == sOk) *found = {std::move(addresses), ttl_ms / 1000};
      return result;
    }));
  }

  result_t ClearCache() override {
    Trace(tracer_, kTraceInfo) << kExternalCacheTag << "->ClearCache";
    const result_t result = external_->ClearCache();
    Trace(tracer_, kTraceDebug) << kExternalCacheTag << "ClearCache returned "
                                << ResultCodeWithText{result};
    return result;
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<IExternalDnsClientCache> external_;
};

}  // namespace

ObjectPtr<IAsyncDnsClientCache> CreateAsyncDnsClientCache(IServiceLocator* locator,
                                                          ITracer* tracer) {
  ObjectPtr<IExternalDnsClientCache> external;
  // The pointer stays null without a locator or when the locator has no such service, and the
  // module's own cache is made below.
  if (locator) GetInterface(locator, external);
  if (external) return Object<ExternalDnsClientCacheAdapter>::New(tracer, std::move(external));
  return Object<DnsClientCache>::New(tracer);
}

}  // namespace dns_client
