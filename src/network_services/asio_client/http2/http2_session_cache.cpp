#include "network_services/asio_client/http2/http2_session_cache.h"

#include <algorithm>
#include <vector>

#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/timers.h"

namespace network_casablanca {

using namespace oxu;

namespace {

constexpr char kTag[] = "h2cache ";

struct Peer {
  const Http2Router& router;

  friend TraceStream& operator<<(TraceStream& stream, Peer peer) {
    return stream << peer.router.host() << ":" << peer.router.port();
  }
};

}  // namespace

Http2Lease& Http2Lease::operator=(Http2Lease other) noexcept {
  std::swap(cache_, other.cache_);
  std::swap(router_, other.router_);
  std::swap(busy_, other.busy_);
  return *this;
}

Http2Lease::~Http2Lease() {
  if (!router_) return;
  Guarded(cache_->tracer_, kTag, [&] { cache_->ReleaseHttp2Session(*router_); });
}

std::uint64_t Http2SessionCache::Entry::IdleMilliseconds() const {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - last_used).count();
}

Http2SessionCache::Http2SessionCache(TracerRef tracer, std::shared_ptr<IIoContextProvider> io,
                                     std::uint32_t read_chunk_size, std::uint64_t stale_timeout)
    : tracer_(tracer.get()),
      io_(std::move(io)),
      read_chunk_size_(read_chunk_size),
      stale_timeout_(stale_timeout) {
  Trace(tracer_, kTraceInfo) << "Http2SessionCache " << this << " connectionPoolStaleTimeout "
                             << stale_timeout;
}

Http2SessionCache::~Http2SessionCache() {
  Trace(tracer_, kTraceInfo) << kTag << "~Http2SessionCache " << this << "{";
  Guarded(tracer_, kTag, [&] {
    if (io_->IsOwnThread()) {
      ClearCache();
    } else {
      GetResult(RunOn(*io_, [this] { return ClearCache(); }));
    }
  });
  Trace(tracer_, kTraceInfo) << kTag << "~Http2SessionCache " << this << "}";
}

Http2Lease Http2SessionCache::GetHttp2Session(std::uint16_t port, string_view_t host,
                                              string_view_t identity, bool alone) {
  if (stopped_) {
    Trace(tracer_, kTraceInfo) << kTag << "Cant get http2 session: stopped";
    return {};
  }
  try {
    RemoveStaleConnections();
    Entry& entry = FindOrCreateEntry(port, host, identity, alone);
    entry.alone = alone;
    return Http2Lease(this, entry.router, /*busy=*/entry.use_count++ != 0);
  } catch (...) {
    Trace(tracer_, kTraceError) << "h2cache - exception on GetHttp2Session";
    throw;
  }
}

Http2SessionCache::Entry& Http2SessionCache::FindOrCreateEntry(std::uint16_t port,
                                                               string_view_t host,
                                                               string_view_t identity, bool alone) {
  for (Entry& entry : entries_) {
    const Http2Router& router = *entry.router;
    if (router.port() != port || router.host() != host || entry.identity != identity) continue;
    // One that has found no HTTP/2 is of use while it is held: it spares others the attempt.
    if (entry.closing || !router.TakesRequests()) continue;
    const std::int64_t most_users = alone || entry.alone ? 1 : router.GetMostStreams();
    if (entry.use_count >= most_users) continue;
    Trace(tracer_, kTraceInfo) << kTag << "return existing http2 connection for " << Peer{router}
                               << " useCount " << entry.use_count << " lastReleased "
                               << entry.IdleMilliseconds() << "ms";
    return entry;
  }
  Trace(tracer_, kTraceInfo) << kTag << "new http2 connection router for " << host << ":" << port;
  entries_.push_back({std::make_shared<Http2Router>(tracer_, io_, host, port, read_chunk_size_),
                      string_t(identity)});
  return entries_.back();
}

void Http2SessionCache::RetireSilent(const ip_endpoint_t& peer, Clock::time_point since) {
  for (const Entry& entry : entries_) {
    const auto& connection = entry.router->connection();
    if (connection && connection->GetRemoteEndpoint() == peer && connection->last_heard() < since) {
      entry.router->Retire();
    }
  }
  RemoveStaleConnections();
}

void Http2SessionCache::ReleaseHttp2Session(const Http2Router& router) {
  const auto entry = std::ranges::find_if(
      entries_, [&](const Entry& candidate) { return candidate.router.get() == &router; });
  if (entry == entries_.end()) return;
  --entry->use_count;
  if (Failed(router.status())) {
    Trace(tracer_, kTraceInfo) << kTag << "http2 router " << &router << " is not connected to "
                               << Peer{router} << " Should remove it";
  } else if (entry->use_count == 0) {
    entry->last_used = Clock::now();
    Trace(tracer_, kTraceInfo) << kTag << "no users left for http2 session " << Peer{router};
  } else {
    Trace(tracer_, kTraceInfo) << kTag << "http2 connection returned " << Peer{router}
                               << "; use count " << entry->use_count;
  }
  RemoveStaleConnections();
}

void Http2SessionCache::RemoveStaleConnections() {
  for (Entry& entry : entries_) {
    if (entry.use_count != 0 || entry.closing) continue;
    Http2Router& router = *entry.router;
    const std::uint64_t idle = entry.IdleMilliseconds();
    if (idle < stale_timeout_ && Succeeded(router.status()) && router.TakesRequests()) continue;
    Trace(tracer_, kTraceInfo) << kTag << "Remove stale connection for " << Peer{router} << " ("
                               << idle << " ms)";
    entry.closing = router.CloseHttp2Session();
  }
  entries_.remove_if([](const Entry& entry) { return entry.closing && entry.closing->is_done(); });
  const auto is_idle = [](const Entry& entry) { return entry.use_count == 0 && !entry.closing; };
  if (std::ranges::any_of(entries_, is_idle) && !std::exchange(timer_armed_, true)) StartTimer();
}

void Http2SessionCache::StartTimer() {
  StartTimeoutTimer(*io_, stale_timeout_, timer_.GetToken(), [this](result_t result) {
    if (Failed(result)) return;  // there may be no cache any more
    timer_armed_ = false;
    RemoveStaleConnections();
  });
}

Task<> Http2SessionCache::ClearCache() {
  Trace(tracer_, kTraceInfo) << kTag << "ClearCache";
  stopped_ = true;
  timer_.RequestStop();
  Trace(tracer_, kTraceInfo) << kTag << "ClearCache " << entries_.size();
  std::vector<Task<>> closes;
  for (const Entry& entry : std::exchange(entries_, {})) {
    Trace(tracer_, kTraceInfo) << kTag << (entry.closing ? " wait for" : "") << " async close "
                               << Peer{*entry.router};
    closes.push_back(entry.closing ? *entry.closing : entry.router->CloseHttp2Session());
  }
  for (const Task<>& close : closes) co_await close;
}

}  // namespace network_casablanca
