// The TLS side of one request of the asio client.
//
//   tls.SetupSslContext(context, endpoint, host, http2, trusted_time);
//   tls.SetupSsl(port, connection, host);
//   ... the handshake; after a failure certificate_error() may tell why ...
//   if (tls.NeedsRevocationCheck()) {
//     if (auto check = tls.BeginRevocationCheck()) {
//       const Known known = co_await Ask(*check);
//       tls.EndRevocationCheck(known.status, known.fresh_for);
//     }
//   }
#pragma once

#include <memory>
#include <optional>
#include <string>

#include <oxu/network_services/tls/tls_services.h>

#include "network_services/tls/verification/chain_verifier.h"

namespace network_services {

struct TlsRequestPolicy {
  TrustPolicy trust;
  // NewPolicyId() of the client when it has a certificate handler or sets contexts up by itself.
  std::uint64_t policy_id = 0;
  std::uint32_t revocation_policy = kRevocationNone;
  std::string custom_sni = {};
  oxu::ObjectPtr<ISslSessionCache> session_cache = {};  // optional
  oxu::ObjectPtr<oxu::IMemoryCryptor> cryptor = {};     // without it no client certificate is used
};

// What TLS sessions and pooled connections of such requests are kept under.
std::string MakePolicyDigest(const TlsRequestPolicy& policy);

// What the revocation checker is given.
struct RevocationCheckInput {
  std::string host;
  oxu::vector_t<oxu::bytes_t> chain;  // DER, the server's own certificate last
  oxu::bytes_t stapled_response;      // empty for none
  oxu::datetime_t time;
};

// For one thread at a time. A connection may outlive it on any thread: OpenSSL's later callbacks
// then verify nothing and store nothing.
class TlsVerificationContext {
 public:
  TlsVerificationContext(oxu::TracerRef tracer, TlsRequestPolicy policy);
  TlsVerificationContext(const TlsVerificationContext&) = delete;
  TlsVerificationContext& operator=(const TlsVerificationContext&) = delete;
  ~TlsVerificationContext();

  // For the context of one new connection, before that is made from it; the former connection is
  // forgotten. The provider may be null. Raises what the steps of context_setup.h raise.
  void SetupSslContext(SSL_CTX* context, const oxu::ip_endpoint_t& endpoint,
                       oxu::string_view_t host, bool offer_http2,
                       ITrustedTimeProvider* trusted_time);

  // Also for a connection whose context the caller has set up in another way. Answers that context.
  SSL_CTX* SetupSsl(std::uint16_t port, SSL* connection, oxu::string_view_t host);

  // After a failed handshake: what was wrong with the chain, or sOk.
  oxu::result_t certificate_error() const;

  // The trust service's flags for the chain; empty when it was not asked.
  std::string trust_flags() const;

  // After the handshake: the settings ask for it, and the handler has not vouched for the chain.
  bool NeedsRevocationCheck() const;

  // Nothing for a resumed session, whose chain was checked when it was stored. Raises
  // eInvalidPeerCertificate when the server owes a stapled response. The connection must be alive.
  std::optional<RevocationCheckInput> BeginRevocationCheck();

  // With the checker's status: 0 stores the session, for as long as that is fresh; 1 raises
  // eServerCertificateIsRevoked and any other eInvalidPeerCertificate.
  void EndRevocationCheck(std::uint8_t status, oxu::duration_t fresh_for);

  // For a request that ends with eSslConnectError: reports that, unless a fault is reported
  // already.
  void SslConnectError();

  // The reports of all its connections so far.
  VerificationErrors& errors();

  // Forgets the connection, as for a redirect; the reports stay.
  void Reset();
  void ClearCustomSni() { policy_.custom_sni.clear(); }

 private:
  struct Connection;

  void Bind(SSL_CTX* context);
  void Unbind() noexcept;
  template <class Result, class Read>
  Result AskVerifier(Result none, Read read) const;

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  TlsRequestPolicy policy_;
  VerificationErrors errors_;

  std::shared_ptr<Connection> connection_;  // shared with its SSL_CTX
  std::string host_;
  oxu::ip_endpoint_t endpoint_;
  SSL* ssl_ = nullptr;
  std::optional<oxu::datetime_t> trusted_time_;
};

}  // namespace network_services
