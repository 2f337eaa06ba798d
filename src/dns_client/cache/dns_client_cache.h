// The module's own cache.
#pragma once

#include <chrono>
#include <functional>
#include <list>
#include <mutex>
#include <unordered_map>

#include "dns_client/cache/async_dns_client_cache.h"
#include "oxu/runtime/object/object.h"

namespace dns_client {

// An entry that has expired stays until it is looked up or pushed out.
class DnsClientCache : public oxu::Implements<IAsyncDnsClientCache> {
 public:
  using Time = std::chrono::steady_clock::time_point;

  // Beyond so many entries, a new one takes the place of the least recently used.
  static constexpr std::size_t kEvictAbove = 500;

  explicit DnsClientCache(oxu::ITracer* tracer,
                          std::function<Time()> now = std::chrono::steady_clock::now)
      : tracer_(tracer), now_(std::move(now)) {}

  oxu::result_t ClearCache() override;
  // Leaves an entry that is there as it is, and keeps none for a host that is an address.
  void AddToCache(const oxu::string_t& host, const DnsResolveResult& result) override;
  bool GetFromCache(const oxu::string_t& host, DnsResolveResult* result) override;

 private:
  struct Entry {
    oxu::string_t host;
    DnsResolveResult result;
    Time stored_at;
  };
  using Entries = std::list<Entry>;

  void DeleteLeastRecentlyUsed();
  void Remove(Entries::iterator entry);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::function<Time()> now_;

  std::mutex mutex_;
  Entries entries_;                                                  // the most recently used first
  std::unordered_map<std::string_view, Entries::iterator> by_host_;  // the keys lie in the entries
};

}  // namespace dns_client
