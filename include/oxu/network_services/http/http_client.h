// An HTTP client, whichever stack is behind it: its configuration and its interfaces.
//
// All operations may be called from any thread. A setting holds for the requests that are made
// after it. Hold a client while its requests run: on libcurl they keep it alive, but the module's
// own stack cancels them at the last release, which then waits for their callbacks.
//
// The operations that send a request have these in common:
//   url           http or https, else eInvalidArgument. On libcurl "http://host:[/path/of/socket]/"
//                 leads to a UNIX socket. A backslash before the path is refused: a login is written
//                 "DOMAIN%5Cuser".
//   request_body  read from its beginning, again for each redirect; may be null
//   response_body written while the answer arrives, on a thread that other requests share; emptied
//                 when another answer replaces what it got; may be null
//   operation     may be null: the request runs all the same
// When they answer a failure, nothing was started and the callback is never called.
//
// A redirect takes the method, the body and the headers along to whatever host it names, from https
// to http too. Only credentials and the headers Authorization and Cookie stay behind when it leads
// to another scheme, host or port. To keep a body at home, or a key in any other header, send them
// with a limit of 0 redirects, so that the redirect is the answer and its address the caller's to
// judge. One that allows kRedirectToHttps alone at least sends nothing in the clear after https.
#pragma once

#include <cstdint>

#include <oxu/network_services/http/http_errors.h>
#include <oxu/network_services/http/http_request.h>
#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/network_services/tls/https_errors.h>
#include <oxu/network_services/tls/tls_config.h>
#include <oxu/runtime/io.h>

namespace dns_client {
struct DnsResolveResult;
}

namespace network_services::http_client {

struct IHttpClient;

// What a caller may give a client to be asked or told. All are called on threads of the module.

enum class ConnectionEvent : std::uint32_t {
  kConnecting = 0,
  kRedirecting = 1,
  kTlsHandshakeDone = 2,
  kConnected = 3,
};

// Is not told kConnected.
struct IHttpConnectionObserver : oxu::Interface<oxu::IObject::Id> {
  virtual oxu::result_t HandleConnectionEvent(ConnectionEvent event,
                                              const ConnectionInfo& connection) = 0;
};
// An observer that also has this interface is told everything through it.
struct IHttpConnectionObserver2 : oxu::Interface<0xACFFC80A> {
  virtual oxu::result_t HandleConnectionEvent(ConnectionEvent event,
                                              const ConnectionInfo& connection) = 0;
};

struct CertificateRequestView {
  TextRange url;
  RequestType type = RequestType::kGet;
};

struct CertificateView {
  oxu::byte_range_t der;
  std::uint32_t status = 0;  // CertificateErrorFlags
  std::uint32_t reserved = 0;
};

// Has the last word on a server's chain, whose first entry is the server's own certificate.
//
// It runs on the thread that drives the transfers: until it returns, all other requests of the
// factory stand still. So it must answer at once, from what it knows, and will deadlock if it waits
// for a request. To let a user decide, refuse; ask the user; then send the request again.
struct ICertificateHandler : oxu::Interface<0x539741C8> {
  // Exactly sOk accepts it.
  virtual oxu::result_t ValidateCertificateChain(const CertificateRequestView& request,
                                                 oxu::range_t<const CertificateView*> chain) = 0;
};

// The same faults as CertificateErrorFlags, numbered by the positions of their bits, from 1.
enum class ChainEntryStatus : std::uint8_t {
  kOtherError = 1,
  kOutsideValidityPeriod = 2,
  kBadSignature = 3,
  kNotTrusted = 4,
  kWrongHostName = 5,
};

struct CertificateWithStatuses {
  oxu::types::vector_t<std::uint8_t> der;
  oxu::types::vector_t<ChainEntryStatus> statuses;
};

// The same for IHttpClientCertificateHandler.
struct IHttpCertificateHandler : oxu::Interface<0x72DFAF79> {
  // `*accepted` begins as false and decides, whatever the result.
  virtual oxu::result_t OnHttpsValidateCertificates(
      IHttpClient* client, const HttpRequestInfo& request,
      oxu::range_t<const CertificateWithStatuses*> chain, bool* accepted) = 0;
};

struct ICustomDnsResolver : oxu::Interface<0x96FD9651> {
  // May block. sFalse leaves the host to the client's own resolver.
  virtual oxu::result_t ResolveDomainName(TextRange host, std::uint32_t timeout_ms,
                                          dns_client::DnsResolveResult* result) = 0;
};

// Asked after the status 305 or 407 by a client that has no proxy settings provider.
struct IHttpErrorHandler : oxu::Interface<oxu::IObject::Id> {
  // `*proxy` holds the proxy that was used. Exactly sOk has the request sent again through what it
  // holds then.
  virtual oxu::result_t OnHttpError(IHttpClient* client, std::uint32_t status,
                                    const HttpRequestInfo& request, HttpProxySettings* proxy) = 0;
};

// Optional services of the host.

// Roots that are trusted beside those of any list of CA certificates.
struct ITestRootCertificateProvider : oxu::Interface<0x3B924FF6> {
  // In DER. sFalse: there are none.
  virtual oxu::result_t GetCertificates(
      oxu::types::vector_t<oxu::types::vector_t<std::uint8_t>>* certificates) = 0;
};

inline constexpr std::uint32_t kProtectedMessagesCategory = 1;

// Whether the bytes of bodies are traced, as kProtectedMessagesCategory. They may hold passwords,
// so without this service they are not. Never traced are users and passwords in URLs, the values in
// their queries, and those of headers that may be secret: all but a few common ones.
struct ITracerCategoryFilter : oxu::Interface<0x2B6AB0FB> {
  virtual oxu::result_t CheckCategory(std::uint32_t category) = 0;  // exactly sOk allows it
};

struct IBusyLoopNotifier : oxu::Interface<0x35478DC8> {
  // The thread that drives the transfers has turned 100 times in 100 milliseconds.
  virtual oxu::result_t OnBusyLoop() = 0;
};

// The configuration.

inline constexpr std::uint32_t kNotSet = 0xFFFFFFFF;

enum HttpProtocolVersion : std::uint32_t { kHttp11 = 0, kHttp2 = 1 };

enum RedirectProtocols : std::uint32_t { kRedirectToHttp = 0x1, kRedirectToHttps = 0x2 };

enum ProxyAuthFlags : std::uint32_t {
  kAllowBasic = 0x1,
  kAllowNtlmAsCurrentUser = 0x2,
  kAllowNtlmWithPassword = 0x4,
  kAllowNegotiate = 0x8,
};

enum HttpClientFlags : std::uint64_t {
  kNeedToReportHttpsErrors = 0x1,  // to IHttpsErrorSink
  kNeedToUseTrustedTimeProvider = 0x2,
  kSkipCheckCertSubject = 0x4,
  kStatisticsClient = 0x8,                 // its own failures are not sent as statistics
  kHttpClientBoundConnectionCache = 0x10,  // shares no connection and no TLS session with others
  kDisableFallbackToSystemDnsResolver = 0x20,
  kReportZevVerdicts = 0x40,
};

enum DnsUsage : std::uint32_t {
  kDnsDefault = 0,
  kDnsClientAlsoForProxy = 1,
  kDnsSystemResolver = 2,
};

// The client copies what the ranges hold and takes its own references.
struct HttpClientConfig {
  TlsConfig tlsConfig;
  oxu::range_t<const CertificateBlob*> caCertificates;
  std::uint32_t httpProtocolVersion = kHttp11;
  std::uint32_t multiplexingSupport = 0;
  std::uint32_t serverAuthenticationStrategy = kUseCaCertificates;
  oxu::optional_t<std::uint32_t> connectionIdleTimeout;  // milliseconds; 0: no connection is kept
  // In all, to whatever hosts, for all clients with the same number; only on libcurl.
  std::uint32_t maximumConnections = kNotSet;
  std::uint32_t redirectProtocols = kNotSet;
  IHttpConnectionObserver* connectionObserver = nullptr;
  ICertificateHandler* certificateHandler = nullptr;
  ICustomDnsResolver* dnsResolver = nullptr;
  std::uint32_t impersonationStrategy = 0;  // 1: as the user of the thread that makes the client
  std::uint32_t proxyAuthorizationFlags = kNotSet;

  // IHttpClientFactory reads nothing from here on, IHttpClientFactory2 only two of the flags.
  std::uint64_t flags = kNeedToUseTrustedTimeProvider;
  std::uint32_t dnsUsage = kDnsDefault;
  // In DER: an extended key usage that the server's certificate must have.
  oxu::byte_range_t certOid;
  oxu::optional_t<ProxySettings> proxySettings;                     // in place of the provider's
  oxu::optional_t<std::uint32_t> certificateRevocationCheckPolicy;  // RevocationPolicy
  oxu::optional_t<ClientCertificateAuth> clientCertificateAuth;
  void* reserved = nullptr;
};

// Sending.

struct IHttpClient : oxu::Interface<0x3E908636> {
  // These three answer eInvalidState unless the client comes from CLSID_HttpClientFactoryImpl.
  virtual oxu::result_t SetProxySettings(const HttpProxySettings* settings) = 0;
  virtual oxu::result_t GetProxySettings(HttpProxySettings* settings) = 0;  // sFalse: the factory's
  virtual oxu::result_t SetErrorHandler(IHttpErrorHandler* handler) = 0;

  virtual oxu::result_t SetKeepAlive(bool enable, std::uint32_t idle_ms) = 0;

  // Answers the request's result. Unless both timeouts are 0, a request that takes longer than
  // their sum is cancelled and answers eTimeout. `response` may be null.
  virtual oxu::result_t SendRequest(const oxu::wstring_t& url, const HttpRequestParams& params,
                                    RequestType type, oxu::IIO* request_body,
                                    oxu::IIO* response_body, HttpResponseParams* response) = 0;
  virtual oxu::result_t SendRequestAsync(const oxu::wstring_t& url, const HttpRequestParams& params,
                                         RequestType type, oxu::IIO* request_body,
                                         oxu::IIO* response_body,
                                         IHttpClientRequestCallback* callback,
                                         IAsyncOperationController** operation) = 0;
};

struct IHttpRequestSender : oxu::Interface<0xDA1E1403> {
  virtual oxu::result_t SendRequestAsync(TextRange url, const HttpRequestParamsBase& params,
                                         RequestType type, oxu::IIO* request_body,
                                         oxu::IIO* response_body, IHttpRequestCallbackA* callback,
                                         IHttpAsyncOperation2** operation) = 0;
};

struct IHttpRequestSender2 : oxu::Interface<0xBDB4E8D6> {
  // `sni`, unless empty, is the name that the handshake sends. The certificate is still checked
  // against the URL's host.
  virtual oxu::result_t SendRequestAsync(const oxu::string_t& url, const oxu::string_t& sni,
                                         const HttpRequestParamsBase& params, RequestType type,
                                         oxu::IIO* request_body, oxu::IIO* response_body,
                                         IHttpRequestCallbackA* callback,
                                         IHttpAsyncOperation2** operation) = 0;
};

// `address` is connected to in place of that of the URL's host, whose name is still the one that
// is sent and that the certificate must bear.
struct IHttpRequestSender3 : oxu::Interface<0x8306F1A3> {
  virtual oxu::result_t SendRequestAsync(TextRange url, const oxu::optional_t<oxu::ip_t>& address,
                                         const HttpRequestParamsBase& params, RequestType type,
                                         oxu::IIO* request_body, oxu::IIO* response_body,
                                         IHttpRequestCallbackA* callback,
                                         IHttpAsyncOperation2** operation) = 0;
  virtual oxu::result_t SendRequestAsync(TextRange url, const oxu::optional_t<oxu::ip_t>& address,
                                         const HttpRequestParamsBase& params, RequestType type,
                                         oxu::IIO* request_body, oxu::IIO* response_body,
                                         IHttpRequestCallbackB* callback,
                                         IHttpAsyncOperation2** operation) = 0;
  virtual oxu::result_t SendRequestAsync(TextRange url, const oxu::ip_t* address,
                                         const HttpRequestParamsBase& params, RequestType type,
                                         oxu::IIO* request_body, oxu::IIO* response_body,
                                         IHttpRequestCallbackA* callback,
                                         IHttpAsyncOperation2** operation) = 0;
};

struct IHttpRequestSender4 : oxu::Interface<0xF401C135> {
  virtual oxu::result_t SendRequestAsync(TextRange url, const oxu::optional_t<oxu::ip_t>& address,
                                         const HttpRequestParamsBase& params, RequestType type,
                                         oxu::IIO* request_body, oxu::IIO* response_body,
                                         IHttpRequestCallbackC* callback,
                                         IHttpAsyncOperation2** operation) = 0;
  virtual oxu::result_t SendRequestAsync(TextRange url, const HttpRequestParamsView& params,
                                         RequestType type, oxu::IIO* request_body,
                                         oxu::IIO* response_body, IHttpRequestCallbackC* callback,
                                         IHttpAsyncOperation2** operation) = 0;
};

// Setting what the configuration also holds. A setter that fails changes nothing.

struct IHttpClientEncryptionInfo : oxu::Interface<0x1274D98F> {
  virtual oxu::result_t SetEncryptionInfo(const oxu::types::vector_t<CypherSuite>* suites) = 0;
};

struct IHttpClientEncryptionInfo2 : oxu::Interface<0x67C05465> {
  virtual oxu::result_t SetEncryptionInfo(oxu::range_t<const CypherSuite*> suites) = 0;
};

enum PublicKeyType : std::uint8_t { kPublicKeyRsa = 0, kPublicKeyEcdsa = 1 };

struct IHttpClientCertificateRequirements : oxu::Interface<0xAA9A1AA4> {
  // eNotSupported for a pair that can't be checked.
  virtual oxu::result_t SetSupportedServerCertificateSignatures(
      oxu::range_t<const CertificateSignatureAlgorithm*> algorithms) = 0;
  virtual oxu::result_t SetSupportedServerCertificateMinimumPublicKeySize(std::uint8_t key_type,
                                                                          std::uint32_t bytes) = 0;
  virtual oxu::result_t SetOidForLeafCertificate(oxu::byte_range_t oid) = 0;
  virtual void DisableCertificateSubjectCheck() = 0;
  virtual void SetCertificateRevocationPolicy(std::uint32_t policy) = 0;  // RevocationPolicy
};

struct IHttpClientCertificateHandler : oxu::Interface<0x96242397> {
  virtual oxu::result_t SetCertificateHandler(IHttpCertificateHandler* handler) = 0;  // or null
};

struct IHttpClientCaCertificates : oxu::Interface<0xECAE8144> {
  virtual oxu::result_t SetCaCertificateInfo(
      oxu::range_t<const oxu::byte_range_t*> der_certificates) = 0;
};

struct IHttpClientCaCertificates2 : oxu::Interface<0x3F21B4AF> {
  virtual oxu::result_t SetCaCertificateInfo(oxu::range_t<const CertificateBlob*> certificates) = 0;
  // Needs the host's IMemoryCryptor, which decrypts the key.
  virtual void SetClientAuth(const ClientCertificateAuth& certificate) = 0;
};

struct IHttpClientAcceptEncoding : oxu::Interface<0x7315798A> {
  // Answers in one of these encodings are decoded.
  virtual oxu::result_t SetAcceptEncoding(const oxu::string_t& encodings) = 0;
};

struct IHttpClientRedirectProtocols : oxu::Interface<0x00F1FCCC> {
  virtual oxu::result_t SetRedirectProtocols(std::uint32_t protocols) = 0;
};

struct IHttpClientTlsVersion : oxu::Interface<0xF107A156> {
  virtual oxu::result_t SetSupportedTlsVersion(std::uint8_t lowest) = 0;  // 0, 12 or 13
};

struct IHttpClientServerAuthentication : oxu::Interface<0x8443FFA7> {
  // The three objects may be null.
  virtual void SetRequestObjects(IHttpConnectionObserver* observer, ICustomDnsResolver* resolver,
                                 ICertificateHandler* handler, bool check_revocation,
                                 std::uint32_t http_version, std::uint32_t proxy_auth_flags,
                                 bool bound_connection_cache) = 0;
  // Changes nothing on libcurl: without CA certificates only a handler or the trust service lets
  // a chain pass there, whatever the strategy.
  virtual void DisableServerCertificateCheckOnEmptyCaCertificates() = 0;
  // eNotSupported when it asks for the trust service and the host has none.
  virtual oxu::result_t SetServerAuthenticationStrategy(std::uint32_t strategy) = 0;
};

}  // namespace network_services::http_client
