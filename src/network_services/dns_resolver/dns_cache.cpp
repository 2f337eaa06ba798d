#include "network_services/dns_resolver/dns_cache.h"

#include "network_services/dns_resolver/caching_resolver.h"

namespace network_services::dns_resolver {

using namespace oxu;

namespace {

constexpr DnsCacheSettings kDefaults;
constexpr std::chrono::milliseconds kLongestWait = std::chrono::minutes(10);

std::uint64_t Or(std::uint64_t lifetime, std::uint64_t otherwise) {
  return lifetime != 0 ? lifetime : otherwise;
}

template <class Kind>
typename DnsCacheTable<Kind>::Key MakeKey(const typename Kind::Key& text,
                                          const DnsCacheRequest& request) {
  return {{text.data(), text.size()}, std::is_same_v<Kind, Reverse> && request.decodePunycode};
}

}  // namespace

template <class Kind>
result_t DnsCache::CreateCaching(typename Kind::Resolver* resolver, typename Kind::Resolver** out) {
  if (!resolver) return eInvalidArgument;
  ObjectPtr<CachingResolver<Kind>> caching;
  const result_t result =
      Object<CachingResolver<Kind>>::CreateInstance(GetServiceLocator(), caching, this, resolver);
  *out = caching.relinquish();
  return result;
}

template <class Kind>
result_t DnsCache::InternalResolve(DnsCacheTable<Kind>& table, const typename Kind::Key& text,
                                   const DnsCacheRequest* given, typename Kind::Results* results) {
  Trace(tracer(), kTraceInfo) << "dnscache\t" << Kind::kCacheTrace << text;
  const DnsCacheRequest request = given ? *given : DnsCacheRequest();
  const DnsCacheSettings settings = CurrentSettings();
  const std::uint64_t lifetime =
      Or(std::max(settings.positiveTtl, settings.negativeTtl), kDefaults.positiveTtl);
  Trace(tracer(), kTraceInfo)
      << "dnscache\tInternalResolve FindEntryOrInsertTemporary with temporary TTL=" << lifetime;

  return Guarded(tracer(), nullptr, [&] {
    if (moves_.Take()) {
      forward_.Forget();
      reverse_.Forget();
    }
    typename DnsCacheTable<Kind>::EntryPtr in_progress;
    result_t result = table.FindEntryOrInsertTemporary(
        MakeKey<Kind>(text, request), request.maxResults, lifetime, results, &in_progress);
    TraceOutcome(result);
    if (result != eLocked) return result;
    result = table.Wait(
        in_progress,
        request.timeout != 0 ? std::chrono::milliseconds(request.timeout) : kLongestWait, results);
    TraceOutcome(result);
    return result;
  });
}

template <class Kind>
result_t DnsCache::Complete(DnsCacheTable<Kind>& table, const typename Kind::Key& text,
                            const DnsCacheRequest* given, const typename Kind::Results* results) {
  Trace(tracer(), kTraceInfo) << "dnscache\t" << (results ? "succeeded " : "failed ")
                              << Kind::kCacheTrace << text;
  const DnsCacheRequest request = given ? *given : DnsCacheRequest();
  const DnsCacheSettings settings = CurrentSettings();
  return Guarded(tracer(), nullptr, [&] {
    const auto key = MakeKey<Kind>(text, request);
    if (!results) return table.Fail(key, Or(settings.negativeTtl, kDefaults.negativeTtl));
    table.Succeed(key, request.maxResults, *results,
                  Or(settings.positiveTtl, kDefaults.positiveTtl));
  });
}

void DnsCache::TraceOutcome(result_t result) const {
  Trace(tracer(), kTraceInfo) << "dnscache\t"
                              << (result == sOk           ? "found in cache"
                                  : result == eNotMatched ? "not found in cache - query resolver"
                                  : result == eNotFound
                                      ? "found in cache - wasn`t resolved"
                                      : "found in cache - query is in progress - waiting");
}

result_t DnsCache::CreateCachingForwardResolver(IDnsForwardResolver* resolver,
                                                IDnsForwardResolver** out) {
  return CreateCaching<Forward>(resolver, out);
}

result_t DnsCache::CreateCachingReverseLookuper(IDnsReverseLookuper* lookuper,
                                                IDnsReverseLookuper** out) {
  return CreateCaching<Reverse>(lookuper, out);
}

result_t DnsCache::ClearCache() {
  forward_.Clear();
  reverse_.Clear();
  return sOk;
}

result_t DnsCache::SetSettings(const DnsCacheSettings* settings) {
  if (!settings) return eInvalidArgument;
  const std::lock_guard lock(settings_mutex_);
  settings_ = *settings;
  forward_.SetLimit(settings_.maxForwardEntries);
  reverse_.SetLimit(settings_.maxReverseEntries);
  return sOk;
}

result_t DnsCache::GetSettings(DnsCacheSettings* settings) {
  if (!settings) return eInvalidArgument;
  *settings = CurrentSettings();
  return sOk;
}

DnsCacheSettings DnsCache::CurrentSettings() {
  const std::lock_guard lock(settings_mutex_);
  return settings_;
}

result_t DnsCache::LookupForward(const wstring_t& name, const DnsCacheRequest* request,
                                 Forward::Results* addresses) {
  return InternalResolve(forward_, name, request, addresses);
}

result_t DnsCache::LookupReverse(const string_t& address, const DnsCacheRequest* request,
                                 Reverse::Results* names) {
  return InternalResolve(reverse_, address, request, names);
}

result_t DnsCache::ForwardFailed(const wstring_t& name, const DnsCacheRequest* request) {
  return Complete(forward_, name, request, nullptr);
}

result_t DnsCache::ReverseFailed(const string_t& address, const DnsCacheRequest* request) {
  return Complete(reverse_, address, request, nullptr);
}

result_t DnsCache::ForwardSucceeded(const wstring_t& name, const DnsCacheRequest* request,
                                    const Forward::Results& addresses) {
  return Complete(forward_, name, request, &addresses);
}

result_t DnsCache::ReverseSucceeded(const string_t& address, const DnsCacheRequest* request,
                                    const Reverse::Results& names) {
  return Complete(reverse_, address, request, &names);
}

}  // namespace network_services::dns_resolver
