// A list may be large, and everybody who connects to its issuer's servers needs it at the same
// moment. So one download of it runs at a time; the others wait for its end, and then find the
// list in the cache.
#pragma once

#include <functional>
#include <string>

#include <oxu/runtime/result.h>

namespace network_services::certificate_revocation_checker {

// A place in the queue for one list, among all checks of the process. Any thread may use it.
class DownloadTurn {
 public:
  // The same key stands for the same list.
  explicit DownloadTurn(std::string key) : key_(std::move(key)) {}
  DownloadTurn(const DownloadTurn&) = delete;
  DownloadTurn& operator=(const DownloadTurn&) = delete;
  ~DownloadTurn() { Leave(); }

  // Calls `come` once, when nobody is before this one any more: at once, or later on the thread
  // that leaves. It must not raise.
  void Enter(std::function<void()> come);

  // Lets the next one have its turn. Those that wait are told how this one's download has ended,
  // unless it was cancelled. A `come` that is being called is not waited for.
  void Leave(oxu::result_t result = oxu::eCancelled);

  // What those before this one have told, while it is in the queue; sOk for nothing.
  oxu::result_t last_result() const;

 private:
  const std::string key_;
  bool entered_ = false;
};

}  // namespace network_services::certificate_revocation_checker
