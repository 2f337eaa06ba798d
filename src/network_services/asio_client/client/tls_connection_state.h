// Making sure that a request's connection leads to its server: handshake, chain and revocation.
#pragma once

#include <string>

#include "network_services/asio_client/client/client_services.h"
#include "network_services/asio_client/connection/tcp_socket.h"
#include "network_services/url/request_target.h"

namespace network_casablanca {

class TlsConnectionState {
 public:
  // The request and its target are looked at anew for each connection, and must outlive this.
  TlsConnectionState(const ClientServices& client, oxu::ITracer* tracer,
                     const RequestSettings& request, const oxu::network::RequestTarget& target);

  // Equal for requests that may use each other's connections to a host, as far as trust goes.
  oxu::string_t GetIdentity() const;

  // Faults of the server's certificate are raised as the request wants to hear them.
  oxu::Step<> Handshake(TcpSocket& connection, bool offer_http2,
                        const oxu::CancellationToken& stop);
  bool NeedsRevocationCheck() const { return context_->NeedsRevocationCheck(); }
  // `time_left` is that for connecting, in milliseconds.
  oxu::Step<> CheckRevocation(std::uint64_t time_left, const oxu::CancellationToken& stop);

  // What the trust service made of the chain; empty when it was not asked.
  std::string trust_flags() const { return context_->trust_flags(); }

  // The connection is no longer this request's.
  void Reset();
  // After the request's SNI was taken away.
  void ClearCustomSni();

  // Tells the host's sink, if there is one, what was wrong with the certificates of this request.
  void ReportErrors(oxu::result_t result);

 private:
  network_services::TlsRequestPolicy MakePolicy() const;
  bool AskHandler(std::span<const network_services::CertificateCheckResult> chain) const;
  oxu::result_t Normalize(oxu::result_t certificate_error) const;

  const ClientServices& client_;
  oxu::ITracer* const tracer_;
  const RequestSettings& request_;
  const oxu::network::RequestTarget& target_;
  std::optional<network_services::TlsVerificationContext> context_;  // from the first handshake on
};

}  // namespace network_casablanca
