/*
 * Keeps answers in a list ordered by use, with a map from host to list position for the lookup.
 * Both change together under one mutex. The map's keys are views of the host strings in the list,
 * so an entry must leave the map before its node is destroyed. Moving nodes with splice keeps
 * these views and the stored iterators valid.
 */
#include "dns_client/cache/dns_client_cache.h"

#include "dns_client/messages/address_list.h"

namespace dns_client {

using namespace oxu;

namespace {

constexpr char kTag[] = "dnsclnt\tcache\t";

bool IsNumericHost(string_view_t host) {
  ip_t address;
  return !host.empty() && Succeeded(ParseIpAddress(host, address));
}

}  // namespace

result_t DnsClientCache::ClearCache() {
  Trace(tracer_, kTraceInfo) << kTag << "ClearCache";
  const std::lock_guard guard(mutex_);
  // The map goes first, since its keys point into the entries.
  by_host_.clear();
  entries_.clear();
  return sOk;
}

void DnsClientCache::AddToCache(const string_t& host, const DnsResolveResult& result) {
  if (IsNumericHost(host)) return;
  // Built in a list of its own before the lock is taken, so that copying the answer holds up no
  // other thread. The node later moves over as it is.
  Entries added = {{host, result, now_()}};

  const std::lock_guard guard(mutex_);
  Trace(tracer_, kTraceInfo) << kTag << "AddToCache " << host << ": "
                             << AddressList(result.addresses) << " with ttl " << result.ttl
                             << " sec #" << entries_.size();
  // When the host is there already, the new node is simply destroyed with `added`.
  if (!by_host_.emplace(added.front().host, added.begin()).second) return;
  // The new entry is not yet counted. With 500 entries nothing is removed and the list grows to
  // 501; from then on each new host pushes out the last one.
  if (entries_.size() > kEvictAbove) DeleteLeastRecentlyUsed();
  entries_.splice(entries_.begin(), added);
}

bool DnsClientCache::GetFromCache(const string_t& host, DnsResolveResult* result) {
  // An exception inside becomes a failure code, and so a miss.
  return sOk == Guarded(tracer_, "dnsclnt\tcache\tGetFromCache", [&] {
           std::unique_lock guard(mutex_);
           const auto found = by_host_.find(host);
           if (found == by_host_.end()) {
             Trace(tracer_, kTraceDebug) << kTag << "GetFromCache " << host << ": notFound";
             return eNotFound;
           }
           const Entries::iterator entry = found->second;
           const std::uint64_t ttl = entry->result.ttl;
           const std::uint64_t elapsed =
               std::chrono::floor<std::chrono::seconds>(now_() - entry->stored_at).count();
           // Whole seconds count, rounded down. With a ttl of 60, an entry 59.9 seconds old has 1
           // second left, and at 60 it is removed. A ttl of 0 is never served.
           if (elapsed >= ttl) {
             Trace(tracer_, kTraceDebug)
                 << kTag << "Remove expired " << host << ": ttl " << ttl << " sec";
             Remove(entry);
             return eNotFound;
           }
           entries_.splice(entries_.begin(), entries_, entry);
           *result = {entry->result.addresses, ttl - elapsed};
           // The traces below read only the caller's copy, so they need no lock.
           guard.unlock();

           Trace(tracer_, kTraceInfo)
               << kTag << "Resolved: " << host << ": " << result->addresses.size();
           Trace(tracer_, kTraceDebug)
               << kTag << "Found addresses list (from cache): [" << AddressList(result->addresses)
               << "] ttl remaining sec " << result->ttl;
           return sOk;
         });
}

// The caller holds the mutex, and the list must not be empty.
void DnsClientCache::DeleteLeastRecentlyUsed() {
  Trace(tracer_, kTraceInfo) << kTag << "DeleteLeastRecentlyUsed: " << entries_.back().host << ": "
                             << entries_.size();
  Remove(std::prev(entries_.end()));
}

void DnsClientCache::Remove(Entries::iterator entry) {
  // This order matters: the key that is compared here is a view of the host in the entry erased
  // next.
  by_host_.erase(entry->host);
  entries_.erase(entry);
}

}  // namespace dns_client
