#include "network_services/curl_client/request_arguments.h"

#include <algorithm>
#include <string>

#include "network_services/curl_client/engine/curl_url.h"
#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/http/request_trace.h"
#include "network_services/url/url.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

bool RefuseScheme(ITracer* tracer, std::string_view scheme, std::string_view url) {
  Trace(tracer, kTraceError) << kTag << "Unsupported url scheme '" << scheme
                             << "' url: " << MaskedUrl{url};
  return false;
}

std::string SchemeOf(std::string url) {
  TakeUnixSocketPath(url);  // which is no part of a URL's syntax
  return std::string(network::ParseUrl(string_view_t(url)).scheme);
}

template <class Record>
PlainCredentials DomainCredentials(std::uint32_t type, const Record& record) {
  string_t name = text::ToUtf8(record.DomainName);
  if (!name.empty()) name += "\\";
  name += text::ToUtf8(record.UserName);
  if (name.empty()) return {type, {}, {}};
  return {type, std::move(name), ToSecureUtf8(record.Password)};
}

secure_string_t ToSecure(TextRange secret) { return secure_string_t(secret.data(), secret.size()); }

}  // namespace

bool CheckUrlScheme(ITracer* tracer, string_view_t url) {
  const std::string scheme = SchemeOf(std::string(url));
  return scheme == "http" || scheme == "https" || RefuseScheme(tracer, scheme, url);
}

bool CheckUrlScheme(ITracer* tracer, wstring_view_t url) {
  const string_t narrow = text::ToUtf8(url);
  const std::string scheme = SchemeOf(std::string(narrow));
  return oxu::text::EqualsIgnoreCaseAscii(scheme, "http") ||
         oxu::text::EqualsIgnoreCaseAscii(scheme, "https") ||
         RefuseScheme(tracer, scheme, ToView(narrow));
}

PlainCredentials ToCredentials(const HttpAuthorizationView& authorization) {
  const auto& [kind, name, password] = authorization;
  if (kind < HttpAuthorizationKind::kBasic || kind > HttpAuthorizationKind::kNegotiate) return {};
  return {static_cast<std::uint32_t>(kind) - 1, string_t(name.data(), name.size()),
          ToSecure(password)};
}

PlainCredentials ToCredentials(const any_record_t<HttpAuthorizationSettings>& authorization) {
  if (const auto* basic = authorization.get_if<HttpProxyBasicAuthorization>()) {
    if (basic->UserName.empty()) return {kProxyAuthBasic, {}, {}};
    return {kProxyAuthBasic, basic->UserName, ToSecure(basic->Password)};
  }
  if (const auto* ntlm = authorization.get_if<HttpProxyNtlmAuthorization>()) {
    return DomainCredentials(kProxyAuthNtlm, *ntlm);
  }
  if (const auto* negotiate = authorization.get_if<HttpNegotiateAuthorization>()) {
    return DomainCredentials(kProxyAuthNegotiate, *negotiate);
  }
  return {};
}

secure_string_t ToSecureUtf8(wstring_view_t secret) {
  secure_string_t narrow;
  ThrowIfFailed(text::ConvertEx<text::Utf16CharConverter, text::Utf8CharConverter>(secret, narrow));
  return narrow;
}

HttpRequestParams CopyParams(const HttpRequestParams& params) {
  return {
      CopyHeaders(params.HeaderFields), params.ConnectionTimeOut,     params.RequestTimeOut,
      params.MaximumRedirectsCount,     params.AuthorizationSettings, params.SslCerificatesFile};
}

HttpRequestParams ToRequestParams(const HttpRequestParamsBase& params) {
  HttpRequestParams converted;
  converted.HeaderFields = CopyHeaders(params.headers);
  converted.ConnectionTimeOut = params.connectTimeout;
  converted.RequestTimeOut = params.requestTimeout;
  converted.MaximumRedirectsCount =
      static_cast<std::uint16_t>(std::min<std::uint32_t>(params.maxRedirectsCount, 0xFFFF));
  return converted;
}

}  // namespace network_services::http_client
