// One HTTP request as its caller sees it: what is asked, what comes back, and how it is watched.
//
// A request that was started completes exactly once, on a thread of the module, whatever races with
// it. A callback may cancel, start other requests and release any object of the client; it must not
// wait for its own request. An answer is a success whatever its status: 404 comes with sOk.
//
// What meets the end of its connection before any answer is sent again: once, and twice more while
// each end comes within a second, or the server has refused it. Not so a POST that the server may
// have read: it fails with eUnexpectedNetworkError, whether it was carried out or dropped. Servers
// drop some as they restart, or just when they end an idle connection, and more of them behind a
// proxy.
#pragma once

#include <cstdint>
#include <string_view>

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/optional.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/record.h>
#include <oxu/threading/thread_pool.h>

namespace network_services::http_client {

using TextRange = oxu::range_t<const char*>;
using BytesRange = oxu::byte_range_t;  // which hosts use

enum class RequestType : std::uint32_t { kGet = 0, kPost = 1, kPut = 2, kDelete = 3, kHead = 4 };

// Empty for a value that is no method.
constexpr std::string_view HttpMethodToString(RequestType type) {
  constexpr std::string_view kNames[] = {"GET", "POST", "PUT", "DELETE", "HEAD"};
  const auto index = static_cast<std::uint32_t>(type);
  return index < std::size(kNames) ? kNames[index] : std::string_view();
}

struct HttpHeaderItem {
  oxu::string_t Name;
  oxu::string_t Value;

  bool operator==(const HttpHeaderItem&) const = default;
};
OXU_RECORD(HttpHeaderItem, 0x5D597F27, Name, Value);

using HttpHeaders = oxu::types::vector_t<HttpHeaderItem>;

// Credentials for a server or a proxy are one of the three records that derive from this one.
struct HttpAuthorizationSettings {};
OXU_RECORD(HttpAuthorizationSettings, 0x7ED0B3D0);

struct HttpProxyBasicAuthorization : HttpAuthorizationSettings {
  oxu::string_t UserName;
  oxu::string_t Password;
};
OXU_RECORD(HttpProxyBasicAuthorization, 0x0849E04E, UserName, Password);

struct HttpProxyNtlmAuthorization : HttpAuthorizationSettings {
  oxu::wstring_t UserName;
  oxu::wstring_t DomainName;
  oxu::wstring_t Password;
};
OXU_RECORD(HttpProxyNtlmAuthorization, 0x35965149, UserName, DomainName, Password);

// An empty user name stands for the current user's ticket.
struct HttpNegotiateAuthorization : HttpAuthorizationSettings {
  oxu::wstring_t UserName;
  oxu::wstring_t DomainName;
  oxu::wstring_t Password;
};
OXU_RECORD(HttpNegotiateAuthorization, 0x6821BAE3, UserName, DomainName, Password);

struct HttpProxySettings {
  oxu::string_t Host;  // empty: no proxy
  std::uint32_t Port = 0;
  oxu::any_record_t<HttpAuthorizationSettings> AuthorizationSettings;
};
OXU_RECORD(HttpProxySettings, 0x851DAC0B, Host, Port, AuthorizationSettings);

// The parameters of a request through IHttpClient. Times are milliseconds, and 0 is the default.
struct HttpRequestParams {
  HttpHeaders HeaderFields;
  std::uint32_t ConnectionTimeOut = 0;
  std::uint32_t RequestTimeOut = 0;  // for how long the transfer may stand still
  std::uint16_t MaximumRedirectsCount = 30;
  oxu::any_record_t<HttpAuthorizationSettings> AuthorizationSettings;
  oxu::wstring_t SslCerificatesFile;  // trusted roots in PEM, in place of the client's
};
OXU_RECORD(HttpRequestParams, 0xA4021DFC, HeaderFields, ConnectionTimeOut, RequestTimeOut,
           MaximumRedirectsCount, AuthorizationSettings, SslCerificatesFile);

struct HttpResponseParams {
  HttpHeaders HeaderFields;
  oxu::string_t DataContentType;
  std::uint16_t StatusCode = 0;
  oxu::string_t ServerAddress;  // empty behind a proxy
};
OXU_RECORD(HttpResponseParams, 0xFF6FF06F, HeaderFields, DataContentType, StatusCode,
           ServerAddress);

struct HttpRequestInfo {
  oxu::wstring_t Url;
  http_client::RequestType RequestType = http_client::RequestType::kGet;
  oxu::any_record_t<HttpRequestParams> RequestParams;
};
OXU_RECORD(HttpRequestInfo, 0x85DD291F, Url, RequestType, RequestParams);

// Bytes of the bodies. A full size is 0 while it is unknown.
struct HttpProgressInfo {
  std::uint64_t UploadFullSize = 0;
  std::uint64_t UploadProcessedSize = 0;
  std::uint64_t DownloadFullSize = 0;
  std::uint64_t DownloadCurrentSize = 0;

  bool operator==(const HttpProgressInfo&) const = default;
};
OXU_RECORD(HttpProgressInfo, 0x34F5ABCC, UploadFullSize, UploadProcessedSize, DownloadFullSize,
           DownloadCurrentSize);

// The newer operations take and give views, whose texts are valid during the call only.

struct HttpHeaderView {
  TextRange name;
  TextRange value;
};

enum class HttpAuthorizationKind : std::uint32_t {
  kNone = 0,  // and every value that is not listed
  kBasic = 2,
  kNtlm = 3,
  kNegotiate = 4,
};

struct HttpAuthorizationView {
  HttpAuthorizationKind kind = HttpAuthorizationKind::kNone;
  TextRange userName;
  TextRange password;
};

// A header with a line break or a NUL in it is refused with eInvalidArgument. libcurl leaves those
// without a value out, and calls the body of a POST a form's unless a Content-Type is given.
struct HttpRequestParamsBase {
  oxu::range_t<const HttpHeaderView*> headers;  // a vector, or {first, last}
  std::uint32_t connectTimeout = 0;             // milliseconds; 0: the default
  std::uint32_t requestTimeout = 0;             // without any data; on libcurl a second more at most
  std::uint32_t maxRedirectsCount = 0;          // with 0, a redirect is the answer
  TextRange acceptEncoding;                     // empty: the client's
  HttpAuthorizationView authorization;
};

// With an endpoint: no proxy is used.
inline constexpr std::uint32_t kConnectDirectly = 0x1;

struct HttpRequestParamsView : HttpRequestParamsBase {
  // The address to connect to in place of that of the URL's host. The port is the URL's.
  oxu::optional_t<oxu::ip_endpoint_t> endpoint;
  std::uint32_t options = 0;
};

struct HttpResponseView {
  oxu::types::vector_t<HttpHeaderView> headers;
  TextRange contentType;
  std::uint16_t statusCode = 0;
  // Where the answer points to, if it does. On the module's own stack only for a redirect that the
  // caller has not let it follow, and as the server has written it.
  TextRange redirectUrl;
  TextRange effectiveUrl;
};

// What a connection tells about itself. The texts are valid during the call only.
struct ConnectionInfo {
  struct Proxy {
    TextRange host;
    std::uint16_t port = 0;
  };

  TextRange host;
  oxu::ip_endpoint_t endpoint;
  oxu::optional_t<Proxy> proxy;
  oxu::optional_t<oxu::ip_endpoint_t> localEndpoint;
};

// The completion of IHttpClient::SendRequestAsync. Its failures are those of form B.
struct IHttpClientRequestCallback : oxu::Interface<0x880C454B> {
  virtual oxu::result_t OnRequestCompleted(const HttpRequestInfo& request,
                                           const HttpResponseParams& response,
                                           std::uint32_t reserved) = 0;
  virtual oxu::result_t OnRequestFailed(const HttpRequestInfo& request, oxu::result_t result) = 0;
};

// The completion of the newer operations, in three forms that differ in the codes that their
// callers know. `response` is null after a failure.
//
// Form A hears eInvalidPeerCertificate for whatever is wrong with a certificate's validity period
// or its revocation data.
struct IHttpRequestCallbackA : oxu::Interface<0xBD5530D4> {
  virtual oxu::result_t RequestCompleted(oxu::result_t result,
                                         const HttpResponseView* response) = 0;
};
// Form B, like A, hears eUnexpected for a broken connection and eInvalidPeerCertificate when
// revocation data could not be had.
struct IHttpRequestCallbackB : oxu::Interface<0x9BD6FDF0> {
  virtual oxu::result_t RequestCompleted(oxu::result_t result,
                                         const HttpResponseView* response) = 0;
};
// Form C hears every code as it is. Most faults of certificates, a wrong host and a revocation
// among them, share eInvalidPeerCertificate: the certificate handler and IHttpsErrorSink tell them
// apart.
struct IHttpRequestCallbackC : oxu::Interface<0xECD1CD66> {
  virtual oxu::result_t RequestCompleted(oxu::result_t result,
                                         const HttpResponseView* response) = 0;
};

// A callback of any form that also has this interface is told the connection before the result.
struct IExtendedRequestInfoCallback : oxu::Interface<0xF200B683> {
  virtual oxu::result_t OnExtendedRequestInfo(const ConnectionInfo* connection) = 0;
};

// A running request. Releasing it does not end the request. The waits return once the callback has,
// with sOk however the request went, or with eTimeout. After Cancel the callback hears eCancelled,
// unless the request had ended.
using IAsyncOperationController = oxu::ITaskHandle;

// Further interfaces of the operation that IHttpClient::SendRequestAsync gives.
struct IHttpProgressSource : oxu::Interface<0xC3C28966> {
  // Counts all transfers of the request. sFalse while it runs, sOk when it has ended.
  virtual oxu::result_t GetProgress(HttpProgressInfo* progress) = 0;
};
struct IHttpRedirectInfo : oxu::Interface<0xAB3DEFD8> {
  // Where the last answer points to; eInvalidState when it doesn't.
  virtual oxu::result_t GetRedirectUrl(oxu::string_t* url) = 0;
  virtual oxu::result_t GetEffectiveUrl(oxu::string_t* url) = 0;
};

// The same for the newer operations.
struct IHttpAsyncOperation2 : oxu::Interface<0xF776F489> {
  // The caller's to use: it begins as zeros and is never read.
  struct Value {
    std::uintptr_t words[3] = {};
  };

  virtual oxu::result_t Wait() = 0;
  virtual oxu::result_t TimedWait(std::uint32_t milliseconds) = 0;
  virtual oxu::result_t Cancel() = 0;
  virtual oxu::result_t GetRequestProgress(HttpProgressInfo* progress) = 0;
  virtual Value* GetValue() = 0;
};

}  // namespace network_services::http_client
