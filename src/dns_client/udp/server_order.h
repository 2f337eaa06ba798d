// Which servers are asked first: one that has been silent comes last for a while, lest it cost each
// name a second. It is used on one thread.
#pragma once

#include <chrono>
#include <functional>

#include "dns_client/udp/async_dns_client_impl.h"

namespace dns_client {

class ServerOrder {
 public:
  using Time = std::chrono::steady_clock::time_point;

  // It may need so long without being taken for silent.
  static constexpr std::chrono::seconds kPatience{5};
  // Once in so long, one name is to find out whether it still is.
  static constexpr std::chrono::seconds kPause{60};
  // Beyond so many, the one that was first asked is forgotten.
  static constexpr std::size_t kMostUnheard = 10;

  explicit ServerOrder(std::function<Time()> now = std::chrono::steady_clock::now)
      : now_(std::move(now)) {}

  DnsServers Sort(DnsServers servers) const;

  // It holds one listener until the server is heard: whoever asked may give up on a slow one
  // sooner.
  void OnAsked(const oxu::ip_endpoint_t& server, std::shared_ptr<const void> listener);
  void OnHeard(const oxu::ip_endpoint_t& server);

 private:
  struct Unheard {
    oxu::ip_endpoint_t server;
    Time last_from;  // for the length of the pause
    std::shared_ptr<const void> listener;
  };

  std::function<Time()> now_;
  std::vector<Unheard> unheard_;  // since they were asked
};

}  // namespace dns_client
