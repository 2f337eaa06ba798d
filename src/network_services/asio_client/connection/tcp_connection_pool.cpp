#include "network_services/asio_client/connection/tcp_connection_pool.h"

#include <algorithm>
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
  for (const auto& [key, idle] : idle_) count += idle.connections.size();
  Trace(tracer_, kTraceInfo) << "Connection pool size " << count;
  Trace(tracer_, kTraceAlways) << "~TcpConnectionPool }";
}

std::shared_ptr<TcpSocket> TcpConnectionPool::TryAcquire(const ConnectionKey& key) {
  Trace(tracer_, kTraceInfo) << "-> TryAcquire " << key;
  const std::lock_guard guard(mutex_);
  const auto entry = idle_.find(key);
  if (entry == idle_.end()) return nullptr;

  auto& [connections, low_water] = entry->second;
  std::shared_ptr<TcpSocket> connection;
  while (!connection && !connections.empty()) {
    if (connections.back()->IsQuiet()) {
      connection = std::move(connections.back());
    } else {
      Trace(tracer_, kTraceInfo) << "connection is dropped (peer has sent or closed)";
    }
    connections.pop_back();
  }
  low_water = std::min(low_water, connections.size());
  if (connections.empty()) idle_.erase(entry);
  if (!connection) return nullptr;

  Trace(tracer_, kTraceAlways) << "Got connection from cache";
  connection->SetReusedFromPool();
  return connection;
}

void TcpConnectionPool::ReleaseConnection(std::shared_ptr<TcpSocket> connection) {
  ConnectionKey key = connection->GetPoolKey();
  Trace(tracer_, kTraceInfo) << "-> ReleaseConnection " << key;
  if (!connection->IsKeepAlive()) {
    Trace(tracer_, kTraceInfo) << "connection is dropped (keepalive == false)";
    return;
  }
  if (!connection->IsOpen()) {
    Trace(tracer_, kTraceInfo) << "connection is closed";
    return;
  }

  const std::lock_guard guard(mutex_);
  if (const auto entry = idle_.find(key); entry != idle_.end()) {
    entry->second.connections.push_back(std::move(connection));
  } else {
    idle_.emplace(std::move(key), IdleConnections{{std::move(connection)}});
  }
  if (!std::exchange(timer_armed_, true)) StartEpochInterval();
}

void TcpConnectionPool::StartEpochInterval() {
  Trace(tracer_, kTraceInfo) << "StartEpochInterval()";
  std::exchange(timer_, CancellationSource()).RequestStop();
  StartTimeoutTimer(*io_, stale_timeout_, timer_.GetToken(),
                    [pool = weak_from_this()](result_t result) {
                      if (Failed(result)) return;
                      if (const auto self = pool.lock()) self->FreeStaleConnections();
                    });
}

// Goes no further than the first entry that keeps a connection; those behind it wait their turn.
void TcpConnectionPool::FreeStaleConnections() {
  const std::lock_guard guard(mutex_);
  timer_armed_ = false;
  for (auto entry = idle_.begin(); entry != idle_.end(); entry = idle_.erase(entry)) {
    Trace(tracer_, kTraceInfo) << "FreeStaleConnections()";
    auto& [connections, low_water] = entry->second;
    connections.erase(connections.begin(), connections.begin() + low_water);
    low_water = connections.size();
    if (!connections.empty()) {
      Trace(tracer_, kTraceInfo) << "RestartTimer()";
      return StartEpochInterval();
    }
  }
}

}  // namespace network_casablanca
