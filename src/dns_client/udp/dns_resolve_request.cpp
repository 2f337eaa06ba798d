#include "dns_client/udp/dns_resolve_request.h"

#include "dns_client/system/address_list.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/timers.h"

namespace dns_client {

using namespace oxu;

namespace {

// Between the times that a query is sent. After the last it is only waited for.
constexpr std::uint64_t kPausesMs[] = {1000, 2000, 4000};

// How long those who have the answer for one family wait for the other's.
constexpr std::uint64_t kPatienceMs = 2000;

}  // namespace

DnsResolveRequest::DnsResolveRequest(ObjectPtr<ITracer> tracer,
                                     std::shared_ptr<IIoContextProvider> io, string_view_t host,
                                     const DnsServers& servers, const CancellationToken& token,
                                     DnsResolveStrategy strategy, IDnsSocketCallback* callback)
    : tracer_(std::move(tracer)),
      io_(std::move(io)),
      strategy_(strategy),
      families_{CancellationSource(token), CancellationSource(token)} {
  queries_.reserve(2 * servers.size());
  for (const QueryType type : {QueryType::kIpv4, QueryType::kIpv6}) {
    const auto question = std::make_shared<const Question>(tracer_.get(), host, type);
    const CancellationToken family = families_[static_cast<int>(type)].GetToken();
    for (const ip_endpoint_t& server : servers) {
      queries_.push_back(std::make_unique<SingleDnsResolve>(tracer_.get(), *io_, question, server,
                                                            family, callback));
    }
  }
}

Step<SingleResolveResults> DnsResolveRequest::Run() {
  std::vector<Task<Outcome>> running;
  running.reserve(queries_.size());
  for (std::size_t index = 0; index < queries_.size(); ++index) running.push_back(RunQuery(index));
  RepeatQueries();

  SingleResolveResults results;
  for (const Task<Outcome>& query : running) {
    Outcome outcome = co_await query;
    if (outcome) results.push_back(std::move(*outcome));
  }
  patience_.reset();
  over_.RequestStop();
  co_return results;
}

Task<DnsResolveRequest::Outcome> DnsResolveRequest::RunQuery(std::size_t index) {
  const auto self = shared_from_this();
  const std::shared_ptr<const Question> question = queries_[index]->question();
  Outcome outcome;
  try {
    outcome = co_await queries_[index]->Run();
  } catch (...) {
    const std::string text = "'" + std::string(question->host) + "' single resolve task failed ";
    TraceCurrentException(tracer_, text.c_str());
  }
  queries_[index].reset();
  Trace(tracer_, kTraceInfo) << "ResolveTask completed for " << question->host;
  if (outcome) OnAnswer(*question);
  co_return outcome;
}

void DnsResolveRequest::OnAnswer(const Question& question) {
  const int family = static_cast<int>(question.type);
  if (strategy_ == DnsResolveStrategy::WaitFirstIp4AndIp6) {
    Trace(tracer_, kTraceDebug) << "Cancel other " << question.family() << " dns requests";
    families_[family].RequestStop();
  }
  if (!patience_) patience_.emplace(*io_, tracer_, families_[1 - family], kPatienceMs);
}

// With the same id and from the same port: a late answer to the first is as good.
Task<> DnsResolveRequest::RepeatQueries() {
  const auto self = shared_from_this();
  for (const std::uint64_t pause : kPausesMs) {
    const result_t slept = co_await SleepUntil(*io_, Deadline(pause), over_.GetToken());
    if (Failed(slept)) co_return;
    for (const auto& query : queries_) {
      if (query) query->SendAgain();
    }
  }
}

}  // namespace dns_client
