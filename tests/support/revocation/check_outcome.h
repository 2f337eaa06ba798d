// What revocation checks tell their caller and the host, kept for a test to look at.
#pragma once

#include <functional>
#include <future>
#include <mutex>
#include <vector>

#include <oxu/network_services/revocation/revocation.h>
#include <oxu/network_services/tls/https_errors.h>
#include <oxu/runtime/implements.h>

namespace network_services::certificate_revocation_checker {

// Outcomes are failures, or these.
inline constexpr oxu::result_t kGood = 0, kRevoked = 1, kUnknown = 2;

// A second call raises.
class CheckOutcome : public oxu::Implements<IRevocationCheckCallback> {
 public:
  explicit CheckOutcome(std::function<void()> in_callback = [] {})
      : in_callback_(std::move(in_callback)) {}

  // Statuses and failures share one number space, so a test waits for a single value whichever of
  // the two methods was called.
  oxu::result_t CertificateChecked(CertificateStatus status) override {
    return CheckFailed(static_cast<oxu::result_t>(status));
  }
  oxu::result_t CheckFailed(oxu::result_t result) override {
    // Runs on the calling thread and before the promise is set, so whoever waits wakes only after
    // the hook has finished. If the hook throws, no outcome is set.
    in_callback_();
    promise_.set_value(result);
    return oxu::sOk;
  }

  // A wait of zero seconds only polls and doesn't block.
  bool has_come() const {
    return outcome_.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  }
  // Blocks until the outcome is there. The future is shared, so this may be called repeatedly.
  oxu::result_t Wait() const { return outcome_.get(); }

 private:
  const std::function<void()> in_callback_;
  std::promise<oxu::result_t> promise_;
  // Must stay below promise_, from which it is initialised.
  const std::shared_future<oxu::result_t> outcome_ = promise_.get_future();
};

class RevocationErrors : public oxu::Implements<IHttpsErrorSink> {
 public:
  oxu::result_t HttpsErrorOccurs(const VerificationErrors& errors) override {
    const std::lock_guard lock(mutex_);
    // Only the revocation part of the errors is kept.
    reports_.insert(reports_.end(), errors.revocation.begin(), errors.revocation.end());
    return oxu::sOk;
  }

  std::vector<HttpsErrorReport> Take() {
    const std::lock_guard lock(mutex_);
    // Empties the list under the same lock, so no report is lost or returned twice.
    return std::exchange(reports_, {});
  }

 private:
  std::mutex mutex_;
  std::vector<HttpsErrorReport> reports_;
};

}  // namespace network_services::certificate_revocation_checker
