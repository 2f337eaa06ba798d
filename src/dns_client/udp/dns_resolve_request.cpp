#include "dns_client/udp/dns_resolve_request.h"

#include <algorithm>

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

// How long a resolve may keep its descriptors when others wait for them: three datagrams have been
// sent by then.
constexpr std::uint64_t kUndisturbedMs = 4000;

// For how many seconds the answers for one family are good without the other's.
constexpr std::uint64_t kHalfAnswerTtl = 30;

}  // namespace

DnsResolveRequest::DnsResolveRequest(ObjectPtr<ITracer> tracer,
                                     std::shared_ptr<IIoContextProvider> io, string_view_t host,
                                     DnsServerSource servers, const CancellationToken& token,
                                     DnsResolveStrategy strategy, IDnsSocketCallback* callback)
    : tracer_(std::move(tracer)),
      io_(std::move(io)),
      servers_(std::move(servers)),
      strategy_(strategy),
      callback_(callback),
      questions_{std::make_shared<const Question>(tracer_.get(), host, QueryType::kIpv4),
                 std::make_shared<const Question>(tracer_.get(), host, QueryType::kIpv6)},
      families_{CancellationSource(token), CancellationSource(token)},
      due_(kUndisturbedMs) {
  MakeQueries();
}

Step<SingleResolveResults> DnsResolveRequest::Run() {
  RunNewQueries();
  RepeatQueries();
  SingleResolveResults results;
  for (std::size_t index = 0; index < running_.size(); ++index) {
    Branch<Outcome> query = std::move(running_[index]);  // there may be more meanwhile
    Outcome outcome = co_await query;
    if (outcome) results.push_back(std::move(*outcome));
  }
  if (!answered_[0] || !answered_[1]) {
    for (SingleResolveResult& single : results) {
      single.result.ttl = std::min(single.result.ttl, kHalfAnswerTtl);
    }
  }
  patience_.reset();
  over_.RequestStop();
  co_return results;
}

bool DnsResolveRequest::GiveWay() {
  if (gave_way_ || due_.RemainingMilliseconds() != 0) return false;
  gave_way_ = true;
  for (const CancellationSource& family : families_) family.RequestStop();
  return true;
}

// For the servers that haven't been asked yet.
void DnsResolveRequest::MakeQueries() {
  DnsServers added;
  for (const ip_endpoint_t& server : servers_()) {
    if (std::ranges::count(asked_, server) == 0) added.push_back(server);
  }
  for (const auto& question : questions_) {
    const CancellationSource& family = families_[static_cast<int>(question->type)];
    if (family.IsStopRequested()) continue;
    for (const ip_endpoint_t& server : added) {
      queries_.push_back(std::make_unique<SingleDnsResolve>(tracer_.get(), *io_, question, server,
                                                            family.GetToken(), callback_.get()));
    }
  }
  for (const ip_endpoint_t& server : added) asked_.push_back(server);
}

void DnsResolveRequest::RunNewQueries() {
  while (running_.size() < queries_.size()) running_.push_back(RunQuery(running_.size()));
}

Branch<DnsResolveRequest::Outcome> DnsResolveRequest::RunQuery(std::size_t index) {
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
  answered_[family] = true;
  if (strategy_ == DnsResolveStrategy::WaitFirstIp4AndIp6) {
    Trace(tracer_, kTraceDebug) << "Cancel other " << question.family() << " dns requests";
    families_[family].RequestStop();
  }
  if (!patience_) patience_.emplace(*io_, tracer_, families_[1 - family], kPatienceMs);
}

// With the same id and from the same port: a late answer to the first is as good. Servers that are
// new since then are asked for the first time.
Branch<> DnsResolveRequest::RepeatQueries() {
  const auto self = shared_from_this();
  for (const std::uint64_t pause : kPausesMs) {
    const result_t slept = co_await SleepUntil(*io_, Deadline(pause), over_.GetToken());
    if (Failed(slept)) co_return;
    for (const auto& query : queries_) {
      if (query) query->SendAgain();
    }
    Guarded(tracer_, nullptr, [this] { MakeQueries(); });
    RunNewQueries();
  }
}

}  // namespace dns_client
