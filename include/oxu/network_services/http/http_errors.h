// The result codes of the HTTP clients, and their names. http_request.h says who hears which.
#pragma once

#include <cstdint>
#include <string_view>

#include <oxu/runtime/result.h>

namespace network_services {

// The one list of codes: constant, low bits, name in traces.
#define OXU_CLIENT_ERRORS(CODE)                                                           \
  CODE(eInvalidSslCertificatesPath, 0x01, "InvalidSslCertificatesPath")                   \
  CODE(eInvalidPeerCertificate, 0x02, "InvalidPeerCertificate")                           \
  CODE(eInvalidUrl, 0x03, "InvalidUrl")                                                   \
  CODE(eCouldntResolveProxy, 0x04, "CouldntResolveProxy")                                 \
  CODE(eCouldntResolveHost, 0x05, "CouldntResolveHost")                                   \
  CODE(eCouldntConnect, 0x06, "CouldntConnect")                                           \
  CODE(eTooManyRedirects, 0x07, "TooManyRedirects")                                       \
  CODE(eSslConnectError, 0x08, "SslConnectError")                                         \
  CODE(eProxyConnectForbidden, 0x09, "ProxyConnectForbidden")                             \
  CODE(eProxyConnectNoAuth, 0x0A, "ProxyConnectNoAuth")                                   \
  CODE(eProxyConnectOther, 0x0B, "ProxyConnectOther")                                     \
  CODE(eUnsupportedProtocol, 0x0C, "UnsupportedProtocol")                                 \
  CODE(eUnexpectedTlsProtocol, 0x0D, "UnexpectedTlsProtocol")                             \
  CODE(eUnexpectedSignatureAlgorithm, 0x0E, "UnexpectedSignatureAlgorithm")               \
  CODE(eUnexpectedCypherSuite, 0x0F, "UnexpectedCypherSuite")                             \
  CODE(eUnexpectedKeySize, 0x10, "UnexpectedKeySize")                                     \
  CODE(eUntrustedOscpSignature, 0x11, "UntrustedOscpSignature")                           \
  CODE(eUntrustedCrlSignature, 0x12, "UntrustedCrlSignature")                             \
  CODE(eCertificateUntrustedByOscpStappling, 0x13, "CertificateUntrustedByOscpStappling") \
  CODE(eCertificateUntrustedByOscp, 0x14, "CertificateUntrustedByOscp")                   \
  CODE(eServerCertificateIsRevoked, 0x15, "ServerCertificateIsRevoked")                   \
  CODE(eServerCertificateIsNotYetValid, 0x16, "ServerCertificateIsNotYetValid")           \
  CODE(eServerCertificateHasExpired, 0x17, "ServerCertificateHasExpired")                 \
  CODE(eCrlIsNotYetValid, 0x18, "CrlIsNotYetValid")                                       \
  CODE(eCrlHasExpired, 0x19, "CrlHasExpired")                                             \
  CODE(eOcspResponseIsNotYetValid, 0x1A, "OcspResponseIsNotYetValid")                     \
  CODE(eOcspResponseHasExpired, 0x1B, "OcspResponseHasExpired")                           \
  CODE(eOcspStapplingResponseIsNotYetValid, 0x1C, "OcspStapplingResponseIsNotYetValid")   \
  CODE(eOcspStapplingResponseHasExpired, 0x1D, "OcspStapplingResponseHasExpired")         \
  CODE(eUnexpectedNetworkError, 0x1E, "UnexpectedNetworkError")                           \
  CODE(eUnexpectedNetworkErrorOnCertificateRevocation, 0x1F,                              \
       "eUnexpectedNetworkErrorOnCertificateRevocation")                                  \
  CODE(eCertificateRevocationRequestLimitExceeded, 0x20,                                  \
       "eCertificateRevocationRequestLimitExceeded")

// The OR keeps the two parts apart only while a number fits in the low 16 bits: 0x03 gives
// 0xA0010003 for eInvalidUrl. A number above 0xFFFF would change the upper half, and IsClientError
// would no longer know the code.
#define OXU_DEFINE_CODE(constant, number, name) \
  inline constexpr oxu::result_t constant = static_cast<oxu::result_t>(0xA0010000u | number);
// Expands the list into one constant for each entry. The name goes unused here and serves the
// second expansion, in ClientErrorName, so a new entry gets its constant and its text together.
OXU_CLIENT_ERRORS(OXU_DEFINE_CODE)
#undef OXU_DEFINE_CODE

// Empty for any other code.
constexpr std::string_view ClientErrorName(oxu::result_t code) {
  // Two entries with the same number would give two equal case labels, which does not compile, so
  // the switch also keeps the numbers unique.
  switch (code) {
#define OXU_CASE(constant, number, name) \
  case constant:                         \
    return name;
    // The texts are string literals, so the views returned here stay valid for the whole run of
    // the program. The list is undefined after this function, so another expansion of it has to
    // stand before that point.
    OXU_CLIENT_ERRORS(OXU_CASE)
#undef OXU_CASE
  }
  return {};
}
#undef OXU_CLIENT_ERRORS

// Tests the upper half only, not membership in the list: 0xA0010021 passes too, though no entry
// has the number 0x21.
constexpr bool IsClientError(oxu::result_t code) {
  // For eInvalidUrl the shift turns 0xA0010003 into 0xA001, and the mask drops the top bit,
  // leaving 0x2001. So 0x20010003 passes as well. The parentheses are needed because == binds
  // tighter than &.
  return (static_cast<std::uint32_t>(code) >> 16 & 0x7FFF) == 0x2001;
}

// The text of whatever code a request ends with.
constexpr std::string_view HttpsErrorText(oxu::result_t code) {
  // The upper half alone decides who gives the text. A code in the clients' range that the list
  // lacks gives an empty view and is not passed on to ResultCodeToText.
  return IsClientError(code) ? ClientErrorName(code) : oxu::ResultCodeToText(code);
}

}  // namespace network_services
