/*
 * Combines OpenSSL's findings on a chain with the answers of the trust service. Judge asks the
 * service about all the certificates at once and looks for one that it both signs off and trusts.
 * If there is one, the chain is cut off there, provided that OpenSSL's findings below it allow
 * that. If the service answers nothing of use, or is absent, OpenSSL's flags decide. Exceptions
 * from these steps stop at CheckCertificatesByZev, which turns them into a refusal. After
 * construction the members are only read.
 */
#include "network_services/tls/verification/zev_checker.h"

#include <algorithm>
#include <charconv>

#include <oxu/runtime/get_interface.h>

#include "network_services/tls/features.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services {
namespace {

namespace zev = crypto::zev;
using oxu::Hex;
using oxu::kTraceInfo;
using oxu::kTraceWarning;
using oxu::Trace;

struct Entries {
  CertificateCheckResults results;
};

oxu::TraceStream& operator<<(oxu::TraceStream& stream, Entries entries) {
  for (const CertificateCheckResult& result : entries.results) {
    stream << "{" << result.der.size() << " bytes, 0x" << Hex(result.flags, 0) << "} ";
  }
  return stream;
}

// Two digits make a byte: "2A03" gives 0x2A and 0x03. Of "2G" from_chars reads only the first
// digit, so the end pointer falls short and this raises. An empty text gives no bytes.
oxu::bytes_t BytesFromHex(oxu::string_view_t text) {
  oxu::bytes_t bytes(text.size() / 2);
  if (text.size() % 2 != 0) oxu::ThrowCheckResultFailed(oxu::eInvalidArgument);
  for (std::size_t index = 0; index < bytes.size(); ++index) {
    const char* const digits = text.data() + index * 2;
    if (std::from_chars(digits, digits + 2, bytes[index], 16).ptr != digits + 2) {
      oxu::ThrowCheckResultFailed(oxu::eInvalidArgument);
    }
  }
  return bytes;
}

}  // namespace

ZevCertificatesChecker::ZevCertificatesChecker(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                                               oxu::string_view_t trace_tag, bool first_mode)
    : tracer_(MakePrefixTracer(trace_tag, tracer)) {
  // An early return leaves `verifier_` null. That is no error: Judge then goes by OpenSSL's flags
  // alone.
  if (IsZevChecksDisabled(locator, tracer_)) return;
  oxu::ObjectPtr<zev::IZevService> service;
  if (oxu::Failed(GetInterface(locator, service))) {
    Trace(tracer_, kTraceWarning)
        << "crypto::zev::IZevService is not available but UseZevTrust is set";
    return;
  }
  // A malformed value raises out of the constructor, so no checker comes into being with half a
  // purpose.
  purpose_ = BytesFromHex(GetFeatureValue(locator, tracer_, "HttpClient.ZevPurposeOid"));

  oxu::ObjectPtr<oxu::IObject> object;
  const oxu::result_t result =
      service->CreateVerifier(zev::kCertificateVerifier, first_mode ? 1 : 2, object.Ref());
  if (oxu::Failed(result)) oxu::ThrowCheckResultFailed(result);
  verifier_ = oxu::QueryInterfaceOrThrow<zev::IZevCertificateVerifier>(object.get());
  Trace(tracer_, oxu::kTraceDebug) << "ZevCertificatesChecker " << static_cast<const void*>(this);
}

bool ZevCertificatesChecker::CheckCertificatesByZev(CertificateCheckResults& results,
                                                    std::string& flags_text,
                                                    oxu::bytes_t* issuer) const {
  bool trusted = false;
  // When Judge raises, its result is never assigned and `trusted` stays false.
  const oxu::result_t judged = oxu::Guarded(tracer_, "CheckCertificatesByZev failure",
                                            [&] { trusted = Judge(results, flags_text, issuer); });
  // Marks the server's own certificate, so that a failure of the service shows in the results as
  // well as in the return value.
  if (oxu::Failed(judged) && !results.empty()) results.front().flags |= kCertificateTrustError;
  return trusted;
}

bool ZevCertificatesChecker::Judge(CertificateCheckResults& results, std::string& flags_text,
                                   oxu::bytes_t* issuer) const {
  Trace(tracer_, kTraceInfo) << "CheckCertificatesByZev. Openssl results: " << Entries{results};
  if (results.empty()) {
    Trace(tracer_, oxu::kTraceError) << "no server certificates provided";
    return false;
  }
  if (!verifier_) {
    Trace(tracer_, kTraceWarning) << "zev verifier is not available. returning Openssl verdict";
    return OpensslVerdict(results);
  }

  // Both lists have one entry for each certificate, in the order of `results`, so an index means
  // the same certificate in all three.
  const Answers answers = VerifyTlsCertificates(results);
  const std::vector<std::uint32_t> flags = ReadFlags(answers, flags_text);
  // Goes from the far end of the chain towards the server's certificate, so the trusted
  // certificate farthest from the server wins and as much of the chain as possible is kept.
  for (std::size_t index = flags.size(); index-- > 0;) {
    if (!(flags[index] & zev::kSigned) || !(flags[index] & zev::kTrusted)) continue;
    Trace(tracer_, kTraceInfo) << "Trusted result is found at " << index;
    // A refusal here is final: the search doesn't go on to a trusted certificate nearer to the
    // server.
    if (!AcceptZevTrustedPrefix(results.first(index + 1))) return false;
    oxu::ObjectPtr<zev::IZevTrustedIssuer> named;
    if (issuer && oxu::Succeeded(oxu::QueryInterface(answers[index].get(), named))) {
      // May raise, and so comes before `results` is cut: after a failure the caller still has the
      // whole chain.
      oxu::ThrowIfFailed(named->GetIssuer(issuer));
    }
    // Trust found at index 1 of three certificates keeps 0 and 1 and drops the third, whose faults
    // no longer count.
    results = results.first(index + 1);
    results.back().flags = 0;
    results.back().errors.clear();
    Trace(tracer_, kTraceInfo) << "Updated openssl results: " << Entries{results};
    return true;
  }
  // No certificate is both signed and trusted by now. A single signed one is enough to condemn the
  // chain, even if OpenSSL found no fault in it.
  for (std::size_t index = 0; index < flags.size(); ++index) {
    if (!(flags[index] & zev::kSigned)) continue;
    Trace(tracer_, kTraceInfo)
        << "Trusted & Signed is not found, but Signed and not Trusted result is found at " << index
        << " - chain is untrusted by zev";
    results.front().flags |= kCertificateTrustError;
    return false;
  }
  Trace(tracer_, kTraceWarning) << "Signed result is not found - return openssl verdict";
  return OpensslVerdict(results);
}

auto ZevCertificatesChecker::VerifyTlsCertificates(CertificateCheckResults results) const
    -> Answers {
  std::vector<oxu::byte_range_t> certificates(results.size());
  std::ranges::transform(results, certificates.begin(), &CertificateCheckResult::der);
  Answers answers;
  const oxu::result_t result = verifier_->VerifyTlsCertificates(certificates, purpose_, &answers);
  // An answer in part is let through, because the flags of each certificate are read and judged
  // one by one.
  if (oxu::Failed(result) && result != zev::eVerifiedInPart) oxu::ThrowCheckResultFailed(result);
  if (answers.size() != certificates.size()) oxu::ThrowCheckFailed();
  Trace(tracer_, kTraceInfo) << "VerifyTlsCertificates result: " << oxu::ResultCodeWithText{result};
  return answers;
}

std::vector<std::uint32_t> ZevCertificatesChecker::ReadFlags(const Answers& answers,
                                                             std::string& flags_text) const {
  std::vector<std::uint32_t> flags(answers.size());
  // Should a later answer fail, the text still holds the flags read before it.
  flags_text.clear();
  for (std::size_t index = 0; index < flags.size(); ++index) {
    if (!answers[index]) oxu::ThrowCheckFailed();
    const oxu::result_t read = answers[index]->GetVerificationResultFlags(&flags[index]);
    Trace(tracer_, oxu::kTraceDebug)
        << "GetVerificationResultFlags [" << index << "] result: " << Hex(read, 0)
        << " - flags: " << flags[index];
    if (oxu::Failed(read)) oxu::ThrowCheckResultFailed(read);
    // Eight hexadecimal digits hold any 32-bit number, and to_chars adds no terminator. Flags of 3
    // and 16 give "3,10".
    char digits[8];
    if (index != 0) flags_text += ',';
    flags_text.append(digits, std::to_chars(digits, std::end(digits), flags[index], 16).ptr);
  }
  return flags;
}

bool ZevCertificatesChecker::OpensslVerdict(CertificateCheckResults results) const {
  for (const CertificateCheckResult& result : results) {
    if (result.flags == 0) continue;
    Trace(tracer_, kTraceWarning) << "found openssl error in chain: " << Hex(result.flags, 0)
                                  << " verdict Untrusted";
    return false;
  }
  // An empty span passes. AcceptZevTrustedPrefix relies on this when the trusted certificate is
  // the server's own and has none before it.
  return true;
}

// The service can make up only for OpenSSL not knowing the certificate that it trusts.
bool ZevCertificatesChecker::AcceptZevTrustedPrefix(CertificateCheckResults prefix) const {
  const std::uint32_t flags = prefix.back().flags;
  // The flags are compared as a whole, not bit by bit: an expired certificate is refused, and so
  // is one that has both of the flags named here.
  if (flags != 0 && flags != kCertificateOtherError && flags != kCertificateTrustError) {
    Trace(tracer_, kTraceInfo) << "first certificate could not be trusted by openssl verdict "
                               << flags;
    return false;
  }
  Trace(tracer_, kTraceInfo) << "consider first certificate to be trusted (openssl verdict was "
                             << flags;
  // The certificates between the server and the trusted one must have no fault at all.
  return OpensslVerdict(prefix.first(prefix.size() - 1));
}

}  // namespace network_services
