#include "network_services/revocation/facade/request_context.h"

#include "network_services/socket/trace_prefix.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::certificate_revocation_checker {
namespace {

ResultCodeWithText Code(result_t result) { return {result, HttpsErrorText}; }

}  // namespace

RequestContext::RequestContext(const Parameters& parameters)
    : facade_tracer_(parameters.tracer),
      tracer_(MakePrefixTracer(MakeObjectTracePrefix("", this), parameters.tracer)),
      untagged_tracer_(GetInterfaceOrThrow<ITracer>(parameters.locator)),
      cache_(parameters.cache),
      registry_(parameters.registry),
      settings_(parameters.settings),
      url_(parameters.url),
      policy_(parameters.policy),
      time_(parameters.time),
      requester_(parameters.requester),
      errors_(parameters.locator, tracer_, url_),
      chain_(tracer_.get(), parameters.chain, policy_, CheckedChain::FirstUrls::kRead),
      callback_(parameters.callback) {}

RequestContext::~RequestContext() {
  Trace(tracer_, kTraceInfo) << " ~RequestContext {";
  Trace(tracer_, kTraceInfo) << " ~RequestContext }";
}

void RequestContext::Start(oxu::byte_range_t stapled) {
  if (policy_ & kRevocationOcspStapling) {
    stapled_ = stapled;
  } else {
    Trace(tracer_, kTraceInfo) << "OcspStapling is disabled by check policy";
  }
  if (stapled_.empty()) {
    SwitchTo(0);
  } else {
    state_.m_checkType = CheckType::kCheckingOscpStatus;
  }
  Trace(facade_tracer_, kTraceInfo) << "RegisterRequest " << this;
  registry_->Add(ObjectPtr(this));
  Run(std::nullopt);
}

result_t RequestContext::Wait() {
  Trace(tracer_, kTraceInfo) << " -> Wait started";
  answered_.Wait(platform::kForever);
  Trace(tracer_, kTraceInfo) << " -> Wait ended";
  return sOk;
}

result_t RequestContext::WaitFor(duration_t milliseconds) {
  Trace(tracer_, kTraceInfo) << " -> TimedWait " << milliseconds << " started";
  const bool ended = answered_.Wait(milliseconds);
  Trace(tracer_, kTraceInfo) << " -> TimedWait " << milliseconds << " ended";
  return ended ? sOk : sFalse;
}

result_t RequestContext::Cancel() {
  const ObjectPtr self(this);             // the callback runs in here, and may release the caller's
  const ModuleThreadScope module_thread;  // and the facade, as in Finish
  Trace(tracer_, kTraceInfo) << " -> Cancel start";
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  Answer(eCancelled);
  Trace(tracer_, kTraceInfo) << " -> Cancel end";
  return sOk;
}

void RequestContext::Close() {
  Cancel();
  ObjectPtr<IAsyncRequest> download;
  {
    const std::lock_guard lock(mutex_);
    download = download_;
  }
  Trace(tracer_, kTraceInfo) << (download ? " cancel current request..."
                                          : " no controller was count for cancel...");
  if (download) download->Cancel();
  ended_.Wait(platform::kForever);
}

result_t RequestContext::OnExtendedRequestInfo(const http_client::ConnectionInfo* connection) {
  if (!connection) return eInvalidArgument;
  Trace(facade_tracer_, kTraceDebug) << "m_extendedRequestInfo " << connection->endpoint;
  return Guarded(tracer_, nullptr, [&] {
    const std::lock_guard lock(mutex_);
    pki_host_ = string_view_t(connection->host);
    pki_endpoint_ = connection->endpoint;
  });
}

void RequestContext::OnRevokationRequestCompleted(CertificateStatus status) {
  Trace(tracer_, kTraceInfo) << " ->OnRevokationRequestCompleted " << StatusNumber(status);
  Deliver({sOk, status});
}

void RequestContext::OnRevokationRequestFailed(result_t result) {
  Trace(tracer_, kTraceInfo) << " ->OnRevokationRequestFailed " << Code(result);
  // Either of these would read as "nothing is wrong so far".
  Deliver({Succeeded(result) || result == eNotInitialized ? eUnexpected : result});
}

void RequestContext::Deliver(Outcome outcome) {
  const ObjectPtr self(this);
  ObjectPtr<IAsyncRequest> download;
  {
    const std::lock_guard lock(mutex_);
    if (phase_ == Phase::kStarting) early_outcome_ = outcome;  // StartStep takes it
    if (phase_ != Phase::kDownloading) return;
    phase_ = Phase::kIdle;
    download = std::move(download_);
  }
  download.reset();
  Run(outcome);
}

void RequestContext::Run(std::optional<Outcome> outcome) {
  bool waits = false;
  const result_t result = Guarded(tracer_, nullptr, [&] {
    const std::optional<result_t> walked = Walk(outcome);
    waits = !walked;
    return walked.value_or(sOk);
  });
  if (!waits) Finish(result);
}

std::optional<result_t> RequestContext::Walk(std::optional<Outcome> outcome) {
  do {
    if (!outcome && HasStep()) {
      outcome = StartStep();
      if (!outcome) return std::nullopt;
    }
    if (outcome) {
      Record(*outcome);
      if (outcome->result == eCancelled) return eCancelled;
      outcome.reset();
    }
  } while (Advance());

  if (state_.m_currentCheckResult != eNotInitialized) return state_.m_currentCheckResult;
  Trace(tracer_, kTraceInfo) << " Nothing was checked. Returning good state";
  return sFalse;
}

bool RequestContext::HasStep() const {
  Trace(tracer_, kTraceInfo) << " ProcessState ";
  if (state_.m_checkType == CheckType::kCheckingOscpStatus) return true;
  const bool crls = state_.m_checkType == CheckType::kCheckingCrls;
  if ((crls ? crl_urls() : ocsp_urls()).empty()) {
    Trace(tracer_, kTraceInfo) << (crls ? " m_crlUrls" : " m_oscpUrls") << " are empty";
    return false;
  }
  if (state_.m_currentCertId == 0) {
    Trace(tracer_, kTraceInfo) << (crls ? " crl" : " ocsp") << ": dont check first certificate";
    return false;
  }
  return true;
}

std::optional<RequestContext::Outcome> RequestContext::StartStep() {
  std::unique_lock lock(mutex_);
  if (stop_) {
    lock.unlock();
    Trace(tracer_, kTraceError) << " Stopped";
    ThrowCheckResultFailed(eCancelled);
  }
  phase_ = Phase::kStarting;
  lock.unlock();

  ObjectPtr<IAsyncRequest> download;
  const result_t started = AskRequester(download.Ref());

  lock.lock();
  const std::optional<Outcome> outcome = std::exchange(early_outcome_, std::nullopt);
  const bool running = !outcome && Succeeded(started);
  phase_ = running ? Phase::kDownloading : Phase::kIdle;
  if (running) download_ = download;
  const bool cancel = running && stop_ && download;
  lock.unlock();

  // A download that runs may report from here on, and then another thread has the walk.
  if (cancel) download->Cancel();
  if (!outcome) ThrowIfFailed(started);
  return outcome;
}

result_t RequestContext::AskRequester(IAsyncRequest** download) {
  const std::uint32_t index = state_.m_currentCertId;
  switch (state_.m_checkType) {
    case CheckType::kCheckingOscpStatus:
      Trace(tracer_, kTraceInfo) << " MakeOcspStapplingCheck";
      return requester_->CheckOcspStapplingStatus(cache_.get(), std::exchange(stapled_, {}),
                                                  chain_.certificates(), time_, chain_.store(),
                                                  this);
    case CheckType::kCheckingCrls:
      Trace(tracer_, kTraceInfo) << " MakeAsyncCrlRequest";
      return requester_->TryToRequestCertStatusUsingCrlAsync(
          cache_.get(), settings_, {}, chain_.certificate(index), chain_.store(), chain_.checked(),
          crl_urls()[state_.m_currentCrlUrlId], time_, this, download);
    case CheckType::kCheckingOscp:
      break;
  }
  Trace(tracer_, kTraceInfo) << " MakeAsyncOscpRequest";
  const result_t result = requester_->TryToRequestCertStatusUsingOcspAsync(
      cache_.get(), settings_, {}, ocsp_urls()[state_.m_currentOscpUrlId],
      chain_.certificate(index), chain_.issuer(index), chain_.store(), chain_.checked(), time_,
      this, download);
  Trace(tracer_, kTraceInfo) << " TryToRequestCertStatusUsingOcspAsync result " << Code(result)
                             << " : " << static_cast<const void*>(*download);
  return result;
}

void RequestContext::Record(Outcome outcome) {
  state_.m_currentCheckResult = outcome.result;
  result_t error = outcome.result;
  if (Succeeded(outcome.result)) {
    state_.m_currentResultStatus = outcome.status;
    if (outcome.status != CertificateStatus::kRevoked) return;
    error = state_.m_checkType == CheckType::kCheckingOscp ? eCertificateUntrustedByOscp
                                                           : eServerCertificateIsRevoked;
  }
  HttpsErrorReport report =
      chain_.MakeReport(error, url_, state_.m_currentCertId, stapling_checked_);
  if (url_.empty()) report.host = "cert_revoke_facade_unknown_url";
  {
    const std::lock_guard lock(mutex_);
    report.pkiHost = pki_host_;
    report.pkiEndpoint = pki_endpoint_;
  }
  errors_.Add(std::move(report));
}

bool RequestContext::Advance() {
  Trace(tracer_, kTraceInfo) << " currentState is " << state_;
  const result_t result = state_.m_currentCheckResult;
  const bool more =
      Failed(result) && result != eNotInitialized ? AdvanceAfterFailure() : AdvanceAfterSuccess();
  Trace(tracer_, kTraceInfo) << " newState is " << state_ << ": needToContinue: " << more;
  return more;
}

bool RequestContext::AdvanceAfterFailure() {
  Trace(tracer_, kTraceInfo) << " Got error: " << Code(state_.m_currentCheckResult);
  switch (state_.m_checkType) {
    case CheckType::kCheckingOscpStatus:
      Trace(tracer_, kTraceInfo) << " Stappling failed";
      // One that merely proves nothing leaves it to the other sources, if there may be any.
      if (state_.m_currentCheckResult != eOcspResponseHasExpired) return false;
      if (policy_ == kRevocationOcspStapling) return false;
      state_.m_currentCheckResult = eNotInitialized;
      SwitchTo(state_.m_currentCertId + 1);
      return true;
    case CheckType::kCheckingCrls:
      if (state_.m_currentCrlUrlId + 1 >= crl_urls().size()) break;
      ++state_.m_currentCrlUrlId;
      Trace(tracer_, kTraceInfo) << " Switching to next crl url: " << state_.m_currentCrlUrlId;
      return true;
    case CheckType::kCheckingOscp:
      if (state_.m_currentOscpUrlId + 1 < ocsp_urls().size()) {
        ++state_.m_currentOscpUrlId;
        Trace(tracer_, kTraceInfo) << " Switching to next oscp url: " << state_.m_currentOscpUrlId;
        return true;
      }
      if (crl_urls().empty()) break;
      Trace(tracer_, kTraceInfo) << " Switching to crl checks";
      state_.m_checkType = CheckType::kCheckingCrls;
      return true;
  }
  Trace(tracer_, kTraceInfo) << " Got fatal error, stop " << Code(state_.m_currentCheckResult);
  return false;
}

// Also after a certificate for which nothing could be asked.
bool RequestContext::AdvanceAfterSuccess() {
  if (state_.m_currentResultStatus != CertificateStatus::kGood) {
    Trace(tracer_, kTraceInfo) << " Got revokation status. Stop: "
                               << StatusNumber(state_.m_currentResultStatus);
    return false;
  }
  const bool ocsp = state_.m_checkType == CheckType::kCheckingOscp;
  if (ocsp && ocsp_urls().empty() && !crl_urls().empty()) {
    Trace(tracer_, kTraceInfo) << " No oscp urls: Switching to crl checks";
    state_.m_checkType = CheckType::kCheckingCrls;
    return true;
  }
  if (state_.m_checkType == CheckType::kCheckingOscpStatus) stapling_checked_ = true;
  if (state_.m_currentCertId + 1 >= chain_.size()) {
    Trace(tracer_, kTraceInfo) << " All certs were checked, stop" << (ocsp ? " " : "");
    return false;
  }
  SwitchTo(state_.m_currentCertId + 1);
  return true;
}

void RequestContext::SwitchTo(std::uint32_t certificate) {
  const std::uint32_t left = std::exchange(state_.m_currentCertId, certificate);
  state_.m_currentOscpUrlId = 0;
  state_.m_currentCrlUrlId = 0;
  state_.m_checkType = CheckType::kCheckingOscp;
  chain_.MarkChecked(left);
  Trace(tracer_, kTraceInfo) << " Switching to cert " << certificate << " "
                             << TraceCertSubject{chain_.certificate(left)}
                             << ": m_oscpUrls: " << ocsp_urls() << "\nm_crlUrls: " << crl_urls();
}

void RequestContext::Finish(result_t result) {
  // Whoever is called here may release the facade, which waits for this check.
  const ModuleThreadScope module_thread;
  Guarded(tracer_, nullptr, [&] { errors_.Deliver(untagged_tracer_, this); });
  Answer(result);
  requester_.reset();
  EndPart();
}

void RequestContext::EndPart() {
  if (--parts_left_ != 0) return;
  Trace(facade_tracer_, kTraceInfo) << "UnregisterRequest " << this;
  registry_->Remove(ObjectPtr(this));
  Trace(tracer_, kTraceInfo) << " end of work has been set";
  ended_.Set();
}

void RequestContext::Answer(result_t result) {
  std::unique_lock lock(mutex_);
  ObjectPtr<IRevocationCheckCallback> callback = std::move(callback_);
  lock.unlock();
  if (!callback) return;
  Guarded(tracer_, nullptr, [&] {
    if (Failed(result)) {
      Trace(tracer_, kTraceInfo) << " <- CheckFailed " << Code(result) << " started";
      callback->CheckFailed(result);
      Trace(tracer_, kTraceInfo) << " <- CheckFailed " << Code(result) << " ended";
    } else {
      const CertificateStatus status = state_.m_currentResultStatus;
      Trace(tracer_, kTraceInfo) << " <- CertificateChecked " << status << " started";
      callback->CertificateChecked(status);
      Trace(tracer_, kTraceInfo) << " <- CertificateChecked " << status << " ended";
    }
  });
  callback.reset();
  answered_.Set();
  EndPart();
}

}  // namespace network_services::certificate_revocation_checker
