#include "dns_client/udp/async_dns_client_impl.h"

#include <algorithm>

#include "dns_client/system/address_list.h"
#include "dns_client/system/resolve_limit.h"
#include "dns_client/udp/single_dns_resolve.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace dns_client {

using namespace oxu;

namespace {

struct Query {
  std::unique_ptr<SingleDnsResolve> resolve;
  CancellationSource family;  // of all queries for the same kind of address
};

// Nothing for a query that has failed.
using QueryOutcome = std::optional<SingleResolveResult>;

Task<QueryOutcome> RunQuery(ObjectPtr<ITracer> tracer, Query query, DnsResolveStrategy strategy) {
  const Question& question = query.resolve->question();
  QueryOutcome outcome;
  try {
    outcome = co_await query.resolve->Run();
  } catch (...) {
    const std::string text = "'" + std::string(question.host) + "' single resolve task failed ";
    TraceCurrentException(tracer, text.c_str());
  }
  Trace(tracer, kTraceInfo) << "ResolveTask completed for " << question.host;
  if (outcome && strategy == DnsResolveStrategy::WaitFirstIp4AndIp6) {
    Trace(tracer, kTraceDebug) << "Cancel other " << question.family() << " dns requests";
    query.resolve.reset();  // a socket less for the stop to close
    query.family.RequestStop();
  }
  co_return outcome;
}

}  // namespace

DnsServers ToDnsServerEndpoints(range_t<const ip_t*> addresses) {
  DnsServers endpoints;
  for (const ip_t& address : addresses) endpoints.push_back({address, kDnsPort});
  return endpoints;
}

DnsServers ToDnsServerEndpoints(const vector_t<DnsServerAddress>& servers) {
  DnsServers endpoints;
  for (const DnsServerAddress& server : servers) {
    endpoints.push_back({ipv4_t{ntohl(server.address)}, server.port});
  }
  return endpoints;
}

DnsResolveResult MergeResolveResults(const SingleResolveResults& results) {
  DnsResolveResult merged;
  if (!results.empty()) merged.ttl = results.front().result.ttl;
  for (const SingleResolveResult& single : results) {
    for (const ip_t& address : single.result.addresses) {
      if (std::ranges::count(merged.addresses, address) == 0) merged.addresses.push_back(address);
    }
    merged.ttl = std::min(merged.ttl, single.result.ttl);
  }
  return merged;
}

std::optional<DnsResolveResult> ResolveNumericHost(string_view_t host) {
  ip_t address;
  if (host.empty() || Failed(ParseIpAddress(host, address))) return {};
  if (address == ip_t(ipv4_t()) || address == ip_t(ipv6_t())) return {};
  return DnsResolveResult{{address}, kEndlessTtl};
}

AsyncDnsClientImpl::AsyncDnsClientImpl(ITracer* tracer, std::shared_ptr<IIoContextProvider> io,
                                       ObjectPtr<IAsyncDnsClientCache> cache)
    : tracer_(MakePrefixTracer("dnsclnt", tracer)), io_(std::move(io)), cache_(std::move(cache)) {
  Trace(tracer_, kTraceInfo) << "AsyncDnsClientImpl " << this;
}

AsyncDnsClientImpl::~AsyncDnsClientImpl() {
  Trace(tracer_, kTraceInfo) << "~AsyncDnsClientImpl " << this;
}

void AsyncDnsClientImpl::SetSocketCallback(IDnsSocketCallback* callback) {
  socket_callback_ = ObjectPtr(callback);
  Trace(tracer_, kTraceInfo) << "AsyncDnsClientImpl " << this << " will use socket callback "
                             << callback;
}

Task<DnsResolveResult> AsyncDnsClientImpl::ResolveAsync(const string_t& host, DnsServers servers,
                                                        std::uint32_t cache_mode,
                                                        CancellationToken token,
                                                        TimeLimit timeout) {
  try {
    DnsResolveResult cached;
    if (cache_ && cache_mode != kSkipCacheLookup && cache_->GetFromCache(host, &cached)) {
      Trace(tracer_, kTraceInfo) << "ResolveAsync: got result '" << host << "' from cache "
                                 << AddressList(cached.addresses) << " with ttl " << cached.ttl
                                 << " sec";
      return ReadyTask(std::move(cached));
    }
    return RunOn(*io_, [self = shared_from_this(), host, servers = std::move(servers), token,
                        timeout] { return self->ResolveAndCache(host, servers, token, timeout); });
  } catch (...) {
    return FailedTask<DnsResolveResult>(TraceCurrentException(tracer_, nullptr));
  }
}

Step<DnsResolveResult> AsyncDnsClientImpl::ResolveAndCache(const string_t& host,
                                                           const DnsServers& servers,
                                                           CancellationToken token,
                                                           TimeLimit timeout) {
  const SingleResolveResults answers =
      co_await AsyncResolve(host, servers, token, DnsResolveStrategy::WaitFirstIp4AndIp6, timeout);
  DnsResolveResult merged = MergeResolveResults(answers);
  if (merged.addresses.empty()) {
    Trace(tracer_, kTraceError) << "No data received";
    ThrowCheckResultFailed(eNotFound);
  }
  Trace(tracer_, kTraceInfo) << "Resolve '" << host << "' completed. Merged ["
                             << AddressList(merged.addresses) << "] with ttl " << merged.ttl
                             << " sec";
  if (cache_) cache_->AddToCache(host, merged);
  co_return merged;
}

Step<SingleResolveResults> AsyncDnsClientImpl::AsyncResolve(const string_t& host,
                                                            const DnsServers& servers,
                                                            CancellationToken token,
                                                            DnsResolveStrategy strategy,
                                                            TimeLimit timeout) {
  Trace(tracer_, kTraceInfo) << "AsyncResolve impl: " << host << " servers " << servers.size()
                             << " with timeout " << timeout.value_or(0) << " dnsResolveStrategy "
                             << (strategy == DnsResolveStrategy::WaitAll ? "WaitAll"
                                                                         : "WaitFirstIp4AndIp6");
  if (token.IsStopRequested()) throw ResultCodeException(eCancelled);
  if (std::optional<DnsResolveResult> numeric = ResolveNumericHost(host)) {
    Trace(tracer_, kTraceInfo) << "ResolveAsync: input is numeric host " << host;
    SingleResolveResults results(1);
    results.front().result = std::move(*numeric);
    co_return results;
  }
  if (servers.empty()) throw ResultCodeException(eNotFound);

  ResolveLimit limit(std::move(token));
  limit.StartTimer(*io_, tracer_, timeout);
  try {
    co_return co_await AskServers(host, servers, limit.GetToken(), strategy);
  } catch (...) {
    limit.RaiseFailure();
  }
}

Step<SingleResolveResults> AsyncDnsClientImpl::AskServers(const string_t& host,
                                                          const DnsServers& servers,
                                                          CancellationToken token,
                                                          DnsResolveStrategy strategy) {
  Trace(tracer_, kTraceInfo) << "Going to resolve '" << host << "' on servers "
                             << AddressList(servers);
  // All sockets are made first: when one is refused, nothing has been sent.
  std::vector<Query> queries;
  queries.reserve(2 * servers.size());
  try {
    for (const QueryType type : {QueryType::kIpv4, QueryType::kIpv6}) {
      const auto question = std::make_shared<const Question>(tracer_.get(), host, type);
      const CancellationSource family(token);
      for (const ip_endpoint_t& server : servers) {
        queries.push_back(
            {std::make_unique<SingleDnsResolve>(tracer_.get(), *io_, question, server,
                                                family.GetToken(), socket_callback_.get()),
             family});
      }
    }
  } catch (...) {
    TraceCurrentException(tracer_, nullptr);
    throw;
  }

  std::vector<Task<QueryOutcome>> running;
  running.reserve(queries.size());
  for (Query& query : queries) running.push_back(RunQuery(tracer_, std::move(query), strategy));

  SingleResolveResults results;
  for (const Task<QueryOutcome>& query : running) {
    QueryOutcome outcome = co_await query;
    if (!outcome) continue;
    Trace(tracer_, kTraceInfo) << "Resolve '" << host << "' from " << outcome->server
                               << " is completed. Results ["
                               << AddressList(outcome->result.addresses) << "] with ttl "
                               << outcome->result.ttl << " sec";
    results.push_back(std::move(*outcome));
  }
  if (results.empty()) {
    Trace(tracer_, kTraceInfo) << "No data was received";
    ThrowCheckResultFailed(eNotFound);
  }
  co_return results;
}

}  // namespace dns_client
