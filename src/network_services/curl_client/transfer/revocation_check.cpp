#include "network_services/curl_client/transfer/revocation_check.h"

#include <vector>

#include "network_services/http/result_codes.h"
#include "oxu/runtime/trace/boundary.h"
#include "platform/threads/thread.h"

namespace network_services::http_client {

using namespace oxu;
using namespace certificate_revocation_checker;

void AsyncRevocationProxyCallback::Ask(const Question& question) {
  ObjectPtr<ITaskHandle> operation;
  const result_t result = Guarded(log_.tracer(), kTag, [&] {
    const RevocationCheckInput& input = question.input;
    const std::vector<byte_range_t> chain(input.chain.begin(), input.chain.end());
    return question.checker->CheckCertificatesRevocation(&question.settings, question.url, chain,
                                                         input.stapled_response, question.policy,
                                                         input.time, this, operation.Ref());
  });
  if (Failed(result)) return void(Answer(result));

  std::unique_lock lock(mutex_);
  if (answered_) return operation_.swap(operation);
  const bool detached = !verdict_;
  lock.unlock();
  if (detached && operation) operation->Cancel();
}

std::optional<result_t> AsyncRevocationProxyCallback::verdict() const {
  const std::lock_guard lock(mutex_);
  return verdict_;
}

duration_t AsyncRevocationProxyCallback::fresh_for() const {
  const std::lock_guard lock(mutex_);
  return fresh_for_;
}

ObjectPtr<ITaskHandle> AsyncRevocationProxyCallback::Detach() {
  std::function<void()> answered;
  const std::lock_guard lock(mutex_);
  answered.swap(answered_);
  return std::move(operation_);
}

void AsyncRevocationProxyCallback::OnKnown(const Known& known) {
  const std::lock_guard lock(mutex_);
  fresh_for_ = known.fresh_for;
}

result_t AsyncRevocationProxyCallback::CertificateChecked(CertificateStatus status) {
  if (status != CertificateStatus::kGood) {
    log_(kTraceError) << " <-CertificateChecked revoked";
    return Answer(eInvalidPeerCertificate);
  }
  log_(kTraceInfo) << " <-CertificateChecked good";
  return Answer(sOk);
}

result_t AsyncRevocationProxyCallback::CheckFailed(result_t result) {
  log_(kTraceError) << " <- CheckFailed " << HttpsResultCodeWithText(result);
  const result_t converted = ConvertRevocationError(result);
  if (converted != result) {
    log_(kTraceInfo) << " certificate revocation error conderted to "
                     << HttpsResultCodeWithText(converted);
  }
  return Answer(converted);
}

result_t AsyncRevocationProxyCallback::Answer(result_t verdict) {
  std::function<void()> answered;
  ObjectPtr<ITaskHandle> operation;
  {
    const std::lock_guard lock(mutex_);
    if (!answered_) return sOk;
    verdict_ = verdict;
    answered.swap(answered_);
    operation.swap(operation_);
  }
  // The transfer waits for this, also while there is no memory.
  const auto tell = [&] { answered(); };
  while (Guarded(log_.tracer(), kTag, tell) == eOutOfMemory) platform::SleepFor(1);
  return sOk;
}

}  // namespace network_services::http_client
