/*
 * Turns the DER entries of a server's chain into OpenSSL certificates and collects for each the
 * OCSP and CRL URLs that the policy allows. On the way each certificate goes into one store and
 * gets a stack of those before it, and VerificationOf hands both to the checks. The constructor
 * does all of this in chain order, and the public methods only read the result. Decoded
 * certificates are taken from a memo where possible, so chains with the same bytes can share them.
 */
#include "network_services/revocation/x509/checked_chain.h"

#include <oxu/runtime/exception.h>

#include "network_services/tls/certificates/chain_info.h"
#include "network_services/url/url.h"

namespace network_services::certificate_revocation_checker {
namespace {

// An empty URL stays empty and one that doesn't parse gives an empty host, so a malformed URL
// can't keep an error report from being made.
string_view_t HostOf(string_view_t url) {
  try {
    return url.empty() ? url : network::ParseUrl(url).host;
  } catch (const network::UrlSyntaxError&) {
    return {};
  }
}

}  // namespace

CheckedChain::CheckedChain(ITracer* tracer, DerChain chain, CheckPolicy policy,
                           FirstUrls first_urls) {
  const ErrorScope errors;
  if (chain.empty() || !store_) ThrowCheckFailed();
  // The chain may begin with an intermediate that the client trusts.
  X509_STORE_set_flags(store(), X509_V_FLAG_PARTIAL_CHAIN);

  for (const oxu::byte_range_t bytes : chain) {
    const std::size_t index = entries_.size();
    // For index 2 this holds certificates 0 and 1, so its last is the next one up, as
    // FindAmongChecked expects. Pushing takes no reference: entries_ keeps them alive.
    openssl::X509StackPtr above(sk_X509_new_null());
    for (const Entry& checked : entries_) {
      if (sk_X509_push(above.get(), checked.certificate.get()) <= 0) throw std::bad_alloc();
    }
    Entry& entry = entries_.emplace_back(Entry{Decode(bytes), {}, {}, std::move(above)});
    X509* const certificate = entry.certificate.get();
    Trace(tracer, kTraceInfo) << " Cert # " << index << " " << TraceCertSubjectIssuer{certificate}
                              << TraceCertificatePem{certificate};

    const bool ignored = index == 0 && first_urls == FirstUrls::kIgnore;
    if (!(policy & kRevocationOcsp)) {
      Trace(tracer, kTraceInfo) << " OSCP is disabled by check policy";
    } else if (ignored) {
      Trace(tracer, kTraceInfo) << "ignoring oscp urls for first certificate";
    } else {
      GetOcspUrls(certificate, &entry.ocsp_urls);
    }
    if (!(policy & kRevocationCrl)) {
      Trace(tracer, kTraceInfo) << " CRL is disabled by check policy";
    } else if (ignored) {
      Trace(tracer, kTraceInfo) << "ignoring crl urls for first certificate";
    } else {
      GetCrlUrls(certificate, &entry.crl_urls);
    }
    Trace(tracer, kTraceInfo) << " Cert # " << index << " oscpUrls " << entry.ocsp_urls;
    Trace(tracer, kTraceInfo) << " Cert # " << index << " crlUrls " << entry.crl_urls;

    if (X509_STORE_add_cert(store(), certificate) != 1) {
      ThrowCheckFailedWithMessage("Failed adding cert to store " + SubjectAndIssuer(certificate));
    }
  }
}

// The bytes are the key, so equal DER gives the same object while the memo has it.
// Crl::VerifySignature, which compares signers by address, gains from that.
std::shared_ptr<X509> CheckedChain::Decode(oxu::byte_range_t bytes) {
  const std::string_view key(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (std::shared_ptr<X509> known = memo_->certificates.Find(key)) return known;

  const std::uint8_t* first = bytes.data();
  X509Ptr decoded(d2i_X509(nullptr, &first, static_cast<long>(bytes.size())));
  if (!decoded) ThrowCheckFailedWithMessage("Unable to parse certificate");
  // Has OpenSSL fill in now what it would on first use, when threads share the certificate.
  X509_get_extension_flags(decoded.get());
  const std::shared_ptr<X509> certificate = std::move(decoded);
  // Comes after the flags are filled in, because other threads can find the certificate from here
  // on.
  memo_->certificates.Add(key, certificate, bytes.size());
  return certificate;
}

std::vector<X509*> CheckedChain::certificates() const {
  std::vector<X509*> all;
  for (const Entry& entry : entries_) all.push_back(entry.certificate.get());
  return all;
}

HttpsErrorReport CheckedChain::MakeReport(result_t code, string_view_t url, std::size_t index,
                                          bool stapled) const {
  HttpsErrorReport report;
  report.code = code;
  report.host = HostOf(url);
  report.chain = MakeCertificateChainInfo(certificates(), stapled);
  report.depth = static_cast<std::uint8_t>(index);
  return report;
}

}  // namespace network_services::certificate_revocation_checker
