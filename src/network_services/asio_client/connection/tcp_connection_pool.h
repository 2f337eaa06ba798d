// The idle connections of a client. One that stays idle for a whole interval is closed.
//
// It has no limit. What a peer has sent unasked would pass for the next answer, so a connection on
// which anything has come meanwhile is dropped, when it would be handed out. Until then, or until
// its interval is over, one that the peer has closed stays open here. The peer may still close one
// that is handed out.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "network_services/asio_client/connection/tcp_socket.h"

namespace network_casablanca {

// Held by std::shared_ptr.
class TcpConnectionPool : public std::enable_shared_from_this<TcpConnectionPool> {
 public:
  // The interval is in milliseconds.
  TcpConnectionPool(oxu::TracerRef tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                    std::uint64_t stale_timeout);
  ~TcpConnectionPool();

  // The one that was released last, or null. On the I/O thread.
  std::shared_ptr<TcpSocket> TryAcquire(const ConnectionKey& key);
  // Keeps it when it is open and marked to be kept alive. On any thread.
  void ReleaseConnection(std::shared_ptr<TcpSocket> connection);

 private:
  struct IdleConnections {
    std::vector<std::shared_ptr<TcpSocket>> connections;  // the oldest first
    // The least that there were since the last trim: so many were idle all the while.
    std::size_t low_water = 0;
  };

  // Needs the lock.
  void StartEpochInterval();

  // Called without the lock.
  void FreeStaleConnections();

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const std::uint64_t stale_timeout_;

  std::mutex mutex_;
  std::map<ConnectionKey, IdleConnections> idle_;  // has no empty entry
  bool timer_armed_ = false;                       // by a release, since the last trim
  oxu::CancellationSource timer_{nullptr};
};

}  // namespace network_casablanca
