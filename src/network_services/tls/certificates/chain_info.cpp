/*
 * Builds records of certificates, each with a SHA-1 thumbprint and the issuer's name, and writes
 * the errors that carry such records to a trace. The error operators share two helpers: the
 * operator opens a bracket, WriteServer adds the result and the server, and WriteChain lists the
 * certificates and closes the bracket.
 */
#include "network_services/tls/certificates/chain_info.h"

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/hex_text.h>

#include "network_services/tls/certificates/trace.h"

namespace network_services {
namespace {

template <class Error>
void WriteServer(oxu::TraceStream& stream, const Error& error) {
  stream << oxu::ResultCodeWithText{error.code, HttpsErrorText} << "; " << error.host << " : "
         << error.endpoint << "; ";
}

// Ends the entry that the operators below begin, so it has to be called last. The template serves
// both error types, which name these fields alike.
template <class Error>
oxu::TraceStream& WriteChain(oxu::TraceStream& stream, const Error& error) {
  stream << "#" << error.depth << ";\n";
  for (const auto& [thumbprint, issuer] : error.chain.certificates) {
    stream << "{ issuer " << issuer << " "
           << oxu::text::BytesToHex(thumbprint.data(), thumbprint.size()) << "} ";
  }
  return stream << " ocspStappling: " << error.chain.ocspStappling << "]\n";
}

}  // namespace

CertificateInfo MakeCertificateInfo(const X509* certificate) {
  CertificateInfo info;
  // With a null length OpenSSL does not report the size, so the thumbprint must have room for the
  // 20 bytes of SHA-1.
  if (X509_digest(certificate, EVP_sha1(), info.thumbprint.data(), nullptr) != 1) {
    oxu::ThrowCheckFailed();
  }
  info.issuer = QuotedName(X509_get_issuer_name(certificate));
  return info;
}

CertificateChainInfo MakeCertificateChainInfo(const STACK_OF(X509) * chain, bool ocsp_stapling) {
  CertificateChainInfo info{.certificates = {}, .ocspStappling = ocsp_stapling};
  // sk_X509_num gives -1 for a null stack, so a null chain skips the loop and yields a record
  // without certificates.
  for (int index = 0; index < sk_X509_num(chain); ++index) {
    info.certificates.push_back(MakeCertificateInfo(sk_X509_value(chain, index)));
  }
  return info;
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const CertificateErrorInfo& error) {
  WriteServer(stream << "Verification Error [", error);
  return WriteChain(stream, error);
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const HttpsErrorReport& error) {
  WriteServer(stream << "Revocation Error [", error);
  // Only a revocation error has a second server to name, between the peer and the chain.
  stream << "Pki " << error.pkiHost << " : " << error.pkiEndpoint << "; ";
  return WriteChain(stream, error);
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const VerificationErrors& errors) {
  for (const CertificateErrorInfo& error : errors.verification) stream << error;
  for (const HttpsErrorReport& error : errors.revocation) stream << error;
  return stream;
}

}  // namespace network_services
