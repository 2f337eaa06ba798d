/*
 * Passes calls on to the host's cache and translates on the way: addresses between text and binary
 * form, times between seconds and milliseconds. Each call is traced before and after, and the
 * host's result code goes back to the caller unchanged. In AddToCache and GetFromCache the work
 * runs inside Guarded, which turns an exception into a result code.
 */
#include "dns_client/cache/external_dns_client_cache_adapter.h"

namespace dns_client {

using namespace oxu;

namespace {
constexpr char kExternalCacheTag[] = "dnsclnt\text cache\t";
}

ExternalDnsClientCacheAdapter::ExternalDnsClientCacheAdapter(
    ITracer* tracer, ObjectPtr<IExternalDnsClientCache> external)
    : tracer_(tracer), external_(std::move(external)) {
  Trace(tracer_, kTraceInfo) << kExternalCacheTag << "Using external cache " << external_.get();
}

ExternalDnsClientCacheAdapter::~ExternalDnsClientCacheAdapter() {
  Trace(tracer_, kTraceDebug) << kExternalCacheTag << "~ExternalDnsClientCacheAdapter";
}

result_t ExternalDnsClientCacheAdapter::AddToCache(const string_t& host,
                                                   const AddressTexts& addresses,
                                                   std::uint32_t ttl) {
  return Guarded(tracer_, "dnsclnt\t", [&] {
    vector_t<ip_t> parsed;
    for (const string_t& text : addresses) {
      // A text that is no address is left out without an error. Of three texts with one
      // unreadable, the host gets two addresses, while the trace below still says three.
      if (ip_t address; Succeeded(ParseIpAddress(text, address))) parsed.push_back(address);
    }
    // For example, 50 days are 4,320,000 seconds; their 4,320,000,000 ms wrap to 25,032,704, about
    // seven hours.
    const std::uint32_t ttl_ms = ttl * 1000;  // beyond 49 days it wraps, to a shorter time
    Trace(tracer_, kTraceDebug) << kExternalCacheTag << "->AddToCache " << host << " "
                                << addresses.size() << " ips with ttl " << ttl_ms;
    // Called even when no text could be parsed; the host then gets an empty list.
    const result_t result = external_->AddToCache(host, parsed, ttl_ms);
    Trace(tracer_, kTraceDebug) << kExternalCacheTag << "AddToCache returned "
                                << ResultCodeWithText{result};
    return result;
  });
}

result_t ExternalDnsClientCacheAdapter::GetFromCache(const string_t& host, AddressTexts* addresses,
                                                     std::uint64_t* remaining) {
  return Guarded(tracer_, "dnsclnt\t", [&] {
    Trace(tracer_, kTraceDebug) << kExternalCacheTag << "->GetFromCache " << host;
    vector_t<ip_t> found;
    std::uint32_t ttl_ms = 0;
    const result_t result = external_->GetFromCache(host, &found, &ttl_ms);
    Trace(tracer_, kTraceDebug) << kExternalCacheTag << "GetFromCache returned "
                                << ResultCodeWithText{result} << " " << found.size()
                                << " ips with ttl " << ttl_ms;
    // Only sOk fills the outputs. After any other code, a success code included, both keep what
    // the caller had in them, so the code has to be looked at before they are used. The time is
    // rounded down: 2500 ms give 2 seconds.
    if (result == sOk) {
      *addresses = ToString(found);
      *remaining = ttl_ms / 1000;
    }
    return result;
  });
}

result_t ExternalDnsClientCacheAdapter::ClearCache() {
  Trace(tracer_, kTraceInfo) << kExternalCacheTag << "->ClearCache";
  // Without Guarded, unlike the two calls above; there is nothing to convert, and the host's code
  // is the result.
  const result_t result = external_->ClearCache();
  Trace(tracer_, kTraceDebug) << kExternalCacheTag << "ClearCache returned "
                              << ResultCodeWithText{result};
  return result;
}

}  // namespace dns_client
