#include "dns_client/cache/dns_client_cache.h"

#include "dns_client/cache/external_dns_client_cache_adapter.h"

namespace dns_client {

using namespace oxu;

namespace {
constexpr char kTag[] = "dnsclnt\tcache\t";
}

result_t DnsClientCache::AddToCache(const string_t& host, const AddressTexts& addresses,
                                    std::uint32_t ttl) {
  if (IsNumericHost(host)) return sFalse;
  Entries added = {{host, addresses, std::chrono::seconds(ttl), now_()}};

  const std::lock_guard guard(mutex_);
  Trace(tracer_, kTraceInfo) << kTag << "AddToCache " << host << ": " << addresses << " with ttl "
                             << ttl << " sec #" << entries_.size();
  if (!by_host_.emplace(added.front().host, added.begin()).second) return sOk;
  if (entries_.size() > kEvictAbove) DeleteLeastRecentlyUsed();
  entries_.splice(entries_.begin(), added);
  return sOk;
}

result_t DnsClientCache::GetFromCache(const string_t& host, AddressTexts* addresses,
                                      std::uint64_t* remaining) {
  return Guarded(tracer_, "dnsclnt\tcache\tGetFromCache", [&] {
    std::unique_lock guard(mutex_);
    const auto found = by_host_.find(host);
    if (found == by_host_.end()) {
      Trace(tracer_, kTraceDebug) << kTag << "GetFromCache " << host << ": notFound";
      return eNotFound;
    }
    const Entries::iterator entry = found->second;
    const auto elapsed = std::chrono::floor<std::chrono::seconds>(now_() - entry->stored_at);
    if (elapsed >= entry->ttl) {
      Trace(tracer_, kTraceDebug) << kTag << "Remove expired " << host << ": ttl "
                                  << entry->ttl.count() << " sec";
      Remove(entry);
      return eNotFound;
    }
    entries_.splice(entries_.begin(), entries_, entry);
    *addresses = entry->addresses;
    *remaining = static_cast<std::uint64_t>((entry->ttl - elapsed).count());
    guard.unlock();

    Trace(tracer_, kTraceInfo) << kTag << "Resolved: " << host << ": " << addresses->size();
    Trace(tracer_, kTraceDebug) << kTag << "Found addresses list (from cache): [" << *addresses
                                << "] ttl remaining sec " << *remaining;
    return sOk;
  });
}

result_t DnsClientCache::ClearCache() {
  Trace(tracer_, kTraceInfo) << kTag << "ClearCache";
  const std::lock_guard guard(mutex_);
  by_host_.clear();
  entries_.clear();
  return sOk;
}

void DnsClientCache::DeleteLeastRecentlyUsed() {
  Trace(tracer_, kTraceInfo) << kTag << "DeleteLeastRecentlyUsed: " << entries_.back().host << ": "
                             << entries_.size();
  Remove(std::prev(entries_.end()));
}

void DnsClientCache::Remove(Entries::iterator entry) {
  by_host_.erase(entry->host);
  entries_.erase(entry);
}

ObjectPtr<IDnsClientCache> CreateDnsClientCache(ITracer* tracer, IServiceLocator* locator) {
  ObjectPtr<IExternalDnsClientCache> external;
  if (locator) GetInterface(locator, external);
  if (external) return Object<ExternalDnsClientCacheAdapter>::New(tracer, std::move(external));
  return Object<DnsClientCache>::New(tracer);
}

bool IsNumericHost(string_view_t host) {
  ip_t address;
  return !host.empty() && Succeeded(ParseIpAddress(host, address));
}

}  // namespace dns_client
