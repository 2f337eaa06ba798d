/*
 * Asks several servers for a host at once, behind one cache. ProxyMultiDohClient::Resolve tries
 * the sources that need no server first, then AskAll starts one RunInRace for each resolver. These
 * runners share a Race, which holds the host, the best answer so far, the last failure and the
 * source that stops them all. Only an answer with addresses goes into the cache. ProxyUdpDnsClient
 * is a single server of the kind that can take part.
 */
#include "dns_client/alternative/alternative_resolver.h"

#include "dns_client/system/resolve_limit.h"

namespace dns_client {

using namespace oxu;

namespace {

struct Race {
  explicit Race(string_view_t name, const CancellationToken& token) : host(name), over(token) {}

  const string_t host;
  const CancellationSource over;
  std::optional<DnsResolveResult> answer;
  std::exception_ptr failure;
};

// Lets no exception out, so that AskAll can wait for the runners one after another. The pointers
// come by value, as the coroutine needs both after it has been suspended.
Task<> RunInRace(std::shared_ptr<IAlternativeResolver> resolver, std::shared_ptr<Race> race) {
  try {
    DnsResolveResult answer = co_await resolver->Resolve(race->host, race->over.GetToken());
    // An empty answer gives way to a later one, but one with addresses stays. If the first server
    // knows none and the second sends two, those two win, and what a third sends is dropped.
    if (!race->answer || race->answer->addresses.empty()) race->answer = std::move(answer);
    if (!race->answer->addresses.empty()) race->over.RequestStop();
  } catch (...) {
    // A runner that was stopped because another has won may end here too. That does no harm, since
    // the failure is read only when there is no answer.
    race->failure = std::current_exception();
  }
}

}  // namespace

Step<DnsResolveResult> ProxyUdpDnsClient::Resolve(const string_t& host, CancellationToken token) {
  const TimeLimit none;
  return client_->AsyncResolve(host, server_, token, none);
}

ProxyMultiDohClient::ProxyMultiDohClient(ITracer* tracer, std::shared_ptr<IIoContextProvider> io,
                                         AlternativeResolvers resolvers,
                                         ObjectPtr<IAsyncDnsClientCache> cache)
    : tracer_(tracer),
      io_(std::move(io)),
      resolvers_(std::move(resolvers)),
      cache_(std::move(cache)) {}

Step<DnsResolveResult> ProxyMultiDohClient::Resolve(const string_t& host, std::uint32_t cache_mode,
                                                    CancellationToken token, TimeLimit timeout) {
  // This comes first, so without servers even a numeric host raises eNotFound.
  if (resolvers_.empty()) ThrowCheckResultFailed(eNotFound);
  if (std::optional<DnsResolveResult> numeric = ResolveNumericHost(host)) co_return *numeric;
  if (std::optional<DnsResolveResult> local = ResolveLocalName(host)) co_return *local;
  DnsResolveResult result;
  // The mode skips only this lookup; the new answer is still offered to the cache below.
  if (cache_mode != kSkipCacheLookup && cache_->GetFromCache(host, &result)) co_return result;

  ResolveLimit limit(std::move(token));
  limit.StartTimer(*io_, tracer_, timeout);
  try {
    result = co_await AskAll(host, limit.GetToken());
  } catch (...) {
    limit.RaiseFailure();
  }
  if (!result.addresses.empty()) cache_->AddToCache(host, result);
  co_return result;
}

Step<DnsResolveResult> ProxyMultiDohClient::AskAll(const string_t& host, CancellationToken token) {
  const auto race = std::make_shared<Race>(host, token);
  std::vector<Task<>> running;
  for (const auto& resolver : resolvers_) running.push_back(RunInRace(resolver, race));
  for (const Task<>& runner : running) co_await runner;
  // Without an answer each runner has failed, so there is a failure to raise: Resolve has made
  // sure that at least one ran.
  if (!race->answer) std::rethrow_exception(race->failure);
  co_return std::move(*race->answer);
}

}  // namespace dns_client
