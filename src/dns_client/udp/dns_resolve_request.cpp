#include "dns_client/udp/dns_resolve_request.h"

#include <algorithm>
#include <bit>

#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"

namespace dns_client {

using namespace oxu;

namespace {

// After the first, second, fourth... of these, what hasn't been answered is sent again.
constexpr std::uint64_t kPeriodMs = 500;
// A server that says nothing for so long isn't waited for alone.
constexpr std::uint32_t kSilentPeriods = 2;
// The same for one that has said that there is no address of one family, and nothing of the other.
constexpr std::uint32_t kHalfSilentPeriods = 10;
// For so long the addresses of one family wait for the other's.
constexpr std::uint32_t kPatientPeriods = 4;

// How long a resolve may keep its descriptors when others wait for them.
constexpr std::uint64_t kUndisturbedMs = 4000;

// For how many seconds the answer for one family is good without the other's.
constexpr std::uint64_t kHalfAnswerTtl = 30;

}  // namespace

// One that has been asked.
struct DnsResolveRequest::Server {
  Server(const ip_endpoint_t& endpoint, const CancellationSource& over)
      : address(endpoint), stop(over.GetToken()) {}

  bool IsPending() const { return queries[0] || queries[1]; }
  bool IsSilent() const {
    return periods >= (answers[0] || answers[1] ? kHalfSilentPeriods : kSilentPeriods);
  }
  bool HasFailed() const { return !IsPending() && !HasAnswered(); }
  bool HasAnswered() const {
    const auto has_addresses = [](const auto& answer) {
      return answer && !answer->result.addresses.empty();
    };
    // Some say "no such name" for the IPv6 address of a name that has none.
    return std::ranges::any_of(answers, has_addresses) || (answers[0] && answers[1]) ||
           (answers[0] && answers[0]->no_such_name);
  }

  const ip_endpoint_t address;
  const CancellationSource stop;
  // Both by QueryType.
  std::shared_ptr<SingleDnsResolve> queries[2];  // null once they have ended
  std::optional<SingleResolveResult> answers[2];
  std::uint32_t periods = 0;  // since it was asked
};

DnsResolveRequest::DnsResolveRequest(ObjectPtr<ITracer> tracer,
                                     std::shared_ptr<IIoContextProvider> io, string_view_t host,
                                     DnsServerSource servers, const CancellationToken& token,
                                     IDnsSocketCallback* callback)
    : tracer_(std::move(tracer)),
      io_(std::move(io)),
      servers_(std::move(servers)),
      callback_(callback),
      questions_{std::make_shared<const Question>(tracer_.get(), host, QueryType::kIpv4),
                 std::make_shared<const Question>(tracer_.get(), host, QueryType::kIpv6)},
      over_(token),
      due_(kUndisturbedMs),
      period_(kPeriodMs),
      news_(over_.GetToken()) {}

bool DnsResolveRequest::AskNextServer() {
  const DnsServers servers = servers_();
  const auto next = std::ranges::find_if(servers, [&](const ip_endpoint_t& server) {
    return std::ranges::count(asked_, server, &Server::address) == 0;
  });
  if (next == servers.end()) return true;

  if (!UdpSocket::HasRoomFor(std::size(questions_))) {
    // It takes those of a former server, whose turn then comes again.
    const auto former = std::ranges::find_if(asked_, &Server::IsPending);
    if (former == asked_.end()) return false;
    (*former)->stop.RequestStop();
    asked_.erase(former);
  }
  const auto server = std::make_shared<Server>(*next, over_);
  try {
    // All sockets first: when the host forbids one, nothing may have been sent.
    for (const auto& question : questions_) {
      server->queries[static_cast<int>(question->type)] = std::make_shared<SingleDnsResolve>(
          tracer_.get(), *io_, question, *next, server->stop.GetToken(), callback_.get());
    }
  } catch (...) {
    if (ResultOf(std::current_exception()) == eInsufficientResources) return false;
    TraceCurrentException(tracer_, nullptr);
    throw;
  }
  asked_.push_back(server);
  period_ = Deadline(kPeriodMs);
  for (std::size_t family = 0; family < std::size(questions_); ++family) RunQuery(server, family);
  // Without a way to it, nothing has been sent.
  return server->HasFailed() ? AskNextServer() : true;
}

Step<SingleResolveResults> DnsResolveRequest::Run() {
  const ScopeGuard ended([this] { over_.RequestStop(); });
  std::shared_ptr<Server> server;
  while (!(server = FindAnswer())) {
    if (over_.IsStopRequested()) co_return {};
    const bool next_is_due =
        asked_.empty() || asked_.back()->HasFailed() || asked_.back()->IsSilent();
    const bool asked = !next_is_due || AskNextServer();
    const bool all_failed = std::ranges::all_of(asked_, &Server::HasFailed);
    if (asked && all_failed) co_return {};
    co_await Wait();
  }

  // The others would only tell something else.
  for (const auto& other : asked_) {
    if (other != server) other->stop.RequestStop();
  }
  asked_ = {server};
  period_ = Deadline(kPeriodMs);
  for (std::uint32_t periods = 0; server->IsPending() && periods < kPatientPeriods;) {
    if (over_.IsStopRequested()) break;
    const bool over = co_await Wait();
    periods += over;
  }

  SingleResolveResults results;
  const bool half = !server->answers[0] || !server->answers[1];
  for (std::optional<SingleResolveResult>& answer : server->answers) {
    if (!answer) continue;
    if (half) answer->result.ttl = std::min(answer->result.ttl, kHalfAnswerTtl);
    results.push_back(std::move(*answer));
  }
  co_return results;
}

bool DnsResolveRequest::GiveWay() {
  if (gave_way_ || due_.RemainingMilliseconds() != 0) return false;
  gave_way_ = true;
  return over_.RequestStop();
}

Branch<> DnsResolveRequest::RunQuery(std::shared_ptr<Server> server, std::size_t family) {
  const auto self = shared_from_this();
  const std::shared_ptr<SingleDnsResolve> query = server->queries[family];
  const string_t& host = questions_[family]->host;
  try {
    server->answers[family] = co_await query->Run();
  } catch (...) {
    const std::string text = "'" + std::string(host) + "' single resolve task failed ";
    TraceCurrentException(tracer_, text.c_str());
  }
  Trace(tracer_, kTraceInfo) << "ResolveTask completed for " << host;
  server->queries[family].reset();
  news_.RequestStop();
}

std::shared_ptr<DnsResolveRequest::Server> DnsResolveRequest::FindAnswer() const {
  const auto found = std::ranges::find_if(asked_, &Server::HasAnswered);
  return found == asked_.end() ? nullptr : *found;
}

Step<bool> DnsResolveRequest::Wait() {
  const result_t slept = co_await SleepUntil(*io_, period_, news_.GetToken());
  news_ = CancellationSource(over_.GetToken());
  if (Failed(slept)) co_return false;
  period_ = Deadline(kPeriodMs);
  for (const auto& server : asked_) {
    if (!std::has_single_bit(++server->periods)) continue;
    for (const auto& query : server->queries) {
      if (query) query->SendAgain();
    }
  }
  co_return true;
}

}  // namespace dns_client
