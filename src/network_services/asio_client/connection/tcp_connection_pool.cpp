/*
 * Keeps idle connections by key and hands out the newest first: ReleaseConnection adds at the end
 * of a key's list, and TryAcquire takes from there. A one-shot timer sweeps out those that have
 * been silent too long. The first release arms it, and each sweep arms it again while connections
 * are left, so an empty pool has no timer running after its last sweep.
 */
#include "network_services/asio_client/connection/tcp_connection_pool.h"

#include <iterator>
#include <utility>

#include "network_services/socket/trace_prefix.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/threading/io_context/timers.h"

namespace network_casablanca {

using namespace oxu;

TcpConnectionPool::TcpConnectionPool(TracerRef tracer, std::shared_ptr<IIoContextProvider> io,
                                     std::uint64_t stale_timeout)
    : tracer_(MakePrefixTracer(network_services::MakeObjectTracePrefix("conn", this), tracer)),
      io_(std::move(io)),
      stale_timeout_(stale_timeout) {}

TcpConnectionPool::~TcpConnectionPool() {
  Trace(tracer_, kTraceAlways) << "~TcpConnectionPool {";
  timer_.RequestStop();
  std::size_t count = 0;
  for (const auto& [key, connections] : idle_) count += connections.size();
  Trace(tracer_, kTraceInfo) << "Connection pool size " << count;
  Trace(tracer_, kTraceAlways) << "~TcpConnectionPool }";
}

std::shared_ptr<TcpSocket> TcpConnectionPool::TryAcquire(const ConnectionKey& key) {
  Trace(tracer_, kTraceInfo) << "-> TryAcquire " << key;
  const auto entry = idle_.find(key);
  if (entry == idle_.end()) return nullptr;

  auto& connections = entry->second;
  std::shared_ptr<TcpSocket> connection;
  // Goes from the newest to the oldest and drops what isn't quiet. If the two newest of three have
  // been closed by the peer, both go and the oldest is returned. Those older than the one found
  // aren't looked at.
  while (!connection && !connections.empty()) {
    if (connections.back()->IsQuiet()) {
      connection = std::move(connections.back());
    } else {
      Trace(tracer_, kTraceInfo) << "connection is dropped (peer has sent or closed)";
    }
    connections.pop_back();
  }
  // FreeStaleConnections takes an empty map to mean that no connection is left, so no empty list
  // may stay.
  if (connections.empty()) idle_.erase(entry);
  if (connection) Trace(tracer_, kTraceAlways) << "Got connection from cache";
  return connection;
}

void TcpConnectionPool::ReleaseConnection(std::shared_ptr<TcpSocket> connection, bool keep_alive) {
  const ConnectionKey& key = connection->GetPoolKey();
  Trace(tracer_, kTraceInfo) << "-> ReleaseConnection " << key;
  if (!keep_alive) {
    Trace(tracer_, kTraceInfo) << "connection is dropped (keepalive == false)";
    return;
  }
  if (!connection->IsOpen()) {
    Trace(tracer_, kTraceInfo) << "connection is closed";
    return;
  }
  idle_[key].push_back(std::move(connection));
  if (!timer_armed_) StartEpochInterval();
}

void TcpConnectionPool::DropSilent(std::chrono::steady_clock::time_point since,
                                   const ip_endpoint_t* peer) {
  for (auto entry = idle_.begin(); entry != idle_.end();) {
    auto& [key, connections] = *entry;
    if (!peer || key.endpoint == *peer) {
      std::erase_if(connections, [&](const auto& idle) { return idle->last_heard() < since; });
    }
    // Erasing makes `entry` invalid, so the loop goes on from the iterator that erase returns.
    entry = connections.empty() ? idle_.erase(entry) : std::next(entry);
  }
}

void TcpConnectionPool::StartEpochInterval() {
  Trace(tracer_, kTraceInfo) << "StartEpochInterval()";
  timer_armed_ = true;
  // The callback holds the pool weakly; a shared pointer would keep it alive until the interval
  // ended.
  StartTimeoutTimer(*io_, stale_timeout_, timer_.GetToken(),
                    [pool = weak_from_this()](result_t result) {
                      if (Failed(result)) return;
                      if (const auto self = pool.lock()) self->FreeStaleConnections();
                    });
}

void TcpConnectionPool::FreeStaleConnections() {
  Trace(tracer_, kTraceInfo) << "FreeStaleConnections()";
  // The timer has fired. If this stayed set when the pool is empty, the next release wouldn't arm
  // a new one.
  timer_armed_ = false;
  // Silence counts, not the time of release. With an interval of 30 s, a connection last heard 1 s
  // after the timer was armed survives the sweep at 30 s and goes at 60 s.
  DropSilent(std::chrono::steady_clock::now() - std::chrono::milliseconds(stale_timeout_));
  if (idle_.empty()) return;
  Trace(tracer_, kTraceInfo) << "RestartTimer()";
  StartEpochInterval();
}

}  // namespace network_casablanca
