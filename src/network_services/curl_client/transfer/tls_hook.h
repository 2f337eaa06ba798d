// The module's part in the TLS connections that libcurl makes for one transfer.
//
// libcurl itself trusts nobody and checks nothing: each new context gets the module's verifier, and
// the cache of sessions. After the handshake the transfer is paused while revocation is checked.
// That holds back the answer, but not the request's headers.
//
// A connection outlives its transfer in libcurl's pool, where it must only serve requests that
// would have accepted it: it is kept under the digest of the policy, and not kept at all without a
// good verdict.
//
// Once made, all of it runs on the processor's thread.
#pragma once

#include <functional>

#include "network_services/curl_client/engine/curl_handles.h"
#include "network_services/curl_client/request.h"
#include "network_services/curl_client/transfer/revocation_check.h"
#include "openssl/handles.h"

namespace network_services::http_client {

class TlsHook {
 public:
  class Owner {
   public:
    virtual oxu::ip_endpoint_t RemoteEndpoint() const = 0;
    virtual void OnTlsHandshakeDone() = 0;
    // A function for any thread that has Resume called, if the transfer still runs by then.
    virtual std::function<void()> MakeResumer() = 0;

   protected:
    ~Owner() = default;
  };

  // Sets the handle's options. The arguments outlive the hook.
  TlsHook(Owner& owner, CurlRequestHandles& handles, Request& request);
  TlsHook(const TlsHook&) = delete;
  TlsHook& operator=(const TlsHook&) = delete;
  ~TlsHook();

  // While either holds, nothing of a body or an answer may pass.
  bool paused() const { return static_cast<bool>(revocation_); }
  bool refused() const { return oxu::Failed(verification_error_); }

  // Takes the verdict, if there is one. Any code but CURLE_OK ends the transfer.
  CURLcode Resume();

  // At the end of the transfer: adds its reports to the request's, and answers the result that
  // takes the place of the transfer's.
  oxu::result_t Finish(oxu::result_t result);

  bool http2_selected() const { return http2_selected_; }

 private:
  enum class Handshake { kNone, kStarted, kDone };

  TlsRequestPolicy MakePolicy();
  bool AskHandler(std::span<const CertificateCheckResult> chain) const;
  void CheckClientCertificate() const;

  static CURLcode SslCtxCallback(CURL* easy, void* context, void* hook) noexcept;
  static void InfoCallback(const SSL* connection, int where, int value) noexcept;
  CURLcode SetupContext(SSL_CTX* context);
  void Unbind();
  void SslInitFunction(SSL* connection);
  void OnHandshakeDone(const SSL* connection);

  void CheckCertificateRevocation();
  void RequireStapleIfCheckable(const RevocationCheckInput& input);
  void StartRevocationCheck(RevocationCheckInput input);
  void ReleaseRevocation();
  CURLcode Unpause();

  Owner& owner_;
  CurlRequestHandles& handles_;
  Request& request_;
  const RequestLog& log_;
  const std::string ca_file_;
  const std::uint32_t revocation_policy_;
  std::optional<TlsVerificationContext> verification_;

  oxu::openssl::SslContextPtr context_;  // of the latest connection; it points to this hook
  Handshake handshake_ = Handshake::kNone;
  bool http2_selected_ = false;
  oxu::ObjectPtr<AsyncRevocationProxyCallback> revocation_;
  oxu::result_t verification_error_ = oxu::sOk;
};

}  // namespace network_services::http_client
