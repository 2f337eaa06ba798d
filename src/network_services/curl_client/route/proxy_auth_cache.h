// Remembers the proxies that keep asking for credentials, so that plain requests send them at once
// and spare the round of a 407. Any thread may use it.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>

namespace network_services::http_client {

class ProxyAuthCache {
 public:
  using Clock = std::chrono::steady_clock;

  static constexpr std::chrono::seconds kProxyAuthCacheWindow{300};

  // False only after three successes in a row, the last one with credentials and recent.
  bool NeedsAutomaticAuth(std::u16string_view host, Clock::time_point now = Clock::now()) const {
    const std::lock_guard lock(mutex_);
    const auto found = entries_.find(host);
    if (found == entries_.end()) return true;
    const Entry& entry = found->second;
    return entry.successes <= 2 || !entry.auth_was_set || now - entry.last > kProxyAuthCacheWindow;
  }

  void RecordSuccess(std::u16string_view host, bool auth_was_set,
                     Clock::time_point now = Clock::now()) {
    const std::lock_guard lock(mutex_);
    Entry& entry = entries_[std::u16string(host)];
    if (now - entry.last > kProxyAuthCacheWindow) entry.successes = 0;
    entry = {entry.successes + 1, auth_was_set, now};
  }

 private:
  struct Entry {
    std::uint64_t successes = 0;
    bool auth_was_set = false;
    Clock::time_point last;
  };

  mutable std::mutex mutex_;
  std::map<std::u16string, Entry, std::less<>> entries_;
};

}  // namespace network_services::http_client
