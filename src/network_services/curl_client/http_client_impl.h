// The HTTP client on libcurl: it keeps the settings, and starts a controller for each request.
//
// It knows nothing of the requests that are running. Each of them keeps the client alive, so its
// end finds none.
#pragma once

#include <mutex>

#include "network_services/curl_client/request.h"
#include "network_services/revocation/contract/status_downloader.h"
#include "network_services/revocation/facade/status_requests.h"

namespace network_services::http_client {

// A declaration is enough here, as the type is just named through Controller. The source file
// includes the full definition.
class HttpAsyncOperationController;

using certificate_revocation_checker::IStatusDownloader;
using certificate_revocation_checker::StatusRequests;

// Setters may be called while requests run: they affect requests started afterwards, not those
// already under way. Settings and roots are guarded by one mutex, which is not held while a
// request is made or started. Methods that return a result report failures through it.
class HttpClientImpl
    : public oxu::ObjectBase,
      public oxu::Implements<IHttpClient, IHttpClientEncryptionInfo, IHttpClientEncryptionInfo2,
                             IHttpClientCertificateRequirements, IHttpClientCertificateHandler,
                             IHttpClientCaCertificates, IHttpClientAcceptEncoding,
                             IHttpClientRedirectProtocols, IHttpClientTlsVersion,
                             IHttpRequestSender, IHttpRequestSender2, IHttpRequestSender3,
                             IHttpRequestSender4, IHttpClientServerAuthentication,
                             IHttpClientCaCertificates2, IStatusDownloader, StatusRequests> {
 public:
  using result_t = oxu::result_t;
  using IIO = oxu::IIO;

  // `settings` holds what the factory decides; `dns_resolver` may be null.
  HttpClientImpl(oxu::IServiceLocator* locator, oxu::IObject* factory, Facades facades,
                 ClientSettings settings, dns_client::IHostResolver2* dns_resolver);
  ~HttpClientImpl();

  // Needs a holder in the settings, as do GetProxySettings and SetErrorHandler; without one they
  // return eInvalidState.
  result_t SetProxySettings(const HttpProxySettings* settings) override;
  // Returns sFalse, with the output still filled, when the proxy field is unset.
  result_t GetProxySettings(HttpProxySettings* settings) override;
  result_t SetErrorHandler(IHttpErrorHandler* handler) override;
  result_t SetKeepAlive(bool enable, std::uint32_t idle_ms) override;
  result_t SetEncryptionInfo(const oxu::vector_t<CypherSuite>* suites) override;
  result_t SetEncryptionInfo(oxu::range_t<const CypherSuite*> suites) override;
  result_t SetSupportedServerCertificateSignatures(
      oxu::range_t<const CertificateSignatureAlgorithm*> algorithms) override;
  result_t SetSupportedServerCertificateMinimumPublicKeySize(std::uint8_t key_type,
                                                             std::uint32_t bytes) override;
  result_t SetOidForLeafCertificate(oxu::byte_range_t oid) override;
  void DisableCertificateSubjectCheck() override;
  void SetCertificateRevocationPolicy(std::uint32_t policy) override;
  result_t SetCertificateHandler(IHttpCertificateHandler* handler) override;
  result_t SetCaCertificateInfo(oxu::range_t<const oxu::byte_range_t*> der_certificates) override;
  // Takes DER and PEM, and one blob of another type makes the whole call fail.
  result_t SetCaCertificateInfo(oxu::range_t<const CertificateBlob*> certificates) override;
  void SetClientAuth(const ClientCertificateAuth& certificate) override;
  result_t SetAcceptEncoding(const oxu::string_t& encodings) override;
  result_t SetRedirectProtocols(std::uint32_t protocols) override;
  result_t SetSupportedTlsVersion(std::uint8_t lowest) override;
  // Sets all of its values each time, so a caller that wants to change one must pass the others
  // again.
  void SetRequestObjects(IHttpConnectionObserver* observer, ICustomDnsResolver* resolver,
                         ICertificateHandler* handler, bool check_revocation,
                         std::uint32_t http_version, std::uint32_t proxy_auth_flags,
                         bool bound_connection_cache) override;
  void DisableServerCertificateCheckOnEmptyCaCertificates() override;
  // Can return eNotSupported although the strategy has been applied.
  result_t SetServerAuthenticationStrategy(std::uint32_t strategy) override;

  // Blocks the calling thread. With a nonzero sum of timeouts that fits in 32 bits, it cancels a
  // late request, waits for its end and returns eTimeout.
  result_t SendRequest(const oxu::wstring_t& url, const HttpRequestParams& params, RequestType type,
                       IIO* request_body, IIO* response_body,
                       HttpResponseParams* response) override;
  // If operation is given, it is written before the request starts, since the callback may run
  // before this returns. It is null again if the start fails.
  result_t SendRequestAsync(const oxu::wstring_t& url, const HttpRequestParams& params,
                            RequestType type, IIO* request_body, IIO* response_body,
                            IHttpClientRequestCallback* callback,
                            IAsyncOperationController** operation) override;
  result_t SendRequestAsync(TextRange url, const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackA* callback,
                            IHttpAsyncOperation2** operation) override;
  result_t SendRequestAsync(const oxu::string_t& url, const oxu::string_t& sni,
                            const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackA* callback,
                            IHttpAsyncOperation2** operation) override;
  result_t SendRequestAsync(TextRange url, const oxu::optional_t<oxu::ip_t>& address,
                            const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackA* callback,
                            IHttpAsyncOperation2** operation) override;
  result_t SendRequestAsync(TextRange url, const oxu::optional_t<oxu::ip_t>& address,
                            const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackB* callback,
                            IHttpAsyncOperation2** operation) override;
  // Unlike the optional address of the other overloads, the pointer must not be null.
  result_t SendRequestAsync(TextRange url, const oxu::ip_t* address,
                            const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackA* callback,
                            IHttpAsyncOperation2** operation) override;
  result_t SendRequestAsync(TextRange url, const oxu::optional_t<oxu::ip_t>& address,
                            const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackC* callback,
                            IHttpAsyncOperation2** operation) override;
  result_t SendRequestAsync(TextRange url, const HttpRequestParamsView& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackC* callback,
                            IHttpAsyncOperation2** operation) override;

  // Uses the client's settings with the download's own changes on top, and TLS options that owe
  // nothing to the client's.
  result_t StartDownload(const certificate_revocation_checker::StatusDownload& download,
                         oxu::ITaskHandle** request) override;

 private:
  using Controller = oxu::ObjectPtr<HttpAsyncOperationController>;
  using Settings = std::shared_ptr<const ClientSettings>;

  // The arguments that all the newer operations have.
  struct Call {
    // Send copies this text, so it has to last just for the call.
    TextRange url;
    RequestType type;
    IIO* request_body;
    IIO* response_body;
    // May be null if the caller does not want the operation.
    IHttpAsyncOperation2** operation;
    // Stays empty unless the overload with a server name fills it.
    TextRange sni = {};
  };

  // The trusted roots, which are not parsed again when another part of the policy changes.
  struct CaCertificates {
    // Shared pointers, so each rebuilt TlsSettings refers to the same parsed certificates.
    std::vector<std::shared_ptr<X509>> certificates;
    // Appended to the digest of each rebuilt TlsSettings, so it must be replaced together with the
    // certificates.
    std::string digest;
  };

  // Takes mutex_, so it must not be called from a change passed to Update or UpdateTls.
  Settings GetSettings() const;
  // Use this for settings outside TLS; it keeps the current TLS settings as they are.
  template <class Change>
  result_t Update(Change change);
  // Use this for anything in TlsOptions or ca_, because TLS settings are built anew and not edited
  // in place.
  template <class Change>
  result_t UpdateTls(Change change);

  // Checks the URL and the address, then makes and starts the controller. The options default to
  // 0, which leaves the proxy settings alone.
  template <class Callback>
  result_t Send(const Call& call, const HttpRequestParamsBase& params,
                const oxu::optional_t<oxu::ip_t>& address, Callback* callback,
                std::uint32_t options = 0);
  // Throws if the scheme of the URL is refused, and takes the current snapshot itself.
  Controller MakeController(const oxu::wstring_t& url, const HttpRequestParams& params,
                            RequestType type, IIO* request_body, IIO* response_body,
                            IHttpClientRequestCallback* callback);
  // Takes the snapshot from its caller, which may have altered a copy for a single request.
  Controller MakeController(Settings settings, RequestDescription description);

  oxu::IServiceLocator* locator() const override { return GetServiceLocator(); }

  // Holds the factory for the client's lifetime, as controllers are given a plain pointer to it.
  const oxu::ObjectPtr<oxu::IObject> factory_;
  const Facades facades_;
  // Read from the feature flag once, in the constructor. Later changes of the flag do not reach
  // this client, and each UpdateTls passes this value on.
  const bool allows_tls10_;
  // Handed to each controller without taking mutex_, and not part of the snapshots.
  ClientCaches caches_;

  // Guards the pointer settings_ and the contents of ca_. It is mutable so that the const
  // GetSettings can lock it.
  mutable std::mutex mutex_;
  // Not null once the constructor has finished. Replace the pointer and do not alter what it
  // points to, since running requests read that without a lock.
  Settings settings_;
  // Written and read inside UpdateTls, under mutex_. It is kept apart from settings_ because
  // TlsOptions takes unparsed certificates, while these are parsed already.
  CaCertificates ca_;
};

}  // namespace network_services::http_client
