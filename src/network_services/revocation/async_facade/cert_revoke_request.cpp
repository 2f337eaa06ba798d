/*
 * Carries out one check of a chain, from the stapled answer to the final report. The constructor
 * deals with the staple and stores its verdict or its error; Run then starts Walk, which raises
 * that error or goes through the certificates and lets AskAll query their sources. The steps share
 * current_, the certificate in hand, and status_, the latest verdict. Both ends of Run pass
 * through AllDone, which uses this state to describe a failure.
 */
#include "network_services/revocation/async_facade/cert_revoke_request.h"

#include <oxu/network_services/http/http_errors.h>

#include "network_services/socket/trace_prefix.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::certificate_revocation_checker {
namespace {

// Marks the trace lines of a check with the low 16 bits of its address, to tell concurrent checks
// apart: 0x7f12ab34 gives 0xab34. Two checks may share a mark, so it is no unique id.
ObjectPtr<ITracer> MakeCheckTracer(const void* check, ITracer* tracer) {
  const std::uintptr_t low_bits = reinterpret_cast<std::uintptr_t>(check) & 0xFFFF;
  return MakePrefixTracer(MakeObjectTracePrefix("cc", reinterpret_cast<const void*>(low_bits)),
                          tracer);
}

}  // namespace

// The tracer is made before the base class exists, which works because only the value of this is
// used.
CertRevokeRequest::CertRevokeRequest(const Parameters& parameters, ITracer* tracer)
    : ChainCheck(parameters, MakeCheckTracer(this, tracer), CheckedChain::FirstUrls::kIgnore) {
  Trace(tracer_, kTraceInfo) << "cert revoke request";
  if (!(policy_ & kRevocationOcspStapling)) {
    Trace(tracer_, kTraceInfo) << "OcspStapling is disabled by check policy";
  } else if (!parameters.stapled.empty()) {
    CheckStapled(parameters.stapled);
  } else {
    Trace(tracer_, kTraceInfo) << "OcspStapling is empty";
    // A missing staple matters only when no other source is permitted. Under a wider policy the
    // walk asks the other sources.
    if (policy_ == kRevocationOcspStapling) RequireNoStaple();
  }
}

CertRevokeRequest::~CertRevokeRequest() { Trace(tracer_, kTraceInfo) << "~cert revoke request"; }

// A server whose certificate names no responder has nothing to staple.
void CertRevokeRequest::RequireNoStaple() const {
  UrlList responders;
  if (Succeeded(GetOcspUrls(chain_->certificate(chain_->size() - 1), &responders))) {
    Trace(tracer_, kTraceError)
        << "CheckPolicy::OcspStapling is set, but stappling was not received";
    ThrowCheckResultFailed(eCertificateUntrustedByOscpStappling);
  }
  Trace(tracer_, kTraceWarning)
      << "CheckPolicy::OcspStapling is set, ocspstappling was not received, but oscpUrls are empty";
}

void CertRevokeRequest::CheckStapled(oxu::byte_range_t stapled) {
  stapled_ = true;
  try {
    const Known known = CheckStaple(stapled);
    Count(known);
    if (known.status == CertificateStatus::kRevoked) status_ = known.status;
  } catch (const std::exception&) {
    // An expired staple is dropped when other sources are permitted. Any other failure, or any
    // failure when the staple is the only source, is stored and raised later by Walk, so that it
    // passes through the reporting in Run.
    const bool proves_nothing = TraceCurrentException(tracer_, nullptr) == eOcspResponseHasExpired;
    if (!proves_nothing || policy_ == kRevocationOcspStapling) {
      staple_error_ = std::current_exception();
    }
  }
}

// A revoked certificate is reported to AllDone as an error but returned as an ordinary value.
// Exceptions are reported first and then passed on.
Step<Known> CertRevokeRequest::Run() {
  try {
    co_await Walk();
  } catch (const std::exception&) {
    AllDone(TraceCurrentException(tracer_, nullptr));
    throw;
  }
  AllDone(status_ == CertificateStatus::kRevoked ? eServerCertificateIsRevoked : sOk);
  co_return Known{status_, fresh_for_};
}

Step<> CertRevokeRequest::Walk() {
  if (staple_error_) std::rethrow_exception(staple_error_);
  if (status_ == CertificateStatus::kRevoked) co_return;
  if (stapled_) SwitchToNextCertificate();

  const auto has_urls = [this](std::size_t index) {
    return !chain_->ocsp_urls(index).empty() || !chain_->crl_urls(index).empty();
  };
  // The whole chain is scanned before any request, since a chain without a single address counts
  // as good, while a certificate without one is merely passed over.
  bool any_urls = false;
  for (std::size_t index = 0; index < chain_->size(); ++index) any_urls |= has_urls(index);
  if (!any_urls) {
    Trace(tracer_, kTraceInfo) << "Certificate chain doesnt have urls";
    status_ = CertificateStatus::kGood;
    co_return;
  }

  do {
    if (!has_urls(current_)) {
      Trace(tracer_, kTraceInfo) << "Cert  " << current_ << " doesnt have urls";
      // In a do-while loop this jumps to the condition, so the walk still moves on to the next
      // certificate.
      continue;
    }
    Trace(tracer_, kTraceInfo) << "Checking " << current_ << " certifiate ";
    // Cleared for each certificate, so that a failure report can't name a responder of the one
    // before. The unknown status is what lets the CRLs be asked below.
    pki_url_ = {};
    pki_endpoint_ = {};
    status_ = CertificateStatus::kUnknown;
    co_await AskAll(Source::kOcsp);
    if (status_ == CertificateStatus::kUnknown) co_await AskAll(Source::kCrl);
  } while (status_ != CertificateStatus::kRevoked && SwitchToNextCertificate());
}

// Returns false at the end of the chain and leaves current_ valid. With three certificates it goes
// from 0 to 1 to 2; then 2 + 1 reaches the size and nothing moves.
bool CertRevokeRequest::SwitchToNextCertificate() {
  if (current_ + 1 >= chain_->size()) return false;
  Trace(tracer_, kTraceDebug) << " Add checked certificate "
                              << TraceCertSubject{chain_->certificate(current_)} << ": pushRes "
                              << current_ + 1;
  ++current_;
  Trace(tracer_, kTraceInfo) << this << " Switching to cert " << current_ << " "
                             << TraceCertSubject{chain_->certificate(current_)}
                             << ": m_oscpUrls: " << chain_->ocsp_urls(current_)
                             << "\nm_crlUrls: " << chain_->crl_urls(current_);
  return true;
}

Step<> CertRevokeRequest::AskAll(Source source) {
  for (const string_t& url : urls(source, current_)) {
    // Compares addresses, not text, so an address listed twice is still told apart by its place.
    // This needs urls() to return the same container at each call.
    const bool is_first = &url == &urls(source, current_).front();
    if (!is_first) Trace(tracer_, kTraceInfo) << "switch to next ocsp url " << url;
    // A view, not a copy: the string in the chain must stay in place until AllDone has read it.
    pki_url_ = url;
    Answer answer;
    // A stored answer spares the request.
    if (const auto fresh = Look(source, current_, url)) {
      answer.known = *fresh;
    } else {
      const Task<Answer> asking = Ask();
      answer = co_await asking;
    }
    pki_endpoint_ = answer.pki_endpoint;
    if (Succeeded(answer.result)) {
      Count(answer.known);
      status_ = answer.known.status;
      if (status_ != CertificateStatus::kUnknown) co_return;
      // An unknown verdict moves on to the next address, as a failure does. Only a failure at the
      // last address raises: if A fails and B answers unknown, the function returns normally, but
      // if A answers unknown and B fails, B's error is raised.
      Trace(tracer_, kTraceInfo) << "got status Unknown";
    } else if (&url == &urls(source, current_).back()) {
      ThrowCheckResultFailed(answer.result);
    }
  }
}

void CertRevokeRequest::AllDone(result_t error) {
  Trace(tracer_, kTraceInfo) << " all done {";
  // The guard keeps a failure in making or delivering the report from replacing the outcome that
  // Run is about to return or raise.
  Guarded(tracer_, nullptr, [&] {
    if (Failed(error)) {
      HttpsErrorReport report = chain_->MakeReport(error, url_, current_, stapled_);
      report.pkiHost = pki_url_;
      report.pkiEndpoint = pki_endpoint_;
      errors_.Add(std::move(report));
    }
    // Delivery also happens after success, as errors_ may hold entries from earlier steps.
    errors_.Deliver(tracer_, this);
  });
  Trace(tracer_, kTraceInfo) << " all done }";
}

}  // namespace network_services::certificate_revocation_checker
