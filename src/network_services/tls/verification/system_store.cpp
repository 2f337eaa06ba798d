/*
 * Builds a chain from the given certificates to the system's CAs with OpenSSL and reports the
 * outcome in the numbers and words of Windows' certificate errors. CheckChainBySystemPolicy parses
 * the input, then VerifyWithSystemRoots verifies the chain, matches the host and looks at the CAs'
 * keys. Input of no use raises an exception, while a fault in the chain comes back as a
 * ChainStatus. Nothing is kept between calls: each builds its own store and context.
 */
#include "network_services/tls/verification/system_store.h"

#include <oxu/runtime/exception.h>

#include "network_services/tls/certificates/checks.h"
#include "network_services/tls/certificates/parse.h"
#include "network_services/url/url.h"

namespace network_services {
namespace {

namespace openssl = oxu::openssl;
using oxu::kTraceInfo;
using oxu::Trace;

// No RSA keys below 2048 bits and no signatures over SHA-1, as in a handshake. Outside one, OpenSSL
// would take any.
constexpr int kSecurityLevel = 2;

constexpr std::pair<std::uint32_t, std::string_view> kErrorNames[] = {
    {kCertificateOk, "OK"},
    {kCertificateRevoked, "CRYPT_E_REVOKED: The certificate or signature has been revoked."},
    {kNoRevocationCheck,
     "CRYPT_E_NO_REVOCATION_CHECK: The revocation function was unable to check revocation for the "
     "certificate."},
    {kRevocationOffline,
     "CRYPT_E_REVOCATION_OFFLINE: The revocation function was unable to check revocation because "
     "the revocation server was offline."},
    {kBadCertificateSignature,
     "TRUST_E_CERT_SIGNATURE: The signature of the certificate cannot be verified."},
    {kBadBasicConstraints,
     "TRUST_E_BASIC_CONSTRAINTS: The basic constraints of the certificate are not valid, or they "
     "are missing."},
    {kCertificateExpired,
     "CERT_E_EXPIRED: A required certificate is not within its validity period."},
    {kValidityPeriodNesting,
     "CERT_E_VALIDITYPERIODNESTING: The validity periods of the certification chain do not nest "
     "correctly."},
    {kUnknownCriticalExtension,
     "CERT_E_CRITICAL: The certificate is being used for a purpose other than the purpose "
     "specified by its CA."},
    {kUntrustedRoot,
     "CERT_E_UNTRUSTEDROOT: A certification chain processed correctly but terminated in a root "
     "certificate that is not trusted by the trust provider."},
    {kBrokenChain, "CERT_E_CHAINING: A chain of certificates was not correctly created."},
    {kUntrustedTestRoot,
     "CERT_E_UNTRUSTEDTESTROOT: The root certificate is a testing certificate, and policy settings "
     "disallow test certificates."},
    {kWrongUsage, "CERT_E_WRONG_USAGE: The certificate is not valid for the requested usage."},
    {kInvalidPolicy, "CERT_E_INVALID_POLICY: The certificate has an invalid policy."},
    {kInvalidCertificateName,
     "CERT_E_INVALID_NAME: The certificate has an invalid name. Either the name is not included in "
     "the permitted list, or it is explicitly excluded."},
};

// Never gives kCertificateOk, so a fault that has no case here can't pass for success.
CertificateStatusError StatusOf(int verify_error) {
  switch (verify_error) {
    case X509_V_ERR_CERT_NOT_YET_VALID:
    case X509_V_ERR_CERT_HAS_EXPIRED:
      return kCertificateExpired;
    case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
    case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
      return kUntrustedRoot;
    case X509_V_ERR_CERT_REVOKED:
      return kCertificateRevoked;
    case X509_V_ERR_INVALID_PURPOSE:
      return kWrongUsage;
    case X509_V_ERR_CERT_SIGNATURE_FAILURE:
      return kBadCertificateSignature;
    case X509_V_ERR_INVALID_CA:
    case X509_V_ERR_PATH_LENGTH_EXCEEDED:
      return kBadBasicConstraints;
    case X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION:
      return kUnknownCriticalExtension;
    case X509_V_ERR_INVALID_POLICY_EXTENSION:
    case X509_V_ERR_NO_EXPLICIT_POLICY:
      return kInvalidPolicy;
    case X509_V_ERR_PERMITTED_VIOLATION:
    case X509_V_ERR_EXCLUDED_VIOLATION:
      return kInvalidCertificateName;
  }
  // Takes in whatever has no closer match, such as a missing issuer or a key that is too weak for
  // kSecurityLevel.
  return kBrokenChain;
}

// A curve that a certificate spells out may look like a trusted one and have another generator.
bool PassesCve20200601Check(const STACK_OF(X509) * chain) {
  // Depth 0 is the server's own certificate, so this looks at the keys that sign the certificates
  // below them. A chain of one has none and passes.
  for (int depth = 1; depth < sk_X509_num(chain); ++depth) {
    const EVP_PKEY* const key = X509_get0_pubkey(sk_X509_value(chain, depth));
    if (!key) return false;
    if (EVP_PKEY_get_base_id(key) != EVP_PKEY_EC) continue;
    int spelled_out = 0;
    // A key that can't say how its curve was given is refused like one that spells it out.
    if (!EVP_PKEY_get_int_param(key, "decoded-from-explicit", &spelled_out) || spelled_out) {
      return false;
    }
  }
  // OpenSSL counts -1 for a null stack, so a missing chain fails here as an empty one does.
  return sk_X509_num(chain) > 0;
}

ChainStatus VerifyWithSystemRoots(oxu::TracerRef tracer, X509* server, STACK_OF(X509) * others,
                                  oxu::string_view_t host) {
  const openssl::X509StorePtr store(X509_STORE_new());
  const openssl::X509StoreContextPtr context(X509_STORE_CTX_new());
  // The context only borrows `server` and `others`, so the caller must keep both until this
  // function returns.
  if (!store || !context || !X509_STORE_set_default_paths(store.get()) ||
      !X509_STORE_CTX_init(context.get(), store.get(), server, others) ||
      !X509_STORE_CTX_set_default(context.get(), "ssl_server")) {
    Trace(tracer, oxu::kTraceWarning)
        << "CertGetCertificateChain failed. Last error - " << ERR_peek_last_error();
    // Here `checked` is false while `error` is still kCertificateOk. Callers must therefore ask
    // trusted(), or look at both fields, and not at `error` alone.
    return {};
  }
  // Has to be set before X509_verify_cert, which applies it to the keys and signatures of the
  // chain.
  X509_VERIFY_PARAM_set_auth_level(X509_STORE_CTX_get0_param(context.get()), kSecurityLevel);
  ChainStatus status{.checked = true};
  if (X509_verify_cert(context.get()) != 1) {
    // Only one fault is reported. One in the chain hides a wrong host name, as the name is
    // compared only after the chain has been verified.
    status.error = StatusOf(X509_STORE_CTX_get_error(context.get()));
  } else if (!MatchesHost(server, host)) {
    status.error = kHostNameMismatch;
  }
  const STACK_OF(X509)* const chain = X509_STORE_CTX_get0_chain(context.get());
  // Runs after a failed verification too, on as much of the chain as OpenSSL has built. A refusal
  // here replaces the status found above with an unchecked one.
  if (!PassesCve20200601Check(chain)) {
    Trace(tracer, kTraceInfo) << "Certificate untrusted by CVE-2020-0601 check";
    return {};
  }
  // OpenSSL puts the server's certificate first and ChainStatus puts it last: three certificates
  // are copied in the order 2, 1, 0.
  for (int depth = sk_X509_num(chain); depth-- > 0;) {
    status.chain.push_back(EncodeCertificate(sk_X509_value(chain, depth)));
  }
  Trace(tracer, kTraceInfo) << "CertVerifyCertificateChainPolicy result - 1, error - "
                            << +status.error;
  return status;
}

X509Ptr ParseServerCertificate(std::span<const oxu::byte_range_t> certificates) {
  if (certificates.empty()) oxu::ThrowCheckFailed();
  // d2i_X509 moves the pointer that it is given past what it has read, hence the local copy.
  const std::uint8_t* der = certificates.front().data();
  X509Ptr server(d2i_X509(nullptr, &der, static_cast<long>(certificates.front().size())));
  if (!server) oxu::ThrowCheckFailed();
  return server;
}

}  // namespace

std::string_view CertificateErrorName(std::uint32_t error) {
  for (const auto& [known, name] : kErrorNames) {
    if (known == error) return name;
  }
  return "UNKNOWN_ERROR: Unrecognized or undocumented certificate error code.";
}

ChainStatus CheckChainBySystemPolicy(oxu::TracerRef tracer, oxu::string_view_t url,
                                     std::span<const oxu::byte_range_t> certificates) {
  const oxu::CryptoSslModuleRef module;
  const openssl::ErrorScope errors;
  // Must come first: it raises on an empty list, for which the subspan(1) below would be
  // undefined.
  const X509Ptr server = ParseServerCertificate(certificates);
  // The stack is filled with bare pointers and this vector holds the certificates. Being declared
  // before the stack, it also outlives it.
  std::vector<X509Ptr> owned;
  const openssl::X509StackPtr others(sk_X509_new_null());
  for (const oxu::byte_range_t der : certificates.subspan(1)) {
    X509* const other = owned.emplace_back(ParseDerCertificate(tracer, der)).get();
    if (!others || sk_X509_push(others.get(), other) <= 0) oxu::ThrowCheckFailed();
  }
  const oxu::network::UrlParts parts = oxu::network::ParseUrl(url);
  // Without a host there is nothing that the certificate could prove, so this raises instead of
  // giving a verdict.
  if (parts.host.empty()) oxu::ThrowCheckFailed();
  return VerifyWithSystemRoots(tracer, server.get(), others.get(), parts.host);
}

}  // namespace network_services
