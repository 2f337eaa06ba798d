/*
 * Walks over a certificate chain step by step to find whether a certificate is revoked. Run()
 * loops: HasStep() tells whether the present state has anything to ask, then the staple, the cache
 * or a source answers, Record() stores the outcome, and Advance() picks the next step. They
 * communicate through state_, so Record() must run before Advance(). Failures and revocations
 * gather as reports that are delivered after the walk, and what state_ then holds becomes the
 * outcome.
 */
#include "network_services/revocation/facade/request_context.h"

#include "network_services/socket/trace_prefix.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::certificate_revocation_checker {
namespace {

ResultCodeWithText Code(result_t result) { return {result, HttpsErrorText}; }

}  // namespace

RequestContext::RequestContext(const Parameters& parameters, ITracer* tracer,
                               ITracer* untagged_tracer)
    : ChainCheck(parameters, MakePrefixTracer(MakeObjectTracePrefix("", this), tracer),
                 CheckedChain::FirstUrls::kRead),
      facade_tracer_(tracer),
      untagged_tracer_(untagged_tracer) {
  if (policy_ & kRevocationOcspStapling) {
    stapled_ = parameters.stapled;
  } else {
    Trace(tracer_, kTraceInfo) << "OcspStapling is disabled by check policy";
  }
}

RequestContext::~RequestContext() {
  Trace(tracer_, kTraceInfo) << " ~RequestContext {";
  Trace(tracer_, kTraceInfo) << " ~RequestContext }";
}

Task<Known> RequestContext::Run() {
  // Keeps the context alive across suspensions; a shared_ptr must already own it.
  const std::shared_ptr<RequestContext> self = shared_from_this();
  Trace(facade_tracer_, kTraceInfo) << "RegisterRequest " << this;
  if (stapled_.empty()) {
    SwitchTo(0);
  } else {
    state_.m_checkType = CheckType::kCheckingOscpStatus;
  }
  do {
    // In a do-while, continue goes to the condition, so Advance() still moves the state on when
    // there is nothing to ask.
    if (!HasStep()) continue;
    Answer answer;
    try {
      if (state_.m_checkType == CheckType::kCheckingOscpStatus) {
        Trace(tracer_, kTraceInfo) << " MakeOcspStapplingCheck";
        // The exchange empties stapled_ before the walk first waits, so the context keeps no range
        // into the caller's memory.
        answer.known = CheckStaple(std::exchange(stapled_, {}));
      } else {
        const bool crl = state_.m_checkType == CheckType::kCheckingCrls;
        Trace(tracer_, kTraceInfo) << (crl ? " MakeAsyncCrlRequest" : " MakeAsyncOscpRequest");
        const string_t& url =
            crl ? crl_urls()[state_.m_currentCrlUrlId] : ocsp_urls()[state_.m_currentOscpUrlId];
        // Look() also prepares the query that Ask() moves out, so it has to come first for each
        // URL.
        const auto fresh = Look(crl ? Source::kCrl : Source::kOcsp, state_.m_currentCertId, url);
        if (fresh) {
          answer.known = *fresh;
        } else {
          const Task<Answer> asking = Ask();
          answer = co_await asking;
        }
      }
    } catch (const std::exception&) {
      answer.result = TraceCurrentException(tracer_, nullptr);
    }
    Record(answer);
    // Advance() would take a cancellation for a failed source and might try the next URL.
    if (answer.result == eCancelled) break;
  } while (Advance());

  Guarded(tracer_, nullptr, [&] { errors_.Deliver(untagged_tracer_, this); });
  Trace(facade_tracer_, kTraceInfo) << "UnregisterRequest " << this;
  const result_t result = state_.m_currentCheckResult;
  // Holds when no source was asked, as for a chain of one without a staple: the status is still
  // the initial kGood and fresh_for_ still has no limit.
  if (result == eNotInitialized) {
    Trace(tracer_, kTraceInfo) << " Nothing was checked. Returning good state";
  } else {
    ThrowIfFailed(result);
  }
  co_return Known{state_.m_currentResultStatus, fresh_for_};
}

bool RequestContext::HasStep() const {
  Trace(tracer_, kTraceInfo) << " ProcessState ";
  if (state_.m_checkType == CheckType::kCheckingOscpStatus) return true;
  const bool crls = state_.m_checkType == CheckType::kCheckingCrls;
  if ((crls ? crl_urls() : ocsp_urls()).empty()) {
    Trace(tracer_, kTraceInfo) << (crls ? " m_crlUrls" : " m_oscpUrls") << " are empty";
    return false;
  }
  // Certificate 0 can be checked by a staple alone, which the first test has let through. Its own
  // URLs are passed over, and the walk goes on to certificate 1.
  if (state_.m_currentCertId == 0) {
    Trace(tracer_, kTraceInfo) << (crls ? " crl" : " ocsp") << ": dont check first certificate";
    return false;
  }
  return true;
}

void RequestContext::Record(Answer answer) {
  if (Failed(answer.result)) {
    Trace(tracer_, kTraceInfo) << " ->OnRevokationRequestFailed " << Code(answer.result);
  } else {
    Trace(tracer_, kTraceInfo) << " ->OnRevokationRequestCompleted "
                               << StatusNumber(answer.known.status);
  }
  if (!answer.pki_host.empty()) {
    // An answer without a host leaves the earlier values, so a report names the last connection
    // known.
    pki_host_ = answer.pki_host;
    pki_endpoint_ = answer.pki_endpoint;
    Trace(facade_tracer_, kTraceDebug) << "m_extendedRequestInfo " << pki_endpoint_;
  }
  // This would read as "nothing is wrong so far".
  if (answer.result == eNotInitialized) answer.result = eUnexpected;
  state_.m_currentCheckResult = answer.result;
  result_t error = answer.result;
  if (Succeeded(answer.result)) {
    Count(answer.known);
    state_.m_currentResultStatus = answer.known.status;
    // Good needs no report; unknown gets none either, though Advance() stops at it. A revocation
    // is a successful check with a bad status: it is reported, yet Run() returns it rather than
    // raising.
    if (answer.known.status != CertificateStatus::kRevoked) return;
    error = state_.m_checkType == CheckType::kCheckingOscp ? eCertificateUntrustedByOscp
                                                           : eServerCertificateIsRevoked;
  }
  HttpsErrorReport report =
      chain_->MakeReport(error, url_, state_.m_currentCertId, stapling_checked_);
  if (url_.empty()) report.host = "cert_revoke_facade_unknown_url";
  report.pkiHost = pki_host_;
  report.pkiEndpoint = pki_endpoint_;
  errors_.Add(std::move(report));
}

bool RequestContext::Advance() {
  Trace(tracer_, kTraceInfo) << " currentState is " << state_;
  const result_t result = state_.m_currentCheckResult;
  // eNotInitialized means that no step has reported, which must not count as a failed source.
  const bool more =
      Failed(result) && result != eNotInitialized ? AdvanceAfterFailure() : AdvanceAfterSuccess();
  Trace(tracer_, kTraceInfo) << " newState is " << state_ << ": needToContinue: " << more;
  return more;
}

// Looks for another source for the same certificate. With two OCSP URLs and one CRL URL that all
// fail, the steps are OCSP 0, OCSP 1, CRL 0 and then false; the last failure stays in the state
// and Run() raises it.
bool RequestContext::AdvanceAfterFailure() {
  Trace(tracer_, kTraceInfo) << " Got error: " << Code(state_.m_currentCheckResult);
  switch (state_.m_checkType) {
    case CheckType::kCheckingOscpStatus:
      Trace(tracer_, kTraceInfo) << " Stappling failed";
      // One that merely proves nothing leaves it to the other sources, if there may be any.
      if (state_.m_currentCheckResult != eOcspResponseHasExpired) return false;
      // This compares the whole policy, not one flag: stapling alone permits no other source.
      if (policy_ == kRevocationOcspStapling) return false;
      // Record() has already reported the expired staple. Without this reset it would also be the
      // outcome if no later step had anything to ask.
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
  // CRLs stand in when there is no OCSP URL. A good OCSP answer needs a URL, so it doesn't get in
  // here and spares the certificate's CRLs.
  if (ocsp && ocsp_urls().empty() && !crl_urls().empty()) {
    Trace(tracer_, kTraceInfo) << " No oscp urls: Switching to crl checks";
    state_.m_checkType = CheckType::kCheckingCrls;
    return true;
  }
  if (state_.m_checkType == CheckType::kCheckingOscpStatus) stapling_checked_ = true;
  if (state_.m_currentCertId + 1 >= chain_->size()) {
    Trace(tracer_, kTraceInfo) << " All certs were checked, stop" << (ocsp ? " " : "");
    return false;
  }
  SwitchTo(state_.m_currentCertId + 1);
  return true;
}

void RequestContext::SwitchTo(std::uint32_t certificate) {
  const std::uint32_t left = std::exchange(state_.m_currentCertId, certificate);
  // The URL indexes belong to one certificate; if kept, they could point past the next one's
  // lists.
  state_.m_currentOscpUrlId = 0;
  state_.m_currentCrlUrlId = 0;
  state_.m_checkType = CheckType::kCheckingOscp;
  Trace(tracer_, kTraceDebug) << " Add checked certificate "
                              << TraceCertSubject{chain_->certificate(left)} << ": pushRes "
                              << left + 1;
  Trace(tracer_, kTraceInfo) << " Switching to cert " << certificate << " "
                             << TraceCertSubject{chain_->certificate(left)}
                             << ": m_oscpUrls: " << ocsp_urls() << "\nm_crlUrls: " << crl_urls();
}

}  // namespace network_services::certificate_revocation_checker
