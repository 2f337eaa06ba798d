#include "dns_client/udp/dns_resolve_request.h"

#include <algorithm>
#include <bit>

#include "oxu/runtime/trace/boundary.h"

namespace dns_client {

using namespace oxu;

namespace {

// After the first, second, fourth... of these, what hasn't been answered is sent again.
constexpr std::uint64_t kPeriodMs = 500;
// A server that says nothing for so long isn't waited for alone.
constexpr std::uint32_t kSilentPeriods = 2;
// For so long it may still say something that counts. One that has said that there is no address of
// one family, and nothing of the other, is waited for alone until then.
constexpr std::uint32_t kLatePeriods = 10;
// For so long the addresses of one family wait for the other's.
constexpr std::uint32_t kPatientPeriods = 4;
// How often a server that fails is asked, as the system does.
constexpr int kMostTries = 2;
// How long the first server's turn is put off while the process has no descriptors.
constexpr std::uint64_t kDescriptorPauseMs = 10;

// For how many seconds an answer is good that isn't the first server's, or that is one for a single
// family.
constexpr std::uint64_t kDoubtfulTtl = 30;

}  // namespace

struct DnsResolveRequest::Server {
  bool IsPending() const { return std::ranges::any_of(queries, &SingleDnsResolve::is_pending); }
  bool IsSilent() const {
    const bool has_begun = queries[0]->answer() || queries[1]->answer();
    return IsPending() && periods >= (has_begun ? kLatePeriods : kSilentPeriods);
  }
  bool HasFailed() const { return !IsPending() && !HasAnswered(); }
  bool HasAddresses() const {
    return std::ranges::any_of(queries, [](const auto& query) {
      return query->answer() && !query->answer()->result.addresses.empty();
    });
  }
  bool HasAnswered() const {
    const auto &ipv4 = queries[0]->answer(), &ipv6 = queries[1]->answer();
    // Some say "no such name" for the IPv6 address of a name that has none.
    return HasAddresses() || (ipv4 && (ipv6 || ipv4->no_such_name));
  }

  const ip_endpoint_t address;
  std::shared_ptr<SingleDnsResolve> queries[2];  // by QueryType
  std::uint32_t periods = 0;                     // since it was asked
};

DnsResolveRequest::DnsResolveRequest(std::shared_ptr<ResolveContext> context, string_view_t host,
                                     DnsServerSource servers, CancellationToken token)
    : context_(std::move(context)),
      host_(host),
      servers_(std::move(servers)),
      token_(std::move(token)),
      period_(kPeriodMs),
      news_(token_) {}

Step<SingleResolveResults> DnsResolveRequest::Run() {
  std::uint32_t patience = kPatientPeriods;
  const Server* server = nullptr;
  while (server = FindWordThatCounts(), !token_.IsStopRequested()) {
    if (server && (!server->IsPending() || patience == 0)) break;
    const bool next_is_due =
        !server && (asked_.empty() || asked_.back()->HasFailed() || asked_.back()->IsSilent());
    if (next_is_due && AskNextServer() && std::ranges::all_of(asked_, &Server::HasFailed)) break;
    const bool period_is_over = co_await Wait();
    if (server) patience -= period_is_over;
  }

  SingleResolveResults results;
  if (server) {
    const auto& [ipv4, ipv6] = server->queries;
    const bool is_doubtful =
        server->address != asked_.front()->address || !ipv4->answer() || !ipv6->answer();
    for (const auto& query : server->queries) {
      if (!query->answer()) continue;
      results.push_back(*query->answer());
      std::uint64_t& ttl = results.back().result.ttl;
      if (is_doubtful) ttl = std::min(ttl, kDoubtfulTtl);
    }
  }
  co_return results;
}

auto DnsResolveRequest::FindWordThatCounts() const -> const Server* {
  bool is_final = true;  // no former server may still say something else
  for (const auto& server : asked_) {
    if (server->HasAddresses() || (server->HasAnswered() && is_final)) return server.get();
    if (server->IsPending() && server->periods < kLatePeriods) is_final = false;
  }
  return nullptr;
}

bool DnsResolveRequest::AskNextServer() {
  const auto tries = [&](const ip_endpoint_t& server) {
    int count = 0;
    for (const auto& asked : asked_) {
      if (asked->address == server) count += asked->HasFailed() ? 1 : kMostTries;
    }
    return count;
  };
  const DnsServers servers = servers_();
  const auto next = std::ranges::min_element(servers, {}, tries);
  if (next == servers.end() || tries(*next) >= kMostTries) return true;

  const auto server = std::make_shared<Server>(*next);
  try {
    // All sockets first: when the host forbids one, nothing may have been sent.
    for (const QueryType type : {QueryType::kIpv4, QueryType::kIpv6}) {
      const auto socket = context_->sockets.Get(*context_->io, *next);
      const auto query = std::make_shared<SingleDnsResolve>(
          context_->tracer.get(), host_, type, socket, [this] { news_.RequestStop(); });
      if (context_->callback && socket->CountListeners() == 0) {  // it is new
        const DnsSocketInfo info{.socket = socket->descriptor()};
        const result_t verdict = context_->callback->OnSocketCreated(&info);
        if (Failed(verdict)) ThrowCheckResultFailed(verdict);
        Trace(context_->tracer, kTraceDebug)
            << "SingleDnsResolve " << query.get() << " socket callback was called";
      }
      socket->Add(query);
      server->queries[static_cast<int>(type)] = query;
    }
  } catch (...) {
    if (ResultOf(std::current_exception()) == eInsufficientResources) return false;
    TraceCurrentException(context_->tracer, nullptr);
    throw;
  }
  asked_.push_back(server);
  period_ = Deadline(kPeriodMs);
  for (const auto& query : server->queries) query->Send();
  // Without a way to it, nothing has been sent.
  return !server->HasFailed() || AskNextServer();
}

Step<bool> DnsResolveRequest::Wait() {
  const Deadline soon(kDescriptorPauseMs);
  const result_t slept =
      co_await SleepUntil(*context_->io, asked_.empty() ? soon : period_, news_.GetToken());
  news_ = CancellationSource(token_);
  if (Failed(slept)) co_return false;
  period_ = Deadline(kPeriodMs);
  for (const auto& server : asked_) {
    if (!std::has_single_bit(++server->periods)) continue;
    for (const auto& query : server->queries) {
      if (query->is_pending()) query->Send();
    }
  }
  co_return true;
}

}  // namespace dns_client
