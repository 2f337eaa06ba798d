#include "dns_client/service/pplx_dns_client.h"

#include "dns_client/doh/sync_doh_resolver.h"
#include "dns_client/service/settings_json.h"
#include "dns_client/system/resolve_limit.h"
#include "dns_client/system/system_dns_resolver.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"

namespace dns_client {

using namespace oxu;

namespace {

constexpr char kTag[] = "dnsclnt\t";
constexpr std::uint32_t kResolveHostTimeoutMs = 6000;
constexpr std::string_view kDisableIpv6Flag = "DnsClient.Config.DisableIpv6";

ResolverParts MakeParts(IServiceLocator* locator, ITracer* tracer) {
  const std::shared_ptr<IIoContextProvider> io = CreateIoContextThreadPool(locator, u"dns");
  const auto udp =
      std::make_shared<AsyncDnsClientImpl>(tracer, io, CreateAsyncDnsClientCache(locator, tracer));
  return {ObjectPtr(tracer),
          io,
          std::make_shared<DnsServerListWatcher>(locator, tracer, udp),
          udp,
          DohResolverFactory(locator, tracer, io),
          CancellationSource()};
}

DnsResolveResult FilterByHostIpUsage(const DnsResolveResultWithMode& answer,
                                     const HostIpUsage& usage) {
  const std::uint8_t flags =
      answer.usedBlockingMode ? usage.ipUsageFlagsInBlockingMode : usage.ipUsageFlagsInNormalMode;
  DnsResolveResult filtered{{}, answer.result.ttl};
  for (const ip_t& address : answer.result.addresses) {
    if (flags & (address.family() == IpFamily::kIpv6 ? kUseIpv6 : kUseIpv4)) {
      filtered.addresses.push_back(address);
    }
  }
  return filtered;
}

// Begins on the caller's thread, so that an answer of the cache is there at once.
Task<DnsResolveResult> ResolveOverUdp(std::shared_ptr<AsyncDnsClientImpl> udp, string_t host,
                                      DnsServerSource servers, std::uint32_t cache_mode,
                                      CancellationToken token, CancellationSource client_stop,
                                      TimeLimit timeout, HostIpUsage usage) {
  const ResolveLimit limit(std::move(token), client_stop);
  const Task<DnsResolveResult> resolve =
      udp->ResolveAsync(host, std::move(servers), cache_mode, limit.GetToken(), timeout);
  DnsResolveResultWithMode answer;
  try {
    answer.result = co_await resolve;
  } catch (...) {
    limit.RaiseFailure();
  }
  co_return FilterByHostIpUsage(answer, usage);
}

Step<DnsResolveResult> ResolveWithBlockingCheck(const ResolverParts& parts,
                                                AsyncHostResolverConfigLogic& logic,
                                                const string_t& host, std::uint32_t cache_mode,
                                                CancellationToken token, TimeLimit timeout,
                                                const HostIpUsage& usage) {
  ResolveLimit limit(std::move(token), parts.stop);
  limit.StartTimer(*parts.io, parts.tracer, timeout);
  try {
    const DnsResolveResultWithMode answer =
        co_await logic.Resolve(host, cache_mode, limit.GetToken());
    co_return FilterByHostIpUsage(answer, usage);
  } catch (...) {
    limit.RaiseFailure();
  }
}

// Blocks until the task that `start` gives has ended.
template <class Start>
DnsResolveResult StartAndWait(IIoContextProvider& io, const Start& start) {
  if (io.IsOwnThread()) ThrowCheckResultFailed(eInvalidState);
  // What begins on another I/O thread would want to go on there, while that one waits here.
  return GetResult(CurrentIoScheduler() ? RunOn(io, start) : start());
}

}  // namespace

PplxDnsClient::PplxDnsClient(IServiceLocator* locator, IDnsSocketCallback* callback)
    : ObjectBase(locator), parts_(MakeParts(locator, tracer())) {
  if (callback) parts_.udp->SetSocketCallback(callback);
  GetInterface(locator, flags_);
  Trace(tracer(), kTraceInfo) << kTag << "PplxDnsClient " << this;
}

PplxDnsClient::~PplxDnsClient() {
  Trace(tracer(), kTraceInfo) << kTag << "~PplxDnsClient " << this;
  parts_.stop.RequestStop();
}

Task<DnsResolveResult> PplxDnsClient::ResolveAsync(string_view_t host, std::uint32_t cache_mode,
                                                   const CancellationToken& token,
                                                   TimeLimit timeout) {
  try {
    Trace(tracer(), kTraceInfo) << kTag << "-> ResolveAsync '" << host << "' "
                                << static_cast<std::int32_t>(cache_mode) << " with timeout "
                                << timeout.value_or(0) << "ms";
    std::unique_lock guard(mutex_);
    HostIpUsage usage = FindHostIpUsage(host);
    const std::shared_ptr<AsyncHostResolverConfigLogic> logic = logic_;
    guard.unlock();
    if (IsIpv6Disabled()) {
      usage.ipUsageFlagsInNormalMode &= kUseIpv4;
      usage.ipUsageFlagsInBlockingMode &= kUseIpv4;
    }

    if (!logic) {
      Trace(tracer(), kTraceInfo) << kTag << "No need to check blocking";
      return ResolveOverUdp(parts_.udp, string_t(host), parts_.watcher->GetSource(), cache_mode,
                            token, parts_.stop, timeout, std::move(usage));
    }
    return RunOn(*parts_.io, [parts = parts_, logic, name = string_t(host), cache_mode, token,
                              timeout, usage] {
      return ResolveWithBlockingCheck(parts, *logic, name, cache_mode, token, timeout, usage);
    });
  } catch (...) {
    return FailedTask<DnsResolveResult>(TraceCurrentException(tracer(), nullptr));
  }
}

Task<DnsResolveResult> PplxDnsClient::ResolveAsync(string_view_t host,
                                                   const CancellationToken& token,
                                                   TimeLimit timeout) {
  try {
    return ResolveWithSystemResolver(parts_.tracer, parts_.io, host, token, timeout);
  } catch (...) {
    return FailedTask<DnsResolveResult>(TraceCurrentException(tracer(), nullptr));
  }
}

result_t PplxDnsClient::ResolveHost(string_view_t host, vector_t<string_t>* addresses) {
  return ResolveSync(host, kUseCache, kResolveHostTimeoutMs, addresses, nullptr);
}

result_t PplxDnsClient::ResolveHostWithTimeout(string_view_t host, vector_t<string_t>* addresses,
                                               std::uint32_t timeout_ms) {
  return ResolveSync(host, kUseCache, timeout_ms, addresses, nullptr);
}

result_t PplxDnsClient::ResolveHostAddressTtlWithTimeout(string_view_t host,
                                                         std::uint32_t timeout_ms,
                                                         vector_t<string_t>* addresses,
                                                         std::uint32_t* ttl) {
  return ResolveSync(host, kSkipCacheLookup, timeout_ms, addresses, ttl);
}

result_t PplxDnsClient::ResolveHostOnDnsServersWithTimeout(string_view_t host,
                                                           range_t<const ip_t*> servers,
                                                           vector_t<ip_t>* addresses,
                                                           std::uint32_t timeout_ms) {
  return Guarded(tracer(), kTag, [&] {
    return ResolveHostOnDnsServersWithTimeout(host, ToDnsServerEndpoints(servers), addresses,
                                              timeout_ms);
  });
}

result_t PplxDnsClient::ResolveHostOnDnsServersWithTimeout(string_view_t host,
                                                           const DnsServers& servers,
                                                           vector_t<ip_t>* addresses,
                                                           std::uint32_t timeout_ms) {
  if (!addresses) return eInvalidArgument;
  return Guarded(tracer(), kTag, [&] {
    Trace(tracer(), kTraceInfo) << kTag << "-> ResolveHostOnDnsServersWithTimeout '" << host
                                << "'  timeout " << timeout_ms << "ms using custom dns servers";
    const auto resolve = [&] {
      return ResolveOverUdp(parts_.udp, string_t(host), Always(servers), kUseCache,
                            CancellationToken(), parts_.stop, timeout_ms, HostIpUsage());
    };
    *addresses = StartAndWait(*parts_.io, resolve).addresses;
  });
}

result_t PplxDnsClient::RefreshDnsServersList() {
  Trace(tracer(), kTraceInfo) << kTag << "-> RefreshDnsServersList ";
  return Guarded(tracer(), kTag, [&] { parts_.watcher->Refresh(); });
}

result_t PplxDnsClient::SetSettings(const ConstructParameters& settings) {
  return Guarded(tracer(), kTag, [&] {
    const string_t json = SettingsToJson(GetServiceLocator(), settings);
    Trace(tracer(), kTraceInfo) << kTag << "-> SetSettings " << json;
    ConstructParameters copy = settings;
    std::shared_ptr<AsyncHostResolverConfigLogic> logic;
    if (settings.enableDnsBlockingCheck && settings.configSettings) {
      logic = std::make_shared<AsyncHostResolverConfigLogic>(parts_, settings);
    }
    const std::lock_guard guard(mutex_);
    settings_ = std::move(copy);
    logic_.swap(logic);  // the former one may wait for requests as it ends: not under the lock
  });
}

result_t PplxDnsClient::GetSettings(ConstructParameters* settings) {
  if (!settings) return eInvalidArgument;
  return Guarded(tracer(), kTag, [&] {
    std::unique_lock guard(mutex_);
    *settings = settings_;
    guard.unlock();
    const string_t json = SettingsToJson(GetServiceLocator(), *settings);
    Trace(tracer(), kTraceInfo) << kTag << "-> GetSettings " << json;
  });
}

result_t PplxDnsClient::CreateSyncDohResolverFor(ISyncDohResolverFactory* owner,
                                                 const vector_t<DohServerEntry>& servers,
                                                 ISyncDohResolver** resolver) {
  if (!resolver) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] {
    *resolver = Object<SyncDohResolver>::New(
                    tracer(), parts_.io, parts_.doh, servers,
                    CreateAsyncDnsClientCache(GetServiceLocator(), tracer()), owner)
                    .relinquish();
  });
}

HostIpUsage PplxDnsClient::FindHostIpUsage(string_view_t host) {
  if (!settings_.configSettings) return {};
  for (const HostIpUsage& usage : settings_.configSettings->hostIpUsage) {
    if (text::EqualsIgnoreCaseAscii(usage.host, host)) return usage;
  }
  return {};
}

bool PplxDnsClient::IsIpv6Disabled() const {
  if (!flags_) return false;
  const auto flag = flags_->GetFlag(kDisableIpv6Flag.data(), kDisableIpv6Flag.size());
  if (!flag.has_value || !flag.value) return false;
  Trace(tracer(), kTraceDebug) << kTag << "ipv6 is disabled by feature flag";
  return true;
}

result_t PplxDnsClient::ResolveSync(string_view_t host, std::uint32_t cache_mode,
                                    std::uint32_t timeout_ms, vector_t<string_t>* addresses,
                                    std::uint32_t* ttl) {
  if (!addresses) return eInvalidArgument;
  return Guarded(tracer(), kTag, [&] {
    const DnsResolveResult result = StartAndWait(*parts_.io, [&] {
      return ResolveAsync(host, cache_mode, CancellationToken(), timeout_ms);
    });
    *addresses = ToString(result.addresses);
    if (ttl) *ttl = static_cast<std::uint32_t>(result.ttl);
  });
}

}  // namespace dns_client
