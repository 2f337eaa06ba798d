/*
 * Finds a host's addresses from the nearest source that has them: local names, the cache, the
 * host's own text if it is an address, and last the DNS servers. ResolveAsync tries the first two
 * on the caller's thread and moves the rest to the I/O thread, where ResolveAndCache awaits
 * AsyncResolve and stores the merged answer. The count of network changes, shared with
 * ForgetAnswers, keeps answers from a former network out of the cache.
 */
#include "dns_client/udp/async_dns_client_impl.h"

#include <algorithm>

#include <boost/asio/post.hpp>

#include "dns_client/messages/address_list.h"
#include "dns_client/system/resolve_limit.h"
#include "dns_client/udp/dns_resolve_request.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "platform/resolver/hosts_file.h"

namespace dns_client {

using namespace oxu;

DnsServers ToDnsServerEndpoints(range_t<const ip_t*> addresses) {
  DnsServers endpoints;
  for (const ip_t& address : addresses) endpoints.push_back({address, kDnsPort});
  return endpoints;
}

DnsServers ToDnsServerEndpoints(const vector_t<DnsServerAddress>& servers) {
  DnsServers endpoints;
  for (const DnsServerAddress& server : servers) {
    // The address is stored in network byte order: the bytes 7F 00 00 01 become the number
    // 0x7F000001 on any machine. The port is taken as it is.
    endpoints.push_back({ipv4_t{ntohl(server.address)}, server.port});
  }
  return endpoints;
}

DnsServerSource Always(DnsServers servers) {
  // The closure owns the list and returns a copy at each call, so a change of network doesn't
  // alter these servers.
  return [servers = std::move(servers)] { return servers; };
}

DnsResolveResult MergeResolveResults(const SingleResolveResults& results) {
  DnsResolveResult merged;
  // The minimum starts from a real result, not from the default of an empty one: 300 and 30 give
  // 30.
  if (!results.empty()) merged.ttl = results.front().result.ttl;
  for (const SingleResolveResult& single : results) {
    for (const ip_t& address : single.result.addresses) {
      // Keeps the first place of an address: A, B and then B, C give A, B, C.
      if (std::ranges::count(merged.addresses, address) == 0) merged.addresses.push_back(address);
    }
    merged.ttl = std::min(merged.ttl, single.result.ttl);
  }
  return merged;
}

std::optional<DnsResolveResult> ResolveNumericHost(string_view_t host) {
  ip_t address;
  if (host.empty() || Failed(ParseIpAddress(host, address))) return {};
  // The unspecified addresses get no shortcut; AsyncResolve goes on to treat them as names.
  if (address == ip_t(ipv4_t()) || address == ip_t(ipv6_t())) return {};
  return DnsResolveResult{{address}, kEndlessTtl};
}

std::optional<DnsResolveResult> ResolveLocalName(string_view_t host) {
  std::vector<ip_t> addresses = platform::HostsFile::Get().Find(host);
  // Only when the hosts file has no entry, so one for localhost there takes precedence.
  if (addresses.empty() && platform::IsLocalhost(host)) {
    addresses = {ParseIpAddressOrThrow("127.0.0.1"), ParseIpAddressOrThrow("::1")};
  }
  if (addresses.empty()) return {};
  return DnsResolveResult{{addresses.begin(), addresses.end()}, 0};
}

AsyncDnsClientImpl::AsyncDnsClientImpl(ITracer* tracer, std::shared_ptr<IIoContextProvider> io,
                                       ObjectPtr<IAsyncDnsClientCache> cache)
    : tracer_(MakePrefixTracer("dnsclnt", tracer)),
      io_(std::move(io)),
      cache_(std::move(cache)),
      context_(std::make_shared<ResolveContext>(tracer_, io_)) {
  Trace(tracer_, kTraceInfo) << "AsyncDnsClientImpl " << this;
}

AsyncDnsClientImpl::~AsyncDnsClientImpl() {
  Trace(tracer_, kTraceInfo) << "~AsyncDnsClientImpl " << this;
  // The context has to end on the I/O thread, but the client may end on another, so its reference
  // goes into a handler there. Requests under way hold references of their own. Posting may raise,
  // which a destructor must not let out.
  Guarded(tracer_, nullptr,
          [this] { boost::asio::post(io_->GetIoContext(), [context = std::move(context_)] {}); });
}

void AsyncDnsClientImpl::SetSocketCallback(IDnsSocketCallback* callback) {
  // A plain field that requests read on the I/O thread without a lock.
  context_->callback = ObjectPtr(callback);
  Trace(tracer_, kTraceInfo) << "AsyncDnsClientImpl " << this << " will use socket callback "
                             << callback;
}

Task<DnsResolveResult> AsyncDnsClientImpl::ResolveAsync(const string_t& host,
                                                        DnsServerSource servers,
                                                        std::uint32_t cache_mode,
                                                        CancellationToken token,
                                                        TimeLimit timeout) {
  try {
    if (std::optional<DnsResolveResult> local = ResolveLocalName(host)) {
      Trace(tracer_, kTraceInfo) << "ResolveAsync: '" << host << "' is a local name for "
                                 << AddressList(local->addresses);
      return ReadyTask(std::move(*local));
    }
    // Has to come before the cache is read, or an answer from the former network could be
    // returned.
    servers();  // when they have become others, the cache is cleared
    DnsResolveResult cached;
    // The mode skips only the reading; the new answer is still stored.
    if (cache_ && cache_mode != kSkipCacheLookup && cache_->GetFromCache(host, &cached)) {
      Trace(tracer_, kTraceInfo) << "ResolveAsync: got result '" << host << "' from cache "
                                 << AddressList(cached.addresses) << " with ttl " << cached.ttl
                                 << " sec";
      return ReadyTask(std::move(cached));
    }
    // The closure keeps the client alive and owns the host and the source, which ResolveAndCache
    // takes only by reference. The client must therefore be held by a shared_ptr.
    return RunOn(*io_, [self = shared_from_this(), host, servers = std::move(servers), token,
                        timeout] { return self->ResolveAndCache(host, servers, token, timeout); });
  } catch (...) {
    return FailedTask<DnsResolveResult>(TraceCurrentException(tracer_, nullptr));
  }
}

Step<DnsResolveResult> AsyncDnsClientImpl::ResolveAndCache(const string_t& host,
                                                           const DnsServerSource& servers,
                                                           CancellationToken token,
                                                           TimeLimit timeout) {
  // Read before the first wait, so that a change at any time during the resolve shows below.
  const std::uint32_t network = networks_;
  DnsResolveResult merged = co_await AsyncResolve(host, servers, token, timeout);
  // A server may have answered without any address; that is a failure and isn't cached.
  if (merged.addresses.empty()) {
    Trace(tracer_, kTraceError) << "No data received";
    ThrowCheckResultFailed(eNotFound);
  }
  Trace(tracer_, kTraceInfo) << "Resolve '" << host << "' completed. Merged ["
                             << AddressList(merged.addresses) << "] with ttl " << merged.ttl
                             << " sec";
  if (cache_) {
    cache_->AddToCache(host, merged);
    // Compared after adding, not before: if the count went from 3 to 4 earlier, the clearing here
    // removes the answer, and if it changes later, ForgetAnswers clears the cache itself. The
    // caller gets the answer in both cases.
    if (networks_ != network) cache_->ClearCache();
  }
  co_return merged;
}

void AsyncDnsClientImpl::ForgetAnswers() {
  // Counts before it clears. The other way round, a resolve could add its old answer after the
  // clearing and still find the count unchanged.
  ++networks_;
  if (cache_) cache_->ClearCache();
}

Step<DnsResolveResult> AsyncDnsClientImpl::AsyncResolve(const string_t& host,
                                                        const DnsServerSource& servers,
                                                        CancellationToken token,
                                                        TimeLimit timeout) {
  // Only for the trace; the request gets the source itself and can ask it again.
  const DnsServers first = servers();
  Trace(tracer_, kTraceInfo) << "AsyncResolve impl: " << host << " servers " << first.size()
                             << " with timeout " << timeout.value_or(0);
  // Ahead of the numeric host, so a stopped token fails that too.
  if (token.IsStopRequested()) throw ResultCodeException(eCancelled);
  if (std::optional<DnsResolveResult> numeric = ResolveNumericHost(host)) {
    Trace(tracer_, kTraceInfo) << "ResolveAsync: input is numeric host " << host;
    co_return std::move(*numeric);
  }

  ResolveLimit limit(std::move(token));
  limit.StartTimer(*io_, tracer_, timeout);
  try {
    Trace(tracer_, kTraceInfo) << "Going to resolve '" << host << "' on servers "
                               << AddressList(first);
    DnsResolveRequest request(context_, host, servers, limit.GetToken());
    const SingleResolveResults results = co_await request.Run();
    for (const SingleResolveResult& single : results) {
      Trace(tracer_, kTraceInfo) << "Resolve '" << host << "' from " << single.server
                                 << " is completed. Results ["
                                 << AddressList(single.result.addresses) << "] with ttl "
                                 << single.result.ttl << " sec";
    }
    // Run returns nothing when all servers have failed, but also when the token has stopped. The
    // error raised here passes through the handler below, which turns it into eCancelled if the
    // caller was the one who stopped.
    if (results.empty()) {
      Trace(tracer_, kTraceInfo) << "No data was received";
      ThrowCheckResultFailed(eNotFound);
    }
    co_return MergeResolveResults(results);
  } catch (...) {
    limit.RaiseFailure();
  }
}

}  // namespace dns_client
