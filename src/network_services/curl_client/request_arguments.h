// Checking and converting what the operations that send a request are given.
#pragma once

#include <cstdint>

#include <oxu/network_services/http/http_request.h>
#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/runtime/text/secure_string.h>
#include <oxu/runtime/tracer.h>

namespace network_services::http_client {

// Whether the scheme is http or https, which only a wide URL may write in capitals. Raises
// UrlSyntaxError.
bool CheckUrlScheme(oxu::ITracer* tracer, oxu::string_view_t url);
bool CheckUrlScheme(oxu::ITracer* tracer, oxu::wstring_view_t url);

// For a server or a proxy, in UTF-8. A domain stands before the user name, with a backslash.
struct PlainCredentials {
  std::uint32_t type = kProxyAuthAny;  // which here means none
  oxu::string_t userName;
  oxu::secure_string_t password;
};
PlainCredentials ToCredentials(const HttpAuthorizationView& authorization);
PlainCredentials ToCredentials(const oxu::any_record_t<HttpAuthorizationSettings>& authorization);

// Leaves no copy of the secret behind.
oxu::secure_string_t ToSecureUtf8(oxu::wstring_view_t secret);

// With the headers in SecretMemory. Of the newer form, the headers, the timeouts and the limit of
// redirects; the rest stays as it is by default.
HttpRequestParams CopyParams(const HttpRequestParams& params);
HttpRequestParams ToRequestParams(const HttpRequestParamsBase& params);

}  // namespace network_services::http_client
