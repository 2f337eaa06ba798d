// The idle connections of a client. One that stays idle for a whole interval is closed.
//
// It has no limit. What a peer has sent unasked would pass for the next answer, so a connection on
// which anything has come meanwhile is dropped, when it would be handed out. Until then, or until
// its interval is over, one that the peer has closed stays open here. The peer may still close one
// that is handed out.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "network_services/asio_client/connection/tcp_socket.h"

namespace network_casablanca {

// Held by std::shared_ptr, and used on the I/O thread.
class TcpConnectionPool : public std::enable_shared_from_this<TcpConnectionPool> {
 public:
  // The interval is in milliseconds.
  TcpConnectionPool(oxu::TracerRef tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                    std::uint64_t stale_timeout);
  ~TcpConnectionPool();

  // The one that was released last, or null.
  std::shared_ptr<TcpSocket> TryAcquire(const ConnectionKey& key);
  // Keeps it when it is open and to be kept alive.
  void ReleaseConnection(std::shared_ptr<TcpSocket> connection, bool keep_alive);
  // Drops those that have brought nothing since then; with a peer, only those to it.
  void DropSilent(std::chrono::steady_clock::time_point since,
                  const oxu::ip_endpoint_t* peer = nullptr);

 private:
  void StartEpochInterval();
  void FreeStaleConnections();

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const std::uint64_t stale_timeout_;
  const oxu::CancellationSource timer_;
  bool timer_armed_ = false;
  // The oldest first. Has no empty entry.
  std::map<ConnectionKey, std::vector<std::shared_ptr<TcpSocket>>> idle_;
};

}  // namespace network_casablanca
