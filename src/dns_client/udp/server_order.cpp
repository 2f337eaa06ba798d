/*
 * Puts servers that have left a query unanswered behind the others for one pause at a time:
 * OnAsked starts the clock, OnHeard clears it, and Sort only reads it.
 */
#include "dns_client/udp/server_order.h"

#include <algorithm>

namespace dns_client {

using namespace oxu;

DnsServers ServerOrder::Sort(DnsServers servers) const {
  const Time now = now_();
  // A server asked at 0 s and never heard comes last from 5 s until 65 s. If it is asked again at
  // 65 s, it comes last at once, until 125 s.
  std::ranges::stable_partition(servers, [&](const ip_endpoint_t& server) {
    const auto unheard = std::ranges::find(unheard_, server, &Unheard::server);
    return unheard == unheard_.end() || now < unheard->last_from ||
           now >= unheard->last_from + kPause;
  });
  return servers;
}

void ServerOrder::OnAsked(const ip_endpoint_t& server, std::shared_ptr<const void> listener) {
  const Time now = now_();
  const auto unheard = std::ranges::find(unheard_, server, &Unheard::server);
  if (unheard == unheard_.end()) {
    if (unheard_.size() == kMostUnheard) unheard_.erase(unheard_.begin());
    unheard_.push_back({server, now + kPatience, std::move(listener)});
  } else if (now >= unheard->last_from + kPause) {
    *unheard = {server, now, std::move(listener)};
  }
}

void ServerOrder::OnHeard(const ip_endpoint_t& server) {
  std::erase_if(unheard_, [&](const Unheard& unheard) { return unheard.server == server; });
}

}  // namespace dns_client
