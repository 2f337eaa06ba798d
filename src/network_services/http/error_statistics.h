// Filling in the record that tells the host's telemetry about a request.
#pragma once

#include <cstdint>
#include <string_view>

#include <oxu/network_services/http/http_request.h>
#include <oxu/network_services/http/http_statistics.h>
#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/network_services/tls/tls_config.h>

#include "network_services/http/request_timings.h"

namespace network_services::http_client {

// The module's version without what follows a "-"; "0.0.0.0" when it has none.
const oxu::string_t& GetModuleVersionString();

// Four numbers with points between them, the first one highest; 0 for any other text.
std::uint64_t PackVersion(std::string_view text);

// Raises UrlSyntaxError.
RequestInfo MakeRequestInfo(RequestType type, const oxu::ip_endpoint_t& server,
                            std::string_view url);

std::uint32_t MakeRequestInfoFlags(bool https, bool http2, std::uint8_t supported_tls_version,
                                   bool checks_revocation);

constexpr std::uint8_t ProxyAuthValue(bool proxy_in_use, std::uint32_t auth_type) {
  if (!proxy_in_use) return 0;
  return auth_type <= kProxyAuthNegotiate ? static_cast<std::uint8_t>(auth_type + 1) : 1;
}
inline std::uint8_t ProxyAuthValue(const ProxySettings& proxy) {
  return ProxyAuthValue(!proxy.proxyHost.empty(), proxy.proxyAuth.authType);
}

// What both clients tell of a request that has ended; the error code of the library below is theirs
// to add.
struct RequestReport {
  HttpStack stack;
  RequestType type;
  oxu::ip_endpoint_t server;  // empty behind a proxy
  std::string_view url;
  bool https;
  bool http2;
  const TlsConfig& tls;
  std::uint8_t proxy_auth;  // ProxyAuthValue
  oxu::result_t result;
  std::uint16_t status;
  const HttpRequestTimings& timings;
};

// Raises UrlSyntaxError.
HttpErrorInfo MakeErrorInfo(const RequestReport& report);

// Whether an answer with this status is reported like a failure.
constexpr bool IsReportedHttpStatus(std::uint32_t status) {
  switch (status) {
    case 400:
    case 403:
    case 404:
    case 405:
    case 407:
    case 500:
    case 501:
    case 503:
    case 505:
      return true;
  }
  return false;
}

}  // namespace network_services::http_client
