// Resolved addresses, kept for as long as their answer allows. Any thread may call any operation.
#pragma once

#include <chrono>
#include <functional>
#include <list>
#include <mutex>
#include <unordered_map>

#include <oxu/dns_client/resolver.h>

#include "oxu/runtime/object/object.h"

namespace dns_client {

using AddressTexts = oxu::vector_t<oxu::string_t>;

// Hosts are compared byte for byte, and times are seconds.
struct IDnsClientCache : oxu::Interface<0x82428582> {
  virtual oxu::result_t AddToCache(const oxu::string_t& host, const AddressTexts& addresses,
                                   std::uint32_t ttl) = 0;
  virtual oxu::result_t GetFromCache(const oxu::string_t& host, AddressTexts* addresses,
                                     std::uint64_t* remaining) = 0;
  virtual oxu::result_t ClearCache() = 0;
};

// The module's own cache. An entry that has expired stays until it is looked up or pushed out.
class DnsClientCache : public oxu::Implements<IDnsClientCache> {
 public:
  using Time = std::chrono::steady_clock::time_point;

  // Beyond so many entries, a new one takes the place of the least recently used.
  static constexpr std::size_t kEvictAbove = 500;

  explicit DnsClientCache(oxu::ITracer* tracer,
                          std::function<Time()> now = std::chrono::steady_clock::now)
      : tracer_(tracer), now_(std::move(now)) {}

  // Leaves an entry that is there as it is. sFalse for a host that is an address.
  oxu::result_t AddToCache(const oxu::string_t& host, const AddressTexts& addresses,
                           std::uint32_t ttl) override;
  oxu::result_t GetFromCache(const oxu::string_t& host, AddressTexts* addresses,
                             std::uint64_t* remaining) override;
  oxu::result_t ClearCache() override;

 private:
  struct Entry {
    oxu::string_t host;
    AddressTexts addresses;
    std::chrono::seconds ttl;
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

// Over the host's IExternalDnsClientCache when the locator has one.
oxu::ObjectPtr<IDnsClientCache> CreateDnsClientCache(oxu::ITracer* tracer,
                                                     oxu::IServiceLocator* locator);

// Whether the host is the text of an address.
bool IsNumericHost(oxu::string_view_t host);

}  // namespace dns_client
