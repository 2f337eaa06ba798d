/*
 * Turns settings into OpenSSL contexts for four cases: server and client, each with certificates
 * or with a pre-shared key. Every context starts in NewContext, which switches off renegotiation,
 * tickets and the session cache. The certificate cases then load their own chain, the trusted
 * roots and a cipher policy, while the pre-shared key cases allow TLS 1.3 alone and narrow its
 * suites to the requested ones. A step that fails raises through Require, so a half-configured
 * context is never returned.
 */
#include "network_services/secure_transport/tls/contexts.h"

#include <algorithm>
#include <vector>

#include "openssl/cipher_list.h"

namespace oxu::secure_transport {
namespace {

using iana_cipher_suite::cipher_suite;

// Holds for TLS 1.2, in order of preference. Each entry has an ephemeral key exchange (ECDHE or
// DHE), so a certificate key that leaks later doesn't open recorded traffic.
constexpr char kStrongCipherList[] =
    "ECDHE-RSA-AES256-GCM-SHA384:ECDHE-RSA-AES128-GCM-SHA256:ECDHE-RSA-AES256-SHA384:"
    "ECDHE-RSA-AES128-SHA256:ECDHE-ECDSA-AES128-GCM-SHA256:ECDHE-ECDSA-AES256-GCM-SHA384:"
    "ECDHE-ECDSA-AES128-SHA256:ECDHE-ECDSA-AES256-SHA384:ECDHE-RSA-CHACHA20-POLY1305:"
    "DHE-RSA-CHACHA20-POLY1305:DHE-RSA-AES128-SHA256:DHE-RSA-AES256-SHA256:"
    "DHE-RSA-AES256-GCM-SHA384";
// OpenSSL configures TLS 1.3 suites by a call of their own and doesn't take them from the cipher
// list above, so both lists are needed.
constexpr char kStrongTls13Suites[] =
    "TLS_AES_128_GCM_SHA256:TLS_AES_256_GCM_SHA384:TLS_CHACHA20_POLY1305_SHA256:"
    "TLS_AES_128_CCM_SHA256";

openssl::SslContextPtr NewContext(const SSL_METHOD* method) {
  openssl::SslContextPtr context(SSL_CTX_new(method));
  Require(context != nullptr);
  // The peer is judged once, after the first handshake. And a ticket would come back as the
  // identity of a pre-shared key that nobody knows, which ends the handshake.
  SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_TICKET);
  SSL_CTX_set_session_cache_mode(context.get(), SSL_SESS_CACHE_OFF);
  // For TLS 1.3 the option SSL_OP_NO_TICKET only changes the kind of ticket; a count of zero is
  // what stops the server from sending any.
  Require(SSL_CTX_set_num_tickets(context.get(), 0) == 1);
  return context;
}

// The decoder moves `next` past what it has parsed, so comparing it with the end refuses trailing
// bytes. With a certificate of 900 bytes in a block of 901, `next` stops at 900 and the check
// raises.
template <class Owner, class Decoder>
Owner DecodeExactly(const Decoder& decode, byte_range_t der) {
  Require(!der.empty());
  const std::uint8_t* next = der.begin();
  Owner object(decode(nullptr, &next, static_cast<long>(der.size())));
  Require(object && next == der.end());
  return object;
}

openssl::X509Ptr DecodeCertificate(byte_range_t der) {
  return DecodeExactly<openssl::X509Ptr>(d2i_X509, der);
}

// The chain starts with the own certificate, followed by its issuers. The list is a by-value
// parameter, so removing the first entry affects only this copy.
void Present(SSL_CTX* context, certificate_list_t chain, byte_range_t key) {
  Require(!chain.empty());
  Require(SSL_CTX_use_certificate(context, DecodeCertificate(chain[0]).get()) == 1);
  chain.remove_prefix(1);
  for (const byte_range_t der : chain) {
    openssl::X509Ptr issuer = DecodeCertificate(der);
    // Unlike SSL_CTX_use_certificate, this call takes over the caller's reference, but only when
    // it succeeds. So the pointer is released after the check; released earlier, the certificate
    // would leak on failure.
    Require(SSL_CTX_add_extra_chain_cert(context, issuer.get()) == 1);
    (void)issuer.release();
  }
  const auto decoded = DecodeExactly<openssl::KeyPtr>(d2i_AutoPrivateKey, key);
  Require(SSL_CTX_use_PrivateKey(context, decoded.get()) == 1);
  // Compares the key with the certificate loaded above, so a mismatched pair fails here and not in
  // the first handshake.
  Require(SSL_CTX_check_private_key(context) == 1);
}

void Trust(SSL_CTX* context, certificate_list_t roots, std::int32_t max_depth) {
  Require(!roots.empty());
  // The store still belongs to the context and must not be freed here. Adding a certificate takes
  // a reference of its own, so the decoded temporary may go.
  X509_STORE* const store = SSL_CTX_get_cert_store(context);
  for (const byte_range_t der : roots) {
    Require(X509_STORE_add_cert(store, DecodeCertificate(der).get()) == 1);
  }
  // The default value is a marker for leaving OpenSSL's own limit in place, and is not passed on
  // as a depth.
  if (max_depth != kDefaultChainDepth) SSL_CTX_set_verify_depth(context, max_depth);
}

void ApplyCipherPolicy(SSL_CTX* context, std::uint64_t policy) {
  switch (policy) {
    case kDefaultCiphers:
      return;
    case kIntegrityOnly:
      // The cipher list doesn't govern TLS 1.3, which would otherwise be negotiated with
      // encrypting suites. NULL-SHA authenticates the data but leaves it readable, and OpenSSL
      // admits such a suite only at security level 0.
      Require(SSL_CTX_set_max_proto_version(context, TLS1_2_VERSION) == 1);
      SSL_CTX_set_security_level(context, 0);
      return Require(openssl::SSL_CTX_set_cipher_list_orig(context, "NULL-SHA") == 1);
    case kStrongCiphers:
      Require(SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION) == 1);
      Require(openssl::SSL_CTX_set_cipher_list_orig(context, kStrongCipherList) == 1);
      return Require(SSL_CTX_set_ciphersuites(context, kStrongTls13Suites) == 1);
  }
  ThrowCheckFailed();
}

openssl::SslContextPtr NewPskContext(const SSL_METHOD* method) {
  openssl::SslContextPtr context = NewContext(method);
  Require(SSL_CTX_set_min_proto_version(context.get(), TLS1_3_VERSION) == 1);
  // Strikes suites from the list for older protocols; the TLS 1.3 suites stay, and FilterSuites
  // then finds them in the context.
  Require(openssl::SSL_CTX_set_cipher_list_orig(context.get(), "DEFAULT:!TLSv1.2:!TLSv1.0") == 1);
  return context;
}

struct FilteredSuites {
  std::string names;  // in the context's order
  std::vector<cipher_suite> missing;
};

// Walks the context's suites, so the names follow its preference and not the order of the request.
// Each offered suite uses up one requested entry, and what is left over is missing. If the context
// offers 0x1302 before 0x1301, a request for {0x13, 0x01} and {0xFF, 0xFF} gives the name of
// 0x1302, then that of 0x1301, and nothing missing.
FilteredSuites FilterSuites(const SSL_CTX* context, std::vector<cipher_suite> requested) {
  FilteredSuites suites{{}, std::move(requested)};
  const STACK_OF(SSL_CIPHER)* const offered = SSL_CTX_get_ciphers(context);
  for (int index = 0; index < sk_SSL_CIPHER_num(offered); ++index) {
    const SSL_CIPHER* const cipher = sk_SSL_CIPHER_value(offered, index);
    // Resolve is applied only for the comparison, so `missing` keeps the values as they were
    // requested and the traces show those.
    const auto match = std::ranges::find(suites.missing, SuiteOf(cipher), Resolve);
    if (match == suites.missing.end()) continue;
    if (!suites.names.empty()) suites.names += ':';
    suites.names += SSL_CIPHER_get_name(cipher);
    suites.missing.erase(match);
  }
  return suites;
}

void AllowSuites(SSL_CTX* context, const std::string& names) {
  // OpenSSL accepts an empty list and would then have no TLS 1.3 suite at all, so it is refused
  // here.
  Require(!names.empty());
  Require(SSL_CTX_set_ciphersuites(context, names.c_str()) == 1);
}

void TraceMissed(TracerRef tracer, std::uint32_t level, cipher_suite suite, const char* suffix) {
  Trace(tracer, level) << "Secure session: missed 0x" << Hex(suite.high, 0) << ", 0x"
                       << Hex(suite.low, 0) << suffix;
}

}  // namespace

openssl::SslContextPtr MakeServerContext(const TlsServerSettings& settings) {
  const openssl::ErrorScope errors;
  openssl::SslContextPtr context = NewContext(TLS_server_method());
  Present(context.get(), settings.certificateChain, settings.privateKey);
  // With SSL_VERIFY_PEER alone a server lets a client without a certificate pass; the second flag
  // ends that handshake.
  SSL_CTX_set_verify(
      context.get(),
      settings.verifyPeer ? SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT : SSL_VERIFY_NONE,
      nullptr);
  if (settings.verifyPeer) Trust(context.get(), settings.rootCertificates, settings.maxChainDepth);
  ApplyCipherPolicy(context.get(), settings.ciphers);
  return context;
}

openssl::SslContextPtr MakeClientContext(const TlsClientSettings& settings) {
  const openssl::ErrorScope errors;
  openssl::SslContextPtr context = NewContext(TLS_client_method());
  // Roots are required of each client. The verify mode stays at OpenSSL's default, which lets the
  // handshake go on after a bad certificate; SecureSession::JudgePeer reads the verdict
  // afterwards.
  Trust(context.get(), settings.rootCertificates, settings.maxChainDepth);
  if (!settings.certificateChain.empty() && !settings.privateKey.empty()) {
    Present(context.get(), settings.certificateChain, settings.privateKey);
  }
  ApplyCipherPolicy(context.get(), settings.ciphers);
  return context;
}

openssl::SslContextPtr MakePskServerContext(TracerRef tracer,
                                            const TlsPskServerSettings& settings) {
  if (!settings.callback) ThrowCheckFailedWithMessage(", missed TLS PSK callback");
  const openssl::ErrorScope errors;
  openssl::SslContextPtr context = NewPskContext(TLS_server_method());
  const auto& requested = settings.allowedCipherSuites;
  if (requested.empty()) {
    Trace(tracer, kTraceDebug) << "Secure session: use default allowed cipher suites";
    return context;
  }
  // Some missing suites cost only warnings, such as "1 out of 3", and the rest are used. If none
  // is left, AllowSuites raises.
  const FilteredSuites suites = FilterSuites(context.get(), {requested.begin(), requested.end()});
  if (!suites.missing.empty()) {
    Trace(tracer, kTraceWarning) << "Secure session: " << suites.missing.size() << " out of "
                                 << requested.size() << " cipher suites are not available";
  }
  for (const cipher_suite suite : suites.missing) TraceMissed(tracer, kTraceWarning, suite, "");
  AllowSuites(context.get(), suites.names);
  Trace(tracer, kTraceDebug) << "Secure session: allowed cipher suites " << suites.names;
  return context;
}

openssl::SslContextPtr MakePskClientContext(TracerRef tracer, cipher_suite suite,
                                            std::string* names) {
  const openssl::ErrorScope errors;
  openssl::SslContextPtr context = NewPskContext(TLS_client_method());
  FilteredSuites suites = FilterSuites(context.get(), {suite});
  // With a single suite requested, a missing one means empty names, so AllowSuites raises right
  // after this trace and `*names` stays untouched.
  if (!suites.missing.empty()) TraceMissed(tracer, kTraceError, suite, " cipher suite");
  AllowSuites(context.get(), suites.names);
  *names = std::move(suites.names);
  return context;
}

// The high byte comes first, as on the wire: 0x1302 becomes {0x13, 0x02}.
cipher_suite SuiteOf(const SSL_CIPHER* cipher) {
  const std::uint16_t id = SSL_CIPHER_get_protocol_id(cipher);
  return {static_cast<std::uint8_t>(id >> 8), static_cast<std::uint8_t>(id)};
}

}  // namespace oxu::secure_transport
