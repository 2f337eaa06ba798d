// OpenSSL calls back for each fault while it builds the chain, then for each certificate from the
// top down, and then once more for each fault of name constraints and policies. Faults are only
// noted on the way; the verdict falls when the server's own certificate has had its turn, and again
// at every fault after that.
#include "network_services/tls/verification/chain_verifier.h"

#include <algorithm>

#include <oxu/runtime/exception.h>

#include "network_services/tls/certificates/chain_info.h"
#include "network_services/tls/certificates/checks.h"
#include "network_services/tls/certificates/parse.h"
#include "network_services/tls/certificates/trace.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_services {
namespace {

using oxu::kTraceDebug;
using oxu::kTraceError;
using oxu::kTraceInfo;
using oxu::kTraceWarning;
using oxu::Trace;

// Only faults of dates have codes of their own; an unknown issuer, for one, gives
// eInvalidPeerCertificate.
oxu::result_t ReportedCode(int error) {
  switch (error) {
    case X509_V_ERR_CERT_NOT_YET_VALID:
    case X509_V_ERR_ERROR_IN_CERT_NOT_BEFORE_FIELD:
      return eServerCertificateIsNotYetValid;
    case X509_V_ERR_CERT_HAS_EXPIRED:
    case X509_V_ERR_ERROR_IN_CERT_NOT_AFTER_FIELD:
      return eServerCertificateHasExpired;
  }
  return eInvalidPeerCertificate;
}

// Judges by the time in the store's parameters, where a fixed one takes the place of the clock. A
// negative position lies before notBefore, a positive one after notAfter.
int ValidityError(const X509* certificate, X509_STORE_CTX* store) {
  const int position =
      X509_cmp_timeframe(X509_STORE_CTX_get0_param(store), X509_get0_notBefore(certificate),
                         X509_get0_notAfter(certificate));
  if (position == 0) return X509_V_OK;
  return position < 0 ? X509_V_ERR_CERT_NOT_YET_VALID : X509_V_ERR_CERT_HAS_EXPIRED;
}

const char* OkText(bool ok) { return ok ? "ok" : "not ok"; }

}  // namespace

// One call of OpenSSL.
struct ChainVerifier::Step {
  bool preverified;
  int error;
  X509* certificate;
  STACK_OF(X509) * chain;
  int depth;
  int length;

  // Depth counts from the server's own certificate at 0, so in a chain of three the top is at
  // depth 2.
  bool IsTop() const { return depth + 1 == length; }
  // Its signature proves nothing. That of a server which sent no issuers is all the proof there is.
  bool IsAnchor() const { return IsTop() && (depth != 0 || X509_self_signed(certificate, 0) == 1); }
  // The server sent its own certificate alone, and its issuer is not known.
  bool IsLoneLeaf() const {
    // The error counts only while preverified is false, since the store may still hold one from an
    // earlier call.
    return !preverified && error == X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE;
  }
};

ChainVerifier::ChainVerifier(oxu::TracerRef tracer, TrustPolicy policy, VerifiedServer server)
    : tracer_(tracer.get()), policy_(std::move(policy)), server_(std::move(server)) {}

bool ChainVerifier::Verify(bool preverified, X509_STORE_CTX* store) noexcept {
  // Stays false unless Examine returns true, so an exception on the way counts as a refusal.
  bool go_on = false;
  oxu::Guarded(tracer_, "verify callback", [&] { go_on = Examine(preverified, store); });
  // A verdict can fall more than once. When a later fault is refused, what an earlier acceptance
  // left behind must go, or the refused chain would still look accepted.
  if (!go_on) {
    refused_ = true;
    handler_vouched_ = false;
    accepted_.clear();
    trusted_issuer_.clear();
  }
  return go_on;
}

bool ChainVerifier::Examine(bool preverified, X509_STORE_CTX* store) {
  Trace(tracer_, kTraceInfo) << "verify callback. preverify ok " << preverified;
  STACK_OF(X509)* const chain = X509_STORE_CTX_get0_chain(store);
  // The pointers are borrowed from the store and serve for this call only. A chain that is null
  // has the length -1, which KeepChain turns down.
  const Step step{.preverified = preverified,
                  .error = X509_STORE_CTX_get_error(store),
                  .certificate = X509_STORE_CTX_get_current_cert(store),
                  .chain = chain,
                  .depth = X509_STORE_CTX_get_error_depth(store),
                  .length = sk_X509_num(chain)};
  if (!step.certificate) {
    Trace(tracer_, kTraceError) << " Req : server certificate is not available";
    return false;
  }
  // Comes before all that notes a fault, for it makes sure that results_ has an entry at this
  // depth. It also runs ahead of the waiver below, so a changed certificate is refused even after
  // one.
  KeepChain(step);
  if (leaf_waived_) {
    Trace(tracer_, kTraceInfo) << " Ignoring additional callbacks for "
                               << TraceCertSubjectIssuer{step.certificate}
                               << " custom handler returned overallStatusOk";
    return true;
  }
  Trace(tracer_, kTraceInfo) << "verify callback for \"" << TraceCertSubjectIssuer{step.certificate}
                             << "\", pre/depth/err " << preverified << "/" << step.depth << "/"
                             << step.error << " chain size: " << step.length << ": isLast "
                             << step.IsTop()
                             << ": zev check: " << (policy_.trust_checker ? "yes" : "no") << ": "
                             << TraceCertificatePem{step.certificate};

  if (!preverified) NoteError(step, step.error);
  // OpenSSL looks at such a certificate's dates only afterwards, when the verdict waives the rest.
  if (step.IsLoneLeaf()) {
    // An expired certificate without a known issuer thus shows the judges both faults; one in date
    // gives X509_V_OK, which is 0, and adds nothing.
    if (const int error = ValidityError(step.certificate, store)) NoteError(step, error);
  }
  if (!CheckHostName(step) || !CheckDemands(step)) return false;
  // Depth 0 alone doesn't mark the end, as faults of the server's certificate come with it too.
  // For an expired one below its issuers, the call with the fault only notes it, and the
  // preverified call that follows brings the verdict.
  const bool is_last_call = step.depth == 0 && (preverified || step.IsLoneLeaf());
  return is_last_call || decided_ ? Decide(step) : true;
}

// The chain may grow after the first call: a weak key of the server is told before it is built.
// When the server renegotiates, it is another one altogether.
void ChainVerifier::KeepChain(const Step& step) {
  // Everything later indexes the chain and results_ by this depth without another check.
  if (step.depth < 0 || step.depth >= step.length) {
    Trace(tracer_, kTraceError) << "unexpected depth " << step.depth << " / " << step.length;
    oxu::ThrowCheckResultFailed(oxu::eUnexpected);
  }
  // Compares the encoded bytes, as a new handshake brings a new object even for the same
  // certificate. Once decided_ is set, der_ has at least one entry.
  if (decided_ && EncodeCertificate(sk_X509_value(step.chain, 0)) != der_.front()) {
    oxu::ThrowCheckResultFailedWithMessage(eInvalidPeerCertificate,
                                           "server changed its certificate");
  }
  if (der_.size() < static_cast<std::size_t>(step.length)) {
    Trace(tracer_, kTraceDebug) << "chain size is #" << step.length;
    // Only the new depths are encoded: with one known and a length of three, those at 1 and 2 are
    // added.
    for (int depth = static_cast<int>(der_.size()); depth < step.length; ++depth) {
      der_.push_back(EncodeCertificate(sk_X509_value(step.chain, depth)));
    }
    // Entries already there keep their flags and errors, so faults noted before the chain grew
    // still reach the judges.
    results_.resize(der_.size());
    for (std::size_t depth = 0; depth < der_.size(); ++depth) results_[depth].der = der_[depth];
  }
  Trace(tracer_, kTraceDebug) << "Add certificate " << step.length - step.depth - 1 << " to chain #"
                              << results_.size();
}

void ChainVerifier::NoteError(const Step& step, int error) {
  Trace(tracer_, kTraceError) << " preverify_ok is not ok " << step.preverified << ": " << error
                              << ": '" << X509_verify_cert_error_string(error) << "'";
  // Leaves openssl_error_ and the results untouched, so without a judge Decide accepts, and a
  // judge is shown no such error.
  if (policy_.settings->AcceptsAnyServer()) {
    Trace(tracer_, kTraceInfo) << " Ignoring error " << error << ": no certs are provided";
    return;
  }
  // Stays set for all later verdicts; from here on only a judge can still have the chain accepted.
  openssl_error_ = true;
  results_[step.depth].flags |= VerifyErrorToFlags(error);
  results_[step.depth].errors.push_back(error);
  Report(ReportedCode(error), step);
}

bool ChainVerifier::CheckHostName(const Step& step) {
  // The flag is set only at depth 0, because the first condition cuts the second short. A call for
  // an issuer therefore doesn't use up the one check.
  if (step.depth != 0 || std::exchange(host_checked_, true)) return true;
  if (policy_.settings->skip_host_name_check) {
    Trace(tracer_, kTraceWarning) << "Certificate subject name check was skipped by settings!";
    return true;
  }
  if (policy_.settings->AcceptsAnyServer()) {
    Trace(tracer_, kTraceWarning)
        << "Certificate subject name check was skipped by DontUseCaCertificates strategy!";
    return true;
  }
  const std::string& name = server_.expected_name.empty() ? server_.host : server_.expected_name;
  if (MatchesHost(step.certificate, name)) return true;

  Trace(tracer_, kTraceError) << " check certificate common name failed " << name;
  Report(eInvalidPeerCertificate, step);
  // Noted as a flag and not among the errors, so on its own it doesn't count as a fault when
  // AskJudges sets handler_vouched_.
  results_.front().flags |= kCertificateHostNameMismatch;
  // A handler can see the flag and decide for itself; without one the connection is refused at
  // once, even where there is a trust checker.
  return static_cast<bool>(policy_.handler);
}

// Runs at every call that gets this far and refuses on the spot, before Decide, so no judge can
// waive these demands.
bool ChainVerifier::CheckDemands(const Step& step) {
  const TlsSettings& settings = *policy_.settings;
  const std::uint32_t minimum_rsa = settings.config.certificateRsaPublicKeySize;
  const std::uint32_t minimum_ec = settings.config.certificateECDSAPublicKeySize;
  // A minimum of 0 for both kinds of key turns the check off; one that is set is enough to run it.
  if ((minimum_rsa != 0 || minimum_ec != 0) &&
      !CheckServerCertificateSize(tracer_, step.certificate, minimum_rsa, minimum_ec)) {
    Report(eUnexpectedKeySize, step);
    Trace(tracer_, kTraceError) << " CheckServerCertificateSize failed ";
    return false;
  }
  // In a chain of three, depths 0 and 1 are checked and the top is not. A lone certificate is
  // checked unless it is self-signed.
  if (!settings.signature_algorithms.empty() && !step.IsAnchor() &&
      !CheckCertificateSignatureAlgorithm(tracer_, step.certificate,
                                          settings.signature_algorithms)) {
    Report(eUnexpectedSignatureAlgorithm, step);
    Trace(tracer_, kTraceError) << " CheckCertificateSignatureAlgorithm failed ";
    return false;
  }
  return true;
}

bool ChainVerifier::Decide(const Step& step) {
  const oxu::bytes_t& purpose = policy_.settings->purpose_oid;
  // The exchange must stand first, so that decided_ is set even where no purpose is asked for. The
  // first verdict always falls at depth 0, hence the purpose is sought in the server's own
  // certificate; later faults may concern another one and skip this.
  if (!std::exchange(decided_, true) && !purpose.empty() &&
      !CheckCertificateOid(tracer_, step.certificate, purpose)) {
    Report(eInvalidPeerCertificate, step);
    return false;
  }

  std::size_t length = step.length;
  bool accepted = !openssl_error_;
  // A judge's answer replaces OpenSSL's in both directions: it can accept a chain with faults and
  // refuse one without.
  if (policy_.trust_checker || policy_.handler) {
    accepted = AskJudges(step, &length);
  } else {
    Trace(tracer_, kTraceInfo) << ": '" << server_.host
                               << "': (no handler) overallStatus: " << accepted;
  }
  if (accepted) {
    Accept(step, length);
  } else if (oxu::Succeeded(last_error_)) {  // only a judge minds it, and the host should hear too
    Report(eInvalidPeerCertificate, step);
  }
  return accepted;
}

// `length` becomes that of the chain up to where the trust service vouches for it.
bool ChainVerifier::AskJudges(const Step& step, std::size_t* length) {
  // The judges work on a copy, so what they cut or change doesn't touch results_, which a later
  // verdict starts from again.
  std::vector<CertificateCheckResult> copy(results_.begin(), results_.begin() + *length);
  CertificateCheckResults results(copy);
  bool accepted = false;
  if (policy_.trust_checker) {
    Trace(tracer_, kTraceInfo) << "Call zev checker " << results.size();
    // The checker may be asked again at a later fault, and the issuer of the earlier answer must
    // not linger.
    trusted_issuer_.clear();
    accepted =
        policy_.trust_checker->CheckCertificatesByZev(results, trust_flags_, &trusted_issuer_);
    Trace(tracer_, kTraceInfo) << "zev checker : '" << server_.host
                               << "': validation result: " << OkText(accepted);
  }
  if (policy_.handler) {
    // Counted after the checker and before the handler, so these are the faults that the handler
    // is given.
    const bool has_fault =
        std::ranges::any_of(results, [](const auto& result) { return !result.errors.empty(); });
    Trace(tracer_, kTraceInfo) << "Call custom certificate handler " << results.size();
    // Where both judges exist, the handler has the last word and its answer overwrites the
    // checker's.
    accepted = policy_.handler(results);
    Trace(tracer_, kTraceInfo) << "certificates handler: '" << server_.host
                               << "': validation result: " << OkText(accepted);
    // Accepting a chain without errors vouches for nothing, so that alone doesn't waive the
    // revocation checks.
    handler_vouched_ = accepted && has_fault;
    if (handler_vouched_) {
      Trace(tracer_, kTraceInfo) << " will not perform certificate revocation checks. custom "
                                    "certificate handler returned status Ok";
    }
  }
  // Lets Examine pass the calls still to come for this certificate, such as one for its dates,
  // which were noted before the judges were asked.
  leaf_waived_ = accepted && step.IsLoneLeaf() && results.size() == 1;
  if (leaf_waived_) {
    Trace(tracer_, kTraceInfo) << " Custom handler ignored could not verify leaf signature";
  }
  *length = results.size();
  return accepted;
}

// With the top certificate also where OpenSSL doesn't know its issuer: the revocation check needs
// it to ask about the next one.
void ChainVerifier::Accept(const Step& step, std::size_t length) {
  accepted_.clear();
  // Goes from the top down to the server's own. If the judges cut a chain of three to two, depths
  // 1 and 0 are kept and the former top is left out; a length of 0 keeps none.
  for (auto depth = static_cast<int>(length); depth-- > 0;) {
    X509* const certificate = sk_X509_value(step.chain, depth);
    accepted_.push_back(oxu::openssl::Share(certificate));
    Trace(tracer_, oxu::kTraceDetail)
        << " delaying certificate revocation check for " << TraceCertSubject{certificate};
  }
}

// reports_ keeps every fault in order, last_error_ just the latest. A lone expired certificate
// first gives eInvalidPeerCertificate for its issuer, then eServerCertificateHasExpired, which
// stays unless another report follows. The chain is described right away, as it is only borrowed.
void ChainVerifier::Report(oxu::result_t code, const Step& step) {
  last_error_ = code;
  reports_.push_back({.code = code,
                      .host = oxu::string_t(server_.host),
                      .endpoint = server_.endpoint,
                      .chain = MakeCertificateChainInfo(step.chain, false),
                      .depth = static_cast<std::uint8_t>(step.depth)});
}

}  // namespace network_services
