// Why a server was refused: what the HTTP clients and the revocation checks tell the host.
#pragma once

#include <array>
#include <cstdint>

#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/vector.h>

namespace network_services {

struct CertificateInfo {
  std::array<std::uint8_t, 20> thumbprint{};  // SHA-1 of the DER form
  oxu::string_t issuer;                       // in one line, between single quotes
};

struct CertificateChainInfo {
  oxu::vector_t<CertificateInfo> certificates;
  bool ocspStappling = false;
};

// What is wrong with one certificate of a chain: bits of CertificateView::status.
enum CertificateErrorFlags : std::uint32_t {
  kCertificateOtherError = 1,  // among them an issuer that is not known
  kCertificateValidityError = 2,
  kCertificateSignatureError = 4,
  kCertificateTrustError = 8,
  kCertificateHostNameMismatch = 16,
};

// A fault of a server's chain.
struct CertificateErrorInfo {
  oxu::result_t code = oxu::sOk;  // one of <oxu/network_services/http/http_errors.h>
  oxu::string_t host;
  oxu::ip_endpoint_t endpoint;
  CertificateChainInfo chain;
  std::uint8_t depth = 0;  // which certificate of `chain` is meant
};

// A revocation check that failed, or found a certificate revoked.
struct HttpsErrorReport {
  oxu::result_t code = oxu::sOk;
  oxu::string_t host;
  oxu::ip_endpoint_t endpoint;
  oxu::string_t pkiHost;  // the server that was asked for the status
  oxu::ip_endpoint_t pkiEndpoint;
  CertificateChainInfo chain;
  std::uint8_t depth = 0;
};

struct VerificationErrors {
  oxu::vector_t<CertificateErrorInfo> verification;
  oxu::vector_t<HttpsErrorReport> revocation;

  bool empty() const { return verification.empty() && revocation.empty(); }
};

// An optional service of the host, called on the module's threads at the end of a request or a
// check that met errors. A chain that was accepted in spite of its errors is reported too.
struct IHttpsErrorSink : oxu::Interface<0xA42CCEA9> {
  virtual oxu::result_t HttpsErrorOccurs(const VerificationErrors& errors) = 0;
};

}  // namespace network_services
