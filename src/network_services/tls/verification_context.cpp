/*
 * Ties one TLS connection's verification, session reuse and revocation check to OpenSSL's
 * callbacks. SetupSslContext prepares a context and its verifier, SetupSsl then prepares the
 * connection itself, and after the handshake BeginRevocationCheck and EndRevocationCheck frame a
 * revocation check that the caller carries out. The callbacks find their state through a
 * Connection that the SSL_CTX and this object own together, under its mutex. Unbind empties it, so
 * that a callback that comes late finds nothing to use. Error reports outlive the binding, for
 * errors() gathers them in this object.
 */
#include "network_services/tls/verification_context.h"

#include <mutex>

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>

#include "network_services/tls/certificates/chain_info.h"
#include "network_services/tls/certificates/checks.h"
#include "network_services/tls/certificates/parse.h"
#include "network_services/tls/session/session_reuse.h"
#include "network_services/tls/settings/context_setup.h"
#include "network_services/tls/settings/policy_digest.h"
#include "oxu/runtime/time/clock.h"

namespace network_services {
namespace {

using oxu::kTraceDebug;
using oxu::kTraceInfo;
using oxu::Trace;

constexpr std::uint8_t kStatusGood = 0;
constexpr std::uint8_t kStatusRevoked = 1;

const char* YesNo(bool yes) { return yes ? "yes" : "no"; }

// What OpenSSL verified for a context that has no ChainVerifier, from the root down.
Certificates VerifiedChain(const SSL* connection) {
  const STACK_OF(X509)* const verified = SSL_get0_verified_chain(connection);
  Certificates chain;
  // For a null stack sk_X509_num gives -1, the loop doesn't run and the chain is empty.
  for (int depth = sk_X509_num(verified); depth-- > 0;) {
    chain.push_back(oxu::openssl::Share(sk_X509_value(verified, depth)));
  }
  return chain;
}

}  // namespace

// What OpenSSL's callbacks reach. Its parts are gone once the request has let go of it.
struct TlsVerificationContext::Connection {
  using Holder = std::shared_ptr<Connection>;

  // Not recursive: whatever runs inside With or AskVerifier must not lock it again, as a call of
  // certificate_error() or Reset() on the same thread would.
  std::mutex mutex;
  oxu::ObjectPtr<oxu::ITracer> tracer;
  std::optional<ChainVerifier> verifier;
  std::optional<SslSessionReuse> sessions;

  // Index 0 is asio's, which deletes what it finds there.
  static int Index() {
    // Registered once for the whole process. OpenSSL runs the lambda when it frees a context,
    // which gives up the context's share in its Connection.
    static const int index = SSL_CTX_get_ex_new_index(
        0, nullptr, nullptr, nullptr, [](void*, void* holder, CRYPTO_EX_DATA*, int, long, void*) {
          delete static_cast<Holder*>(holder);
        });
    return index;
  }

  static Holder* HolderOf(const SSL_CTX* context) {
    return static_cast<Holder*>(SSL_CTX_get_ex_data(context, Index()));
  }

  template <class Action>
  static void With(const SSL* ssl, Action action) {
    // Does nothing when there is no connection or its context isn't bound, so an action that must
    // have an effect needs a default outside.
    if (const Holder* const holder = ssl ? HolderOf(SSL_get_SSL_CTX(ssl)) : nullptr) {
      const std::lock_guard lock((*holder)->mutex);
      action(**holder);
    }
  }

  static int TlsVerifyCallback(int preverified, X509_STORE_CTX* store) {
    const void* const ssl = X509_STORE_CTX_get_ex_data(store, SSL_get_ex_data_X509_STORE_CTX_idx());
    // Stays false when the Connection is not found or its verifier is gone, and the handshake is
    // refused. No certificate gets through merely because the request has ended.
    bool go_on = false;
    With(static_cast<const SSL*>(ssl), [&](Connection& self) {
      go_on = self.verifier && self.verifier->Verify(preverified != 0, store);
    });
    return go_on;
  }

  static void TlsInfoCallback(const SSL* ssl, int where, int) {
    if (!(where & (SSL_CB_HANDSHAKE_START | SSL_CB_HANDSHAKE_DONE))) return;
    With(ssl, [&](const Connection& self) {
      if (where & SSL_CB_HANDSHAKE_START) {
        Trace(self.tracer, kTraceDebug) << "\tSsl Handshake starting";
      } else {
        Trace(self.tracer, kTraceInfo) << "\tSsl Handshake is done! Ssl session "
                                       << (SSL_session_reused(ssl) ? "reused" : "not reused");
      }
    });
  }

  // The ticket of a resumed connection rests on the old check of the certificate. Kept, it would
  // let a server that is visited often be trusted for ever, though expired or revoked.
  static int NewSessionCallback(SSL* ssl, SSL_SESSION* session) {
    if (SSL_session_reused(ssl)) return 0;
    With(ssl, [&](Connection& self) {
      if (self.sessions) self.sessions->OnNewSslSession(session);
    });
    // Zero tells OpenSSL that the callback keeps no reference of its own, so whoever holds on to
    // the session after this call must have taken one.
    return 0;
  }
};

// Gathers what the trust in a session depends on, so that policies which differ in one of these
// points get different digests. Of the handler and the cryptor only their presence counts. A
// checker without a verifier counts as none, since it merely repeats OpenSSL's verdict.
std::string MakePolicyDigest(const TlsRequestPolicy& policy) {
  const auto& checker = policy.trust.trust_checker;
  PolicyDigest digest;
  digest << policy.trust.settings->digest << (checker && checker->HasVerifier())
         << static_cast<bool>(policy.trust.handler) << policy.policy_id << policy.revocation_policy
         << policy.custom_sni << static_cast<bool>(policy.cryptor);
  return digest.Finish();
}

TlsVerificationContext::TlsVerificationContext(oxu::TracerRef tracer, TlsRequestPolicy policy)
    : tracer_(tracer.get()), policy_(std::move(policy)) {
  Trace(tracer_, kTraceInfo) << "ssl cache supported " << YesNo(policy_.session_cache.get())
                             << " zev check: " << YesNo(policy_.trust.trust_checker.get());
  Trace(tracer_, kTraceInfo) << "openssl version " << OpenSSL_version(OPENSSL_VERSION);
}

TlsVerificationContext::~TlsVerificationContext() {
  Trace(tracer_, kTraceInfo) << "ssl end";
  Unbind();
}

void TlsVerificationContext::SetupSslContext(SSL_CTX* context, const oxu::ip_endpoint_t& endpoint,
                                             oxu::string_view_t host, bool offer_http2,
                                             ITrustedTimeProvider* trusted_time) {
  Trace(tracer_, kTraceInfo) << "SetupSslContext " << host << " / " << endpoint;
  // Comes before the assignments below, because it calls Reset, which clears the host, the
  // endpoint and the trusted time.
  Bind(context);
  host_.assign(host.begin(), host.end());
  endpoint_ = endpoint;
  // Takes its own copies of the host and endpoint. With no expected name given, the certificate
  // must be made out to the host.
  connection_->verifier.emplace(tracer_, policy_.trust, VerifiedServer{host_, endpoint});
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT,
                     Connection::TlsVerifyCallback);
  SSL_CTX_set_info_callback(context, Connection::TlsInfoCallback);

  const TlsSettings& settings = *policy_.trust.settings;
  SetTlsVersion(context, settings.config.supportedTlsVersion);
  if (settings.allows_tls10) AllowTls10(context);
  if (settings.client_certificate && policy_.cryptor) {
    SetupClientCertificate(tracer_, context, *settings.client_certificate, *policy_.cryptor);
  }
  AddCaCertificatesToStore(tracer_, context, settings);
  SetCipherList(tracer_, context, settings.cipher_list);
  trusted_time_ = SetTrustedTime(tracer_, context, trusted_time);
  SetCurvesList(tracer_, context, settings.curves_list);
  if (offer_http2) OfferHttp2(tracer_, context);
}

SSL_CTX* TlsVerificationContext::SetupSsl(std::uint16_t port, SSL* connection,
                                          oxu::string_view_t host) {
  Trace(tracer_, kTraceInfo) << "SetupSsl " << host << " : " << port;
  SSL_CTX* const context = SSL_get_SSL_CTX(connection);
  const Connection::Holder* const bound = Connection::HolderOf(context);
  // A context that SetupSslContext has prepared keeps its Connection, and with it the verifier.
  // Any other gets a new one without a verifier, and the questions to AskVerifier then yield their
  // defaults.
  if (!bound || *bound != connection_) Bind(context);
  // These are set after Bind, which would have cleared them.
  ssl_ = connection;
  host_.assign(host.begin(), host.end());

  const bool check_revocation = policy_.trust.settings->config.checkCertificateRevocation;
  if (policy_.session_cache) {
    // Under one clock a certificate may be valid that isn't under the other.
    const std::string digest = MakePolicyDigest(policy_) + (trusted_time_ ? "t" : "");
    connection_->sessions
        .emplace(tracer_, policy_.session_cache.get(), host, port, digest, check_revocation,
                 trusted_time_.value_or(oxu::datetime::Current()))
        .SslInitFunction(connection, Connection::NewSessionCallback);
  }
  if (!policy_.custom_sni.empty()) {
    Trace(tracer_, kTraceInfo) << "set custim sni " << policy_.custom_sni;
  }
  // The custom name changes only what is sent to the server. The verifier still goes by the host
  // that SetupSslContext gave it.
  SetServerName(connection, policy_.custom_sni.empty() ? host_ : policy_.custom_sni);
  if (check_revocation) {
    // Has to be asked for before the handshake, as BeginRevocationCheck later reads what the
    // server has stapled to it.
    RequestOcspStatus(connection);
    Trace(tracer_, kTraceDebug) << "set TLSEXT_STATUSTYPE_ocsp";
  }
  return context;
}

// Of the verifier, or `none` when the connection has none.
template <class Result, class Read>
Result TlsVerificationContext::AskVerifier(Result none, Read read) const {
  if (!connection_) return none;
  const std::lock_guard lock(connection_->mutex);
  // The result is copied while the lock is held. A reference into the verifier could be left
  // dangling by Unbind.
  return connection_->verifier ? std::invoke(read, *connection_->verifier) : none;
}

oxu::result_t TlsVerificationContext::certificate_error() const {
  return AskVerifier<oxu::result_t>(oxu::sOk, &ChainVerifier::error);
}

std::string TlsVerificationContext::trust_flags() const {
  return AskVerifier(std::string(), &ChainVerifier::trust_flags);
}

bool TlsVerificationContext::NeedsRevocationCheck() const {
  return policy_.trust.settings->config.checkCertificateRevocation &&
         !AskVerifier(false, &ChainVerifier::handler_vouched);
}

std::optional<RevocationCheckInput> TlsVerificationContext::BeginRevocationCheck() {
  if (!ssl_) oxu::ThrowCheckResultFailed(oxu::eInvalidState);
  // A resumed handshake brings no certificates to check, and its session came from an earlier full
  // one.
  if (SSL_session_reused(ssl_)) {
    return std::nullopt;
  }
  const oxu::byte_range_t stapled = GetStapledOcspResponse(ssl_);
  if (!stapled.empty()) Trace(tracer_, kTraceInfo) << "OCSP response received";

  // The root comes first in either case, so chain.back() is the server's own certificate.
  const Certificates chain = AskVerifier(VerifiedChain(ssl_), &ChainVerifier::chain);
  if (!chain.empty() && stapled.empty() && IsMustStapleCertificate(tracer_, chain.back().get())) {
    Trace(tracer_, oxu::kTraceError) << "Stappling was not received, but muststapple is set";
    // errors() first collects the verifier's reports, so this one follows them. It is stored
    // before the exception, which carries only a code. The depth is the certificate's index in
    // `chain`: 2 for a chain of three.
    errors().verification.push_back({.code = eCertificateUntrustedByOscpStappling,
                                     .host = oxu::string_t(host_),
                                     .endpoint = endpoint_,
                                     .chain = MakeCertificateChainInfo(chain, false),
                                     .depth = static_cast<std::uint8_t>(chain.size() - 1)});
    oxu::ThrowCheckResultFailed(eInvalidPeerCertificate);
  }

  RevocationCheckInput input{.host = host_,
                             .chain = {},
                             .stapled_response = {stapled.begin(), stapled.end()},
                             .time = trusted_time_.value_or(oxu::datetime::Current())};
  // The checker asks about every certificate but the first.
  oxu::bytes_t issuer = AskVerifier(oxu::bytes_t(), &ChainVerifier::trusted_issuer);
  if (!issuer.empty()) input.chain.push_back(std::move(issuer));
  for (const auto& certificate : chain) input.chain.push_back(EncodeCertificate(certificate.get()));
  return input;
}

void TlsVerificationContext::EndRevocationCheck(std::uint8_t status, oxu::duration_t fresh_for) {
  if (status == kStatusRevoked) oxu::ThrowCheckResultFailed(eServerCertificateIsRevoked);
  // Any status other than good or revoked is refused as well, so an unknown answer doesn't count
  // as consent.
  if (status != kStatusGood) oxu::ThrowCheckResultFailed(eInvalidPeerCertificate);
  if (!connection_) return;
  const std::lock_guard lock(connection_->mutex);
  // Reached only with a good status: a session whose certificate was refused is never confirmed.
  if (connection_->sessions) connection_->sessions->Confirm(fresh_for);
}

void TlsVerificationContext::SslConnectError() {
  // The general error is only for a failure that nothing else explains. The call also fetches
  // reports that still lie with the verifier.
  if (!errors().verification.empty()) return;
  errors_.verification.push_back(
      {.code = eSslConnectError, .host = oxu::string_t(host_), .endpoint = endpoint_, .chain = {}});
}

VerificationErrors& TlsVerificationContext::errors() {
  // TakeReports empties the verifier's list, so each report is moved over once, however often this
  // is called.
  for (CertificateErrorInfo& report :
       AskVerifier(oxu::vector_t<CertificateErrorInfo>(), &ChainVerifier::TakeReports)) {
    errors_.verification.push_back(std::move(report));
  }
  return errors_;
}

void TlsVerificationContext::Reset() {
  // Must precede Unbind, which destroys the verifier together with any reports not yet fetched.
  errors();
  Unbind();
  host_.clear();
  endpoint_ = {};
  ssl_ = nullptr;
  trusted_time_.reset();
}

void TlsVerificationContext::Bind(SSL_CTX* context) {
  Reset();
  auto holder = std::make_unique<Connection::Holder>(std::make_shared<Connection>());
  Connection::Holder* const former = Connection::HolderOf(context);
  // If this fails, the context keeps its former holder and the new one is freed by its unique_ptr.
  if (SSL_CTX_set_ex_data(context, Connection::Index(), holder.get()) != 1) oxu::ThrowCheckFailed();
  // Setting the slot anew doesn't run the lambda of Index(), so the replaced holder has to be
  // deleted by hand.
  delete former;
  // Copies the shared_ptr: from here the context owns the holder, and this object shares the
  // Connection.
  connection_ = *holder.release();
  connection_->tracer = tracer_;
}

void TlsVerificationContext::Unbind() noexcept {
  // Declared before the lock and so destroyed after it: the mutex can't vanish while it is held.
  // Moving also leaves `connection_` empty, which makes a second call harmless.
  const std::shared_ptr<Connection> connection = std::move(connection_);
  if (!connection) return;
  // Waits for a callback that is running on another thread, so none is using the verifier when it
  // is destroyed.
  const std::lock_guard lock(connection->mutex);
  connection->verifier.reset();
  connection->sessions.reset();
  connection->tracer = nullptr;
}

}  // namespace network_services
