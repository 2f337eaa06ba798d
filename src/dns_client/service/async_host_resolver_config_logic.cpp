#include "dns_client/service/async_host_resolver_config_logic.h"

#include <algorithm>

#include "oxu/runtime/trace/boundary.h"

namespace dns_client {

using namespace oxu;

namespace {

constexpr char kConfigLogicTag[] = "dnsclnt\t";

// Leaves out the texts that are none.
vector_t<ip_t> ToAddresses(const vector_t<string_t>& texts) {
  vector_t<ip_t> addresses;
  for (const string_t& text : texts) {
    ip_t address;
    if (Succeeded(ParseIpAddress(text, address)) && !address.empty()) addresses.push_back(address);
  }
  return addresses;
}

}  // namespace

AsyncHostResolverConfigLogic::AsyncHostResolverConfigLogic(ResolverParts parts,
                                                           const ConstructParameters& settings,
                                                           std::function<Time()> now)
    : parts_(std::move(parts)), config_(*settings.configSettings), now_(std::move(now)) {
  vector_t<string_t> white_list = config_.ipWhiteList;
  white_list.push_back(settings.whiteListedIpForCheckBlocking);
  white_list_ = ToAddresses(white_list);

  for (const DnsServerInfo& server : config_.dnsServerInfo) {
    ip_endpoint_t endpoint;
    if (IsDohAddress(server.dnsAddress)) {
      doh_servers_.push_back({server.dnsAddress});
    } else if (Succeeded(ParseIpEndpoint(server.dnsAddress, endpoint)) &&
               endpoint.family() == IpFamily::kIpv4) {
      udp_servers_.push_back({endpoint.address(), endpoint.port() ? endpoint.port() : kDnsPort});
    } else {
      Trace(parts_.tracer, kTraceWarning)
          << kConfigLogicTag << "Unusable DNS server " << server.dnsAddress;
    }
  }
}

Step<DnsResolveResultWithMode> AsyncHostResolverConfigLogic::Resolve(const string_t& host,
                                                                     std::uint32_t cache_mode,
                                                                     CancellationToken token) {
  const TimeLimit none;
  DnsResolveResultWithMode answer;
  if (!ResolveLocalName(host)) answer.usedBlockingMode = co_await IsBlockingDetected(token);
  if (answer.usedBlockingMode) {
    Trace(parts_.tracer, kTraceInfo) << kConfigLogicTag << "Blocking detected";
    answer.result = co_await GetAlternative().Resolve(host, cache_mode, token, none);
    if (answer.result.addresses.empty()) throw ResultCodeException(eNotFound);
    co_return answer;
  }

  try {
    const Task<DnsResolveResult> resolve =
        parts_.udp->ResolveAsync(host, parts_.watcher->GetSource(), cache_mode, token, none);
    answer.result = co_await resolve;
  } catch (...) {
    TraceCurrentException(parts_.tracer, kConfigLogicTag);
  }
  if (!UpdateDnsResolveResult(answer.result, host)) throw ResultCodeException(eNotFound);
  co_return answer;
}

Step<bool> AsyncHostResolverConfigLogic::IsBlockingDetected(CancellationToken token) {
  Trace(parts_.tracer, kTraceInfo) << kConfigLogicTag << "IsBlockingDetected task";
  const bool has_servers = !doh_servers_.empty() || !udp_servers_.empty();
  if (config_.hostName.empty() || white_list_.empty() || !has_servers) co_return false;
  // Looking at the servers shows whether it is still the same network.
  Guarded(parts_.tracer, kConfigLogicTag, [&] { parts_.watcher->GetDnsServers(); });
  const std::uint32_t network = parts_.udp->networks();
  const bool moved = std::exchange(verdict_network_, network) != network;
  if (moved && alternative_) alternative_->ForgetAnswers();
  if (moved || now_() >= verdict_expires_) verdict_ = RunCheck();
  const Task<bool> verdict = UntilStopped(verdict_, token);
  co_return co_await verdict;
}

// It runs on when the resolve that began it gives up: the next one will want the verdict.
Task<bool> AsyncHostResolverConfigLogic::RunCheck() {
  const auto self = shared_from_this();
  verdict_expires_ = Time::max();
  bool blocked = true;
  try {
    const DnsServerSource servers = parts_.watcher->GetSource();
    const TimeLimit limit = kCheckTimeoutMs;
    const DnsResolveResult answer =
        co_await parts_.udp->AsyncResolve(config_.hostName, servers, parts_.stop.GetToken(), limit);
    blocked = std::ranges::find_first_of(answer.addresses, white_list_) == answer.addresses.end();
  } catch (...) {
    TraceCurrentException(parts_.tracer, kConfigLogicTag);
  }
  Trace(parts_.tracer, kTraceNotable)
      << kConfigLogicTag << "Blocking check of '" << config_.hostName << "': blocked " << blocked;
  verdict_expires_ = now_() + kVerdictLifetime;
  co_return blocked;
}

// Whoever forges the system's answers can forge all that come over UDP, and sooner than HTTPS
// brings the true ones: so the two never race.
ProxyMultiDohClient& AsyncHostResolverConfigLogic::GetAlternative() {
  if (alternative_) return *alternative_;
  AlternativeResolvers resolvers;
  for (const DohServerEntry& server : doh_servers_) resolvers.push_back(parts_.doh.Create(server));
  if (resolvers.empty()) {
    for (const ip_endpoint_t& server : udp_servers_) {
      resolvers.push_back(std::make_shared<ProxyUdpDnsClient>(parts_.udp, server));
    }
  }
  return alternative_.emplace(parts_.tracer.get(), parts_.io, std::move(resolvers),
                              CreateAsyncDnsClientCache(nullptr, parts_.tracer.get()));
}

bool AsyncHostResolverConfigLogic::UpdateDnsResolveResult(DnsResolveResult& result,
                                                          string_view_t host) const {
  Trace(parts_.tracer, kTraceInfo) << kConfigLogicTag << "UpdateDnsResolveResult for host " << host;
  for (const DnsRecord& record : config_.staticDnsResolveTable) {
    if (!text::EqualsIgnoreCaseAscii(record.hostName, host)) continue;
    result = {ToAddresses(record.ipList), config_.staticDnsResolveTableRecordsTtl};
    break;
  }
  return !result.addresses.empty();
}

}  // namespace dns_client
