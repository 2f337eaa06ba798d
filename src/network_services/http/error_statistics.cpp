#include "network_services/http/error_statistics.h"

#include <charconv>

#include "network_services/url/url.h"
#include "openssl/binding.h"
#include "openssl/module_ref.h"
#include "oxu/runtime/process/product_version.h"

namespace network_services::http_client {

const oxu::string_t& GetModuleVersionString() {
  // Never destroyed: requests may still be ending while the process does.
  static const oxu::string_t* const kVersion = [] {
    const oxu::string_t product = oxu::GetThisModuleProductVersion();
    std::string_view text(product.data(), product.size());
    text = text.substr(0, text.find('-'));
    if (text.empty()) text = "0.0.0.0";
    return new oxu::string_t(text.data(), text.size());
  }();
  return *kVersion;
}

std::uint64_t PackVersion(std::string_view text) {
  std::uint64_t packed = 0;
  const char* at = text.data();
  const char* const end = at + text.size();
  for (int index = 0; index < 4; ++index) {
    if (index > 0 && (at == end || *at++ != '.')) return 0;
    std::uint16_t number = 0;
    const auto [next, error] = std::from_chars(at, end, number);
    if (error != std::errc()) return 0;
    packed = packed << 16 | number;
    at = next;
  }
  return packed;
}

RequestInfo MakeRequestInfo(RequestType type, const oxu::ip_endpoint_t& server,
                            std::string_view url) {
  const oxu::network::UrlParts parts = oxu::network::ParseUrl(oxu::string_view_t(url));
  RequestInfo info;
  info.requestType = type <= RequestType::kHead ? static_cast<std::uint8_t>(type) + 1 : 1;
  info.host = oxu::string_t(parts.host);
  info.serverEndpoint = server;
  const oxu::CryptoSslModuleRef module;
  EVP_Digest(parts.path.data(), parts.path.size(), info.path.data(), nullptr, EVP_md5(), nullptr);
  return info;
}

std::uint32_t MakeRequestInfoFlags(bool https, bool http2, std::uint8_t supported_tls_version,
                                   bool checks_revocation) {
  const std::uint32_t protocol = !https                         ? kRequestOverPlainHttp
                                 : http2                        ? kRequestOverHttp2
                                 : supported_tls_version & 0x0D ? kRequestOverTls12OrLater
                                                                : kRequestOverAnyTls;
  return checks_revocation ? protocol | kRequestChecksRevocation : protocol;
}

HttpErrorInfo MakeErrorInfo(const RequestReport& report) {
  HttpErrorInfo info;
  info.requestInfo = MakeRequestInfo(report.type, report.server, report.url);
  info.httpClientFeaturesFlags = report.stack;
  info.versionId = PackVersion(GetModuleVersionString());
  info.overallErrorCode = static_cast<std::uint32_t>(report.result);
  info.resultHttpStatusCode = report.status;
  info.proxyAuth = report.proxy_auth;
  info.requestInfoFlags =
      MakeRequestInfoFlags(report.https, report.http2, report.tls.supportedTlsVersion,
                           report.tls.checkCertificateRevocation);
  report.timings.FillErrorInfo(info);
  return info;
}

}  // namespace network_services::http_client
