// What is asked of the HTTP client in one request.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include <oxu/network_services/http/http_request.h>
#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/runtime/value/ip_address.h>

#include "network_services/asio_client/stream/body_stream.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace network_casablanca {

using network_services::http_client::HttpHeaders;
using network_services::http_client::HttpProgressInfo;
using network_services::http_client::RequestType;

// Credentials for the server.
struct HttpAuthorization {
  std::uint32_t authType = network_services::kProxyAuthAny;  // a ProxyAuthType, other than "any"
  // UTF-8 texts, encrypted by the host's IMemoryCryptor.
  oxu::vector_t<std::uint8_t> encryptedUserName = {};
  oxu::vector_t<std::uint8_t> encryptedPassword = {};
};

// Either may be left invalid. Both are used on the I/O thread.
struct RequestBody {
  // What is sent. It must know its size, and be able to seek if it is to be sent again.
  InputStream input = {};
  // How much of it, when that has been settled: a file may grow while it is sent.
  std::optional<std::uint64_t> size = {};
  // Where the answer's body goes, as it arrives; a write that fails ends the request. Without it
  // the body gathers in memory, in HttpResponseMessage::body.
  OutputStream output = {};

  // Absent without an input, and for one that doesn't tell.
  std::optional<std::uint64_t> GetSize() const;
};

// Times are milliseconds; without one there is no limit.
struct RequestSettings {
  static constexpr std::uint32_t kAllDecoders = 0xFFFFFFFF;

  RequestSettings(RequestType method, oxu::string_view_t url) : url(url), method(method) {}

  oxu::string_t url;
  RequestType method;
  // For each standstill: while the request is sent until the answer's header is there, and while
  // its body is read.
  std::optional<std::uint64_t> requestTimeout;
  // For finding the proxies and all that follows until the request can be sent, without what a
  // person needs to type a password.
  std::optional<std::uint64_t> connectTimeout;
  RequestBody body;
  HttpHeaders headers;
  std::function<void(const HttpProgressInfo&)> httpProgressInfo;  // called on the I/O thread
  // The server's address, in place of resolving the URL's host. Port 0 stands for the URL's.
  std::optional<oxu::ip_endpoint_t> m_endpoint;
  std::uint32_t endpointOptions = 0;  // kConnectDirectly
  oxu::string_t customSni;
  std::uint32_t useContentDecoders = kAllDecoders;  // 0x1 gzip, 0x2 deflate
  std::uint16_t maxRedirectsCount = 0xFFFF;         // with 0, a redirect is the answer
  bool hideCertificateCheckErrors = false;          // all become eInvalidPeerCertificate
  bool keepAlive = true;
  bool isRepeatablePost = false;  // which may be carried out twice, as all other methods may
  bool expectsContinue = true;    // a server is asked first whether it wants a large body
  std::optional<network_services::ProxySettings> customProxySettings;
  std::optional<HttpAuthorization> httpAuthorization;
};

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const RequestSettings& request);

// Whether the method is one that has a body, and there is something to send.
bool HasRequestBody(const RequestSettings& request);

// Of the first header of this name, in any letter case; empty when there is none.
oxu::string_view_t FindHeaderValue(const HttpHeaders& headers, oxu::string_view_t name);
bool HasHeader(const HttpHeaders& headers, oxu::string_view_t name);

}  // namespace network_casablanca
