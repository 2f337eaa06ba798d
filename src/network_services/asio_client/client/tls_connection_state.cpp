/*
 * Runs the TLS side of a request's connection: it builds the policy, shakes hands under it, has
 * the chain checked for revocation, and turns failures into the codes that the request is to see.
 * The first Handshake makes context_, which later ones use again. CheckRevocation reads it without
 * a test and so needs a handshake before it, while Reset, ClearCustomSni and ReportErrors do
 * nothing without one.
 */
#include "network_services/asio_client/client/tls_connection_state.h"

#include <vector>

#include "network_services/http/result_codes.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services;

TlsConnectionState::TlsConnectionState(const ClientServices& client, ITracer* tracer,
                                       const RequestSettings& request,
                                       const network::RequestTarget& target)
    : client_(client), tracer_(tracer), request_(request), target_(target) {}

TlsRequestPolicy TlsConnectionState::MakePolicy() const {
  TlsRequestPolicy policy = client_.tls_policy;
  policy.custom_sni = std::string_view(request_.customSni);
  if (client_.settings.certificatesHandler) {
    // The handler holds a bare `this`, so no copy of the policy may call it once this object is
    // gone.
    policy.trust.handler = [this](auto chain) { return AskHandler(chain); };
  }
  return policy;
}

bool TlsConnectionState::AskHandler(std::span<const CertificateCheckResult> chain) const {
  std::vector<http::CertificateView> certificates;
  for (const CertificateCheckResult& entry : chain)
    certificates.push_back({entry.der, entry.flags});
  return client_.settings.certificatesHandler({target_.url(), request_.method}, certificates);
}

string_t TlsConnectionState::GetIdentity() const {
  // The policy is built afresh from the request as it stands now, so this works before a
  // handshake. With the host name added, one policy gives different identities for two hosts.
  string_t identity(MakePolicyDigest(MakePolicy()));
  identity.append(" ").append(target_.host_name());
  return identity;
}

result_t TlsConnectionState::Normalize(result_t certificate_error) const {
  return request_.hideCertificateCheckErrors ? eInvalidPeerCertificate
                                             : http::ConvertRevocationError(certificate_error);
}

Step<> TlsConnectionState::Handshake(TcpSocket& connection, bool offer_http2,
                                     const CancellationToken& stop) {
  Trace(tracer_, kTraceInfo) << "Upgrade connection to SSL";
  // A second handshake keeps the policy of the first. A change to the request's SNI in between
  // doesn't come in through MakePolicy; ClearCustomSni has to pass it on.
  if (!context_) context_.emplace(tracer_, MakePolicy());
  const string_view_t host = network::WithoutBrackets(target_.host_name());

  std::function<void(SSL_CTX*)> setup_context = client_.settings.sslContextCallback;
  // The host's callback takes the place of SetupSslContext, so `offer_http2` has no effect with
  // it. SetupSsl is passed on in both cases.
  if (setup_context) {
    Trace(tracer_, kTraceInfo) << "Use custom ssl context callback";
  } else {
    setup_context = [&](SSL_CTX* context) {
      context_->SetupSslContext(context, connection.GetRemoteEndpoint(), host, offer_http2,
                                client_.trusted_time.get());
    };
  }
  connection.UpgradeToSsl(target_.host_name(), setup_context,
                          [&](SSL* ssl) { context_->SetupSsl(target_.port(), ssl, host); });

  try {
    co_await connection.AsyncHandshake(stop);
  } catch (...) {
    // The exception from the handshake needn't tell that a certificate was the cause, so the
    // context's own record goes first. Without one, the exception goes on unchanged, as for a lost
    // connection.
    const result_t error = context_->certificate_error();
    if (Succeeded(error)) throw;
    TraceCurrentException(tracer_, nullptr);
    ThrowCheckResultFailed(Normalize(error));
  }
}

Step<> TlsConnectionState::CheckRevocation(std::uint64_t time_left, const CancellationToken& stop) {
  try {
    const std::optional<RevocationCheckInput> input = context_->BeginRevocationCheck();
    if (!input) co_return;
    const std::vector<byte_range_t> chain(input->chain.begin(), input->chain.end());
    optional_t<ProxySettings> proxy;
    if (request_.customProxySettings) proxy = *request_.customProxySettings;

    const auto check = client_.revocation_checker->CheckCertificatesRevocation(
        input->host, chain, input->stapled_response, client_.tls_policy.revocation_policy,
        input->time, proxy, time_left, stop, tracer_);
    // The host's checker may ignore the token. The client's own is waited for even after a stop,
    // so that none of its work outlives the client.
    const auto answer =
        client_.settings.customRevocationChecker ? check : UntilStopped(check, stop);
    const auto known = co_await answer;
    context_->EndRevocationCheck(static_cast<std::uint8_t>(known.status), known.fresh_for);
  } catch (...) {
    const result_t error = TraceCurrentException(tracer_, nullptr);
    Trace(tracer_, kTraceError) << "CheckCertificateRevocation failed";
    // A stop is looked at first, so that a cancelled check isn't reported as a bad certificate.
    // Other failures in the block, also those of the checker itself, pass through Normalize.
    ThrowCheckResultFailed(stop.IsStopRequested() ? eCancelled : Normalize(error));
  }
}

void TlsConnectionState::Reset() {
  if (context_) context_->Reset();
}

void TlsConnectionState::ClearCustomSni() {
  if (context_) context_->ClearCustomSni();
}

void TlsConnectionState::ReportErrors(result_t result) {
  if (!context_ || !client_.error_sink) return;
  // Told to the context before errors() is read, so that what it records of this can still reach
  // the sink.
  if (result == eSslConnectError) context_->SslConnectError();
  if (context_->errors().empty()) return;
  Trace(tracer_, kTraceInfo) << " -> HttpsErrorOccurs ";
  client_.error_sink->HttpsErrorOccurs(context_->errors());
}

}  // namespace network_casablanca
