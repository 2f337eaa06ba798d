/*
 * Finds the addresses of a request's server or proxy by trying one source after another. Resolve
 * runs Ask and turns whatever it raises into a cancellation or a code for the kind of host. Ask
 * goes from the custom resolver to the system's for proxies, or to the host's DNS client, which
 * may fall back to the system. Such a fallback is noted in fallback_host_, and OnResponse or
 * OnFailure later carries it into the cache that the client's requests share.
 */
#include "network_services/asio_client/client/host_resolution.h"

#include <oxu/network_services/http/http_errors.h>

#include "network_services/asio_client/client/client_services.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_casablanca {

using namespace oxu;
using dns_client::DnsResolveResult;

namespace {

constexpr std::uint64_t kDefaultTimeout = 3000;

constexpr result_t FailureFor(bool is_proxy) {
  return is_proxy ? network_services::eCouldntResolveProxy : network_services::eCouldntResolveHost;
}

}  // namespace

HostResolution::HostResolution(ClientServices& client, ITracer* tracer, CancellationToken stop,
                               std::optional<std::uint64_t> connect_timeout)
    : client_(client), tracer_(tracer), stop_(std::move(stop)) {
  // A limit above 3000 is halved, which leaves time for a fallback and for connecting: 10000 gives
  // 5000, while 3000 stays as it is. Without a limit the DNS client gets kDefaultTimeout.
  if (connect_timeout) timeout_ = *connect_timeout / (*connect_timeout > kDefaultTimeout ? 2 : 1);

  switch (client.settings.dnsResolverSelector) {
    case DnsResolverSelector::kObtainedFromServiceLocator:
      Trace(tracer_, kTraceInfo) << "ObtainedFromServiceLocator is set";
      // Returning here leaves system_ empty, and that is how Ask and MayFallBack know that the
      // system's resolver is ruled out, even for proxies.
      if (client.dns_client) return;
      ThrowCheckFailedWithMessage(
          "DnsResolverSelector::ObtainedFromServiceLocator is set but no dns client is available");
    case DnsResolverSelector::kDefault:
      if (client.dns_client) break;
      Trace(tracer_, kTraceWarning)
          << "Cant find IDnsResolver implementation. Will use system dns resolver";
      break;
    default:
      Trace(tracer_, kTraceInfo) << "UseOnlySystemDnsResolver is set";
  }
  // The default selector gets here even with a DNS client at hand, since proxies and fallbacks
  // need the system's resolver.
  system_.emplace(tracer_, client.io, stop_);
}

// The host is taken by value because the coroutine must own it: the steps below hold references to
// this copy while they are suspended.
Step<DnsResolveResult> HostResolution::Resolve(string_t host, bool is_proxy) {
  try {
    co_return co_await Ask(host, is_proxy);
  } catch (...) {
    TraceCurrentException(tracer_, nullptr);
  }
  ThrowCheckResultFailed(stop_.IsStopRequested() ? eCancelled : FailureFor(is_proxy));
}

Step<DnsResolveResult> HostResolution::Ask(const string_t& host, bool is_proxy) {
  const auto& custom = client_.settings.customDnsResolver;
  ip_t address;
  if (custom && Failed(ParseIpAddress(host, address))) {  // it may know only names
    Trace(tracer_, kTraceInfo) << "Using custom dns resolver " << custom.get();
    // An exception from the custom resolver ends the whole lookup. Only an empty answer leads on
    // to the others.
    const auto asked = custom->ResolveAsync(host, dns_client::kUseCache, stop_, timeout_);
    DnsResolveResult answer = co_await UntilStopped(asked, stop_);
    if (!answer.addresses.empty()) {
      Trace(tracer_, kTraceInfo) << "Custom dns resolver returned " << answer.addresses.size();
      co_return answer;
    }
    Trace(tracer_, kTraceInfo)
        << "Custom dns resolver didnt manage to resolve host. Trying to resolve '" << host
        << "' for him.";
  }

  if (system_ && is_proxy) {
    Trace(tracer_, kTraceInfo) << "Using system dns resolver for proxy";
    co_return co_await AskSystem(host);
  }
  if (client_.dns_client) co_return co_await AskDnsClient(host);
  // The flag counts here even under kUseOnlySystemDnsResolver, but not for the proxies handled
  // above.
  if (!MayFallBack()) {
    ThrowCheckResultFailedWithMessage(FailureFor(is_proxy),
                                      "DisableFallbackToSystemDnsResolver is set");
  }
  Trace(tracer_, kTraceInfo) << "Using system dns resolver, dns client is not awailable";
  co_return co_await AskSystem(host);
}

Step<DnsResolveResult> HostResolution::AskDnsClient(const string_t& host) {
  Trace(tracer_, kTraceInfo) << "Using dns client";
  // An earlier lookup, as before a redirect, may have left a host here that this one's outcome
  // says nothing about.
  fallback_host_.reset();
  if (MayFallBack() && client_.fallback_cache.Contains(host)) {
    Trace(tracer_, kTraceInfo) << "Using cached fallback to system resolver for " << host;
    co_return co_await FallBack(host);
  }

  try {
    const auto asked = client_.dns_client->ResolveAsync(host, dns_client::kUseCache, stop_,
                                                        timeout_ ? *timeout_ : kDefaultTimeout);
    DnsResolveResult answer = co_await UntilStopped(asked, stop_);
    Trace(tracer_, kTraceInfo) << "ResolveAsync finished";
    // Where no fallback is allowed an empty answer is final, and goes up as it is rather than as
    // an error.
    if (!answer.addresses.empty() || !MayFallBack()) co_return answer;
    Trace(tracer_, kTraceWarning) << "Using system dns client as fallback on empty result";
  } catch (...) {
    // A handler can't contain co_await, so it only decides whether to go on, and the fallback
    // starts after it.
    if (!MayFallBack() || stop_.IsStopRequested()) throw;
    TraceCurrentException(tracer_, nullptr);
    Trace(tracer_, kTraceInfo) << "Using system dns resolver as fallback";
  }
  co_return co_await FallBack(host);
}

// This dereferences system_ unchecked, so each path to it must have tested that first, in Ask or
// through MayFallBack.
Step<DnsResolveResult> HostResolution::AskSystem(const string_t& host) {
  co_return co_await system_->ResolveAsync(host);
}

// Not a coroutine: the host is noted at once, before it is known whether the system can resolve
// it.
Step<DnsResolveResult> HostResolution::FallBack(const string_t& host) {
  fallback_host_ = host;
  return AskSystem(host);
}

bool HostResolution::MayFallBack() const {
  return system_ && !client_.HasFlag(http::kDisableFallbackToSystemDnsResolver);
}

// Deliver calls this whatever the HTTP status, since any answer means that the address led
// somewhere.
void HostResolution::OnResponse() {
  if (!fallback_host_) return;
  Trace(tracer_, kTraceInfo) << "fallback to system resolver was used successfully for "
                             << *fallback_host_;
  client_.fallback_cache.Add(*fallback_host_);
}

// Without its entry the host goes to the DNS client first again.
void HostResolution::OnFailure() {
  if (!fallback_host_) return;
  Trace(tracer_, kTraceDebug) << "system resolve failed. clearing fallback cache for "
                              << *fallback_host_;
  client_.fallback_cache.Remove(*fallback_host_);
}

}  // namespace network_casablanca
