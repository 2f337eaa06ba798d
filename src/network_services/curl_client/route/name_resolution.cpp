#include "network_services/curl_client/route/name_resolution.h"

#include <oxu/runtime/get_interface.h>

#include "network_services/curl_client/engine/curl_url.h"
#include "network_services/http/headers.h"
#include "network_services/http/result_codes.h"
#include "network_services/http/thread_pool_context.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/task.h"

namespace network_services::http_client {

using namespace oxu;
using dns_client::DnsResolveResult;

namespace {

IpFamily FamilyOfLiteral(const std::string& host) {
  if (host.find(':') != host.npos) return IpFamily::kIpv6;
  ipv4_t address;
  return Succeeded(network::ParseIpv4Endpoint(host, address)) ? IpFamily::kIpv4 : IpFamily::kNone;
}

}  // namespace

void ResolverSet::SetDnsResolver(dns_client::IHostResolver2* resolver, bool asynchronous) {
  dns = ObjectPtr(resolver);
  async_client.reset();
  async_fallback.reset();
  if (resolver && asynchronous && Succeeded(QueryInterface(resolver, async_client))) {
    async_fallback = QueryInterfaceOrThrow<dns_client::ISystemDnsResolver>(resolver);
  }
}

bool NameResolution::PerformDnsResolve(Target target, const CancellationToken& token,
                                       const std::function<void()>& done) {
  target_ = std::move(target);
  addresses_.clear();
  needs_no_addresses_ = fallback_used_ = left_to_libcurl_ = false;
  const std::string& host = target_.host;

  const IpFamily literal = FamilyOfLiteral(host);
  if (literal == IpFamily::kIpv4) {
    needs_no_addresses_ = true;
    return true;
  }
  if (cache_.Contains(target_.url_host)) {
    log_(kTraceInfo) << ": using fallback system resolver";
    return true;
  }
  if (literal == IpFamily::kIpv6) {
    log_(kTraceInfo) << " host " << host << " is ipv6 address. not performing resolve";
    return true;
  }

  const bool asynchronous = resolvers_.async_client && !resolvers_.custom;
  const bool ours = (resolvers_.dns || resolvers_.custom) &&
                    (!target_.is_proxy || resolvers_.use_dns_client_for_proxy);
  if (!ours) {
    log_(kTraceInfo) << " Dns resolve is not performed. Using system resolver.";
    // Unlike a lookup on this thread, libcurl's can be cancelled and has a time limit.
    if (!asynchronous) return needs_no_addresses_ = left_to_libcurl_ = true;
    fallback_used_ = true;
    Await(resolvers_.async_fallback->ResolveAsync(host, token, target_.timeout_ms), token, done);
    return false;
  }
  if (asynchronous) {
    log_(kTraceInfo) << " using async dns client";
    Await(resolvers_.async_client->ResolveAsync(host, dns_client::kUseCache, token,
                                                target_.timeout_ms),
          token, done);
    return false;
  }
  ResolveDomainName();
  return true;
}

void NameResolution::Await(const Task<DnsResolveResult>& lookup, const CancellationToken& token,
                           const std::function<void()>& done) {
  WhenEnded(UntilStopped(lookup, token), [this, done](const Task<DnsResolveResult>& ended) {
    Guarded(log_.tracer(), kTag, [&] { TakeAddresses(GetResult(ended)); });
    done();
  });
}

void NameResolution::ResolveDomainName() {
  const result_t result = Guarded(log_.tracer(), kTag, [&] {
    return resolvers_.custom ? AskCustomResolver() : AskDnsResolver();
  });
  if (Failed(result)) addresses_.clear();
  if (addresses_.empty()) {
    log_(kTraceWarning) << " Host " << target_.host
                        << " is not resolved (default resolver will be used): "
                        << HttpsResultCodeWithText(result);
  } else {
    log_(kTraceDebug) << " Host " << target_.host << " is resolved: [ " << addresses_ << " ]";
  }
}

result_t NameResolution::AskCustomResolver() {
  log_(kTraceDebug) << " Using m_customDnsResolver " << resolvers_.custom.get();
  DnsResolveResult answer;
  const ScopedPoolWait waiting(ScopedPoolWait::For::kServer);
  const result_t result =
      resolvers_.custom->ResolveDomainName(target_.host, target_.timeout_ms, &answer);
  log_(kTraceDebug) << " ResolveDomainName returned " << HttpsResultCodeWithText(result) << ": "
                    << answer.addresses.size();
  if (result == sFalse && resolvers_.dns) {
    log_(kTraceDebug) << " ResolveDomainName returned sFalse. Using dnsResolver";
    return AskDnsResolver();
  }
  if (result == sOk) TakeAddresses(answer);
  return result;
}

result_t NameResolution::AskDnsResolver() {
  const ScopedPoolWait waiting(ScopedPoolWait::For::kServer);
  return resolvers_.dns->ResolveHostWithTimeout(target_.host, &addresses_, target_.timeout_ms);
}

void NameResolution::TakeAddresses(const DnsResolveResult& answer) {
  for (const ip_t& address : answer.addresses) {
    if (address.empty()) continue;
    addresses_.push_back(ToString(address));
    log_(kTraceDebug) << " ResolveDomainName: add " << address;
  }
}

std::string NameResolution::OnStopDnsResolve() {
  if (needs_no_addresses_) return {};
  if (!addresses_.empty()) {
    std::string entry = target_.host + ":" + std::to_string(target_.port) + ":";
    for (const string_t& address : addresses_) entry += Bracketed(ToView(address)) + ",";
    log_(kTraceInfo) << " CURLOPT_RESOLVE " << entry;
    return entry;
  }

  const result_t failure = target_.is_proxy ? eCouldntResolveProxy : eCouldntResolveHost;
  if (fallback_used_) ThrowCheckResultFailedWithMessage(failure, "fallbackToSystemResolverWasUsed");
  if (resolvers_.disable_fallback && (!target_.is_proxy || resolvers_.use_dns_client_for_proxy)) {
    ThrowCheckResultFailedWithMessage(failure, "m_disableFallbackToSystemDnsResolver is set");
  }
  if (HasHostEnded()) ThrowCheckResultFailedWithMessage(failure, "the host has ended");
  fallback_used_ = left_to_libcurl_ = true;
  log_(kTraceInfo) << ": using system resolver";
  return {};
}

// The DNS client has then ended the lookup. The system's resolver may wait for the same silent
// servers, and nothing would end that.
bool NameResolution::HasHostEnded() const {
  ObjectPtr<dns_client::IHostResolver2> dns;
  return resolvers_.dns && Failed(oxu::GetInterface(&locator_, dns));
}

void NameResolution::OnRequestFinished(result_t result) {
  if (!fallback_used_) return;
  if (Failed(result)) {
    log_(kTraceDebug) << " resolve failed. clearing fallback cache for " << target_.url_host;
    cache_.Remove(target_.url_host);
  } else {
    log_(kTraceInfo) << " fallback to system resolver was used successfully for "
                     << target_.url_host;
    cache_.Add(target_.url_host);
  }
}

}  // namespace network_services::http_client
