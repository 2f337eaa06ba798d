// The hosts that only the system's resolver has found: the DNS client isn't asked for them again.
// Any thread may use it.
#pragma once

#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

namespace network_services::http_client {

class SystemResolverFallbackCache {
 public:
  bool Contains(std::string_view host) const {
    const std::lock_guard lock(mutex_);
    return hosts_.contains(host);
  }
  void Add(std::string_view host) {
    const std::lock_guard lock(mutex_);
    if (hosts_.size() >= kMostHosts) hosts_.clear();
    hosts_.emplace(host);
  }
  void Remove(std::string_view host) {
    const std::lock_guard lock(mutex_);
    if (const auto found = hosts_.find(host); found != hosts_.end()) hosts_.erase(found);
  }

 private:
  // Hosts can come from redirects, and so from anybody.
  static constexpr std::size_t kMostHosts = 4096;

  mutable std::mutex mutex_;
  std::set<std::string, std::less<>> hosts_;
};

}  // namespace network_services::http_client
