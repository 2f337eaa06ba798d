// The HTTP/2 connections of one client: one router for each host and port, and further ones while
// there are more requests than it takes at once, for as long as they are used and for a while
// after. All but the destructor is for the I/O thread.
#pragma once

#include <chrono>
#include <cstdint>
#include <list>
#include <memory>
#include <optional>

#include "network_services/asio_client/http2/http2_router.h"

namespace network_casablanca {

class Http2SessionCache;

// A request's hold on a router. It gives the router back when it ends or is replaced, which must be
// on the I/O thread and while the cache lives.
class Http2Lease {
 public:
  Http2Lease() = default;
  Http2Lease(Http2Lease&& other) noexcept = default;
  Http2Lease& operator=(Http2Lease other) noexcept;
  ~Http2Lease();

  explicit operator bool() const { return router_ != nullptr; }
  Http2Router* operator->() const { return router_.get(); }
  const std::shared_ptr<Http2Router>& router() const { return router_; }

  // Whether others held the router already. If not, and it has no connection, that is for this
  // request to make.
  bool busy() const { return busy_; }

 private:
  friend class Http2SessionCache;
  Http2Lease(Http2SessionCache* cache, std::shared_ptr<Http2Router> router, bool busy)
      : cache_(cache), router_(std::move(router)), busy_(busy) {}

  Http2SessionCache* cache_ = nullptr;
  std::shared_ptr<Http2Router> router_;
  bool busy_ = false;
};

class Http2SessionCache {
 public:
  // A read chunk size of 0 stands for the default. The timeout is in milliseconds.
  Http2SessionCache(oxu::TracerRef tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                    std::uint32_t read_chunk_size, std::uint64_t stale_timeout);
  // Closes all routers, and waits for that unless it is on the I/O thread.
  ~Http2SessionCache();

  // Requests share a router when port, host and `identity` are exactly the same: that is for all
  // else that made the connection what it is, like the policy that its server has passed. One
  // that is to be alone shares it with none. The lease is empty after ClearCache.
  Http2Lease GetHttp2Session(std::uint16_t port, oxu::string_view_t host,
                             oxu::string_view_t identity = {}, bool alone = false);

  // No further request uses a connection to that peer that has brought nothing since then.
  void RetireSilent(const oxu::ip_endpoint_t& peer, std::chrono::steady_clock::time_point since);

  // Ends when every router is closed. The cache need not live that long.
  oxu::Task<> ClearCache();

 private:
  friend class Http2Lease;
  using Clock = std::chrono::steady_clock;

  struct Entry {
    std::shared_ptr<Http2Router> router;
    oxu::string_t identity;
    std::int32_t use_count = 0;
    bool alone = false;  // the user, if there is one
    Clock::time_point last_used = Clock::now();
    std::optional<oxu::Task<>> closing = {};

    std::uint64_t IdleMilliseconds() const;
  };

  Entry& FindOrCreateEntry(std::uint16_t port, oxu::string_view_t host, oxu::string_view_t identity,
                           bool alone);
  void ReleaseHttp2Session(const Http2Router& router);
  void RemoveStaleConnections();
  void StartTimer();

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const std::uint32_t read_chunk_size_;
  const std::uint64_t stale_timeout_;
  const oxu::CancellationSource timer_;
  bool timer_armed_ = false;
  bool stopped_ = false;
  std::list<Entry> entries_;
};

}  // namespace network_casablanca
