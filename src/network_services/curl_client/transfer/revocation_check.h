// One question to the revocation checker, whose answer may come on any thread, or after nobody
// wants it any more.
#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include <oxu/network_services/revocation/revocation.h>
#include <oxu/runtime/implements.h>

#include "network_services/http/request_trace.h"
#include "network_services/revocation/contract/known.h"
#include "network_services/tls/verification_context.h"
#include "platform/threads/waitable.h"

namespace network_services::http_client {

class AsyncRevocationProxyCallback
    : public oxu::Implements<certificate_revocation_checker::IRevocationCheckCallback,
                             certificate_revocation_checker::IKnownCallback> {
 public:
  struct Question {
    oxu::ObjectPtr<certificate_revocation_checker::ICertificatesRevocationChecker2> checker;
    certificate_revocation_checker::RevocationRequestSettings settings;
    std::string url;
    std::uint32_t policy;
    RevocationCheckInput input;
  };

  // `answered` is called once, when there is a verdict, unless Detach came first.
  AsyncRevocationProxyCallback(const RequestLog& log, std::function<void()> answered)
      : log_(log), answered_(std::move(answered)) {}

  // May block. A check that can't be started has failed.
  void Ask(const Question& question);

  // sOk, or what the request is to end with.
  std::optional<oxu::result_t> verdict() const;
  // Of a good verdict, in milliseconds. A host's own checker doesn't tell: it vouches for ever.
  oxu::duration_t fresh_for() const;

  // Answers the check if it is still running, for the caller to cancel.
  oxu::ObjectPtr<oxu::ITaskHandle> Detach();

  void OnKnown(const certificate_revocation_checker::Known& known) override;
  oxu::result_t CertificateChecked(
      certificate_revocation_checker::CertificateStatus status) override;
  oxu::result_t CheckFailed(oxu::result_t result) override;

 private:
  oxu::result_t Answer(oxu::result_t verdict);

  const RequestLog log_;
  mutable std::mutex mutex_;
  std::function<void()> answered_;  // empty once answered or detached
  std::optional<oxu::result_t> verdict_;
  oxu::duration_t fresh_for_ = oxu::platform::kForever;
  oxu::ObjectPtr<oxu::ITaskHandle> operation_;
};

}  // namespace network_services::http_client
