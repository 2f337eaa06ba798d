#include "network_services/curl_client/transfer/transfer_options.h"

#include <algorithm>

#include <oxu/runtime/text/base64.h>

#include "network_services/curl_client/route/kerberos_token.h"
#include "network_services/curl_client/transfer/ntlm_credentials.h"
#include "network_services/http/content_decoder.h"
#include "network_services/http/headers.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

void SetHttpVersion(CurlRequestHandles& handles, const Request& request) {
  const std::uint32_t version = request.HttpVersion();
  if (version == kHttp11) {
    request.log(kTraceInfo) << " Using HTTP_VERSION_1_1";
    handles.Set(CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
  } else if (version == kHttp2) {
    request.log(kTraceInfo) << " Using CURL_HTTP_VERSION_2_0";
    handles.Set(CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_2_0);
  }
}

// `option` is for its size.
void SetBody(CurlRequestHandles& handles, Request& request, CURLoption option) {
  handles.Set(option, request.AnnounceBody());
  if (!request.AsksBeforeBody() && !request.HasHeader("Expect")) {
    handles.AddHeader("Expect:");
  }
}

void SetUpload(CurlRequestHandles& handles, Request& request) {
  handles.Set(CURLOPT_UPLOAD, true);
  SetBody(handles, request, CURLOPT_INFILESIZE_LARGE);
}

void SetMethod(CurlRequestHandles& handles, Request& request) {
  switch (request.type) {
    case RequestType::kGet:
      return;
    case RequestType::kPost:
      handles.Set(CURLOPT_POST, true);
      return SetBody(handles, request, CURLOPT_POSTFIELDSIZE_LARGE);
    case RequestType::kPut:
      return SetUpload(handles, request);
    case RequestType::kDelete:
      if (request.bodies.input()) SetUpload(handles, request);
      return handles.Set(CURLOPT_CUSTOMREQUEST, "DELETE");
    case RequestType::kHead:
      return handles.Set(CURLOPT_NOBODY, true);
  }
  throw InvalidArgumentException("Invalid request type");
}

void SetHeaders(CurlRequestHandles& handles, const HttpHeaders& headers) {
  for (const auto& [name, value] : headers) {
    if (oxu::text::EqualsIgnoreCaseAscii(name, kContentLength)) continue;  // libcurl tells it
    handles.AddHeader((name + ": " + value).c_str());
  }
  handles.Set(CURLOPT_HEADEROPT, CURLHEADER_SEPARATE);
}

// Over TLS a head alone would get 64 KiB, and busy clients make the heap grow and shrink. But
// libcurl never sends the end of a head that far outgrows the buffer, as one with a ticket may.
void SetUploadBuffer(CurlRequestHandles& handles, const Request& request,
                     const CurlProxyRecord& proxy) {
  const bool logs_on =
      request.credentials.type != kProxyAuthAny || proxy.credentials.type != kProxyAuthAny;
  if (request.bodies.input() || logs_on) return;
  std::size_t head = request.url.text.size();
  for (const auto& [name, value] : request.params.HeaderFields) head += name.size() + value.size();
  // Escapes can make a URL three times as long.
  if (head < CURL_MAX_WRITE_SIZE / 4) handles.Set(CURLOPT_UPLOAD_BUFFERSIZE, CURL_MAX_WRITE_SIZE);
}

struct AuthOptions {
  CURLoption scheme, user, password;
};
constexpr AuthOptions kServerAuth{CURLOPT_HTTPAUTH, CURLOPT_USERNAME, CURLOPT_PASSWORD};
constexpr AuthOptions kProxyAuth{CURLOPT_PROXYAUTH, CURLOPT_PROXYUSERNAME, CURLOPT_PROXYPASSWORD};

void SetAuthOptions(CurlRequestHandles& handles, const RequestLog& log, const AuthOptions& options,
                    const PlainCredentials& credentials) {
  const bool ntlm = credentials.type == kProxyAuthNtlm;
  if (credentials.type != kProxyAuthBasic && !ntlm) return;
  const bool winbind = AsksWinbind(credentials);
  const unsigned long scheme = winbind ? CURLAUTH_NTLM_WB : ntlm ? CURLAUTH_NTLM : CURLAUTH_BASIC;
  if (const CURLcode code = handles.TrySet(options.scheme, scheme); code != CURLE_OK) {
    log(kTraceError) << ": NTLM auth is unsupported by CURL, error code:" << int{code};
    return;
  }
  // Without a name, if only an empty one, libcurl doesn't authenticate at all.
  if (winbind) handles.Set(options.user, "");
  if (credentials.userName.empty()) return;
  const std::optional<PlainCredentials> given = ntlm ? ToNtlmCredentials(credentials) : credentials;
  if (!given) ThrowCheckResultFailedWithMessage(eNotSupported, "NTLM knows Latin letters only");
  handles.Set(options.user, given->userName.c_str());
  handles.Set(options.password, given->password.c_str());
}

// libcurl itself would keep the password for as long as the connection. As there, a header that the
// caller gave holds, also an empty one.
void AddBasicAuthorization(CurlRequestHandles& handles, const Request& request) {
  const PlainCredentials& credentials = request.credentials;
  if (credentials.userName.empty() || request.HasHeader("Authorization")) {
    return;
  }
  secure_string_t pair(credentials.userName);
  pair.append(":").append(credentials.password);
  secure_string_t line("Authorization: Basic ");
  text::Base64Encode(pair.data(), pair.size(), line);
  handles.AddHeader(line.c_str());
}

// Without a ticket the request goes out as nobody's, and the server's refusal is its answer.
void SetServerAuthOptions(CurlRequestHandles& handles, const Request& request) {
  if (request.server_ntlm.left_out) return;
  if (request.credentials.type == kProxyAuthBasic) return AddBasicAuthorization(handles, request);
  if (request.credentials.type != kProxyAuthNegotiate) {
    return SetAuthOptions(handles, request.log, kServerAuth, request.credentials);
  }
  const std::string token =
      MakeKerberosToken(request.log, request.credentials, request.ServerName(),
                        request.context.facades.transfers->processor().impersonation());
  if (!token.empty()) handles.AddHeader(("Authorization: Negotiate " + token).c_str());
}

// The variables of the process have no say here: reading them is the provider's business.
void SetProxyOptions(CurlRequestHandles& handles, const RequestLog& log,
                     const CurlProxyRecord& proxy) {
  handles.Set(CURLOPT_PROXY, Bracketed(proxy.host).c_str());
  handles.Set(CURLOPT_NOPROXY, "");
  if (proxy.host.empty()) return;
  handles.Set(CURLOPT_PROXYPORT, proxy.port);
  SetAuthOptions(handles, log, kProxyAuth, proxy.credentials);
  if (!proxy.token.empty()) {
    handles.AddProxyHeader(("Proxy-Authorization: Negotiate " + proxy.token).c_str());
  }
}

void SetKeepAlive(CurlRequestHandles& handles, const Request& request) {
  handles.Set(CURLOPT_TCP_KEEPALIVE, true);
  handles.Set(CURLOPT_FRESH_CONNECT, request.vain_attempts > 0);
  if (!request.MayKeepConnection()) {
    request.log(kTraceInfo) << " setopt CURLOPT_FORBID_REUSE ";
    handles.Set(CURLOPT_FORBID_REUSE, true);
  } else if (const std::uint32_t seconds = request.settings.keep_alive_ms / 1000; seconds > 0) {
    request.log(kTraceInfo) << " setopt CURLOPT_TCP_KEEPIDLE " << seconds;
    handles.Set(CURLOPT_TCP_KEEPIDLE, seconds);
  }
  if (request.settings.drops_idle_connections) {
    handles.Set(CURLOPT_MAXAGE_CONN, std::max(request.settings.keep_alive_ms / 1000, 1u));
  }
  // For the second step of a log-on libcurl takes any kept connection, also a lost one, but none of
  // another delegation, which concerns no request of ours. So this one must not be kept either.
  if (request.vain_attempts > 1) {
    handles.TrySet(CURLOPT_GSSAPI_DELEGATION, CURLGSSAPI_DELEGATION_POLICY_FLAG);
    handles.Set(CURLOPT_FORBID_REUSE, true);
  }
}

}  // namespace

void PrepareCurlRequest(CurlRequestHandles& handles, Request& request,
                        const CurlProxyRecord& proxy) {
  const RequestLog& log = request.log;
  const std::uint32_t flags = request.settings.proxy_auth_flags;
  const auto has = [&](std::uint32_t bits) { return (flags & bits) != 0; };
  log(kTraceInfo) << " PrepareCurlRequest " << request.bodies.input();
  log(kTraceInfo) << " proxy auth flags " << flags << ": basic " << has(kAllowBasic) << ": ntlm "
                  << has(kAllowNtlmAsCurrentUser | kAllowNtlmWithPassword)
                  << ": ntlm without passwd " << has(kAllowNtlmAsCurrentUser)
                  << ": ntlm with passwd " << has(kAllowNtlmWithPassword) << ": negotiate "
                  << has(kAllowNegotiate);

  SetHttpVersion(handles, request);
  if (!request.unix_socket.empty()) {
    log(kTraceInfo) << " Using CURLOPT_UNIX_SOCKET_PATH " << request.unix_socket;
    handles.Set(CURLOPT_UNIX_SOCKET_PATH, request.unix_socket.c_str());
  }
  handles.Set(CURLOPT_URL, EscapeNonAscii(request.url.text).c_str());
  handles.Set(CURLOPT_PROTOCOLS_STR, "http,https");
  SetHeaders(handles, request.params.HeaderFields);
  SetMethod(handles, request);
  SetUploadBuffer(handles, request, proxy);
  log(kTraceInfo) << " MaximumRedirectsCount " << request.params.MaximumRedirectsCount;
  handles.Set(CURLOPT_FOLLOWLOCATION, false);
  SetServerAuthOptions(handles, request);
  SetProxyOptions(handles, log, proxy);
  // Sends nothing. But without any credentials libcurl doesn't look whether a log-on is under way,
  // and leaves the body out when the connection's former request has begun one.
  handles.Set(CURLOPT_XOAUTH2_BEARER, "");
  // libcurl would take a gzip body for whole that is cut short, and knows no second member.
  handles.Set(CURLOPT_HTTP_CONTENT_DECODING, false);
  if (const std::string codings = ContentDecoder::SelectKnown(request.accept_encoding);
      !codings.empty()) {
    log(kTraceDebug) << " Set CURLOPT_ACCEPT_ENCODING " << codings;
    handles.Set(CURLOPT_ACCEPT_ENCODING, codings.c_str());
  }
  SetKeepAlive(handles, request);
  handles.Set(CURLOPT_NOSIGNAL, true);
  handles.Set(CURLOPT_DNS_CACHE_TIMEOUT, 0);
  // Else a transfer that ends during its lookup has all others wait for the resolver's thread.
  handles.Set(CURLOPT_QUICK_EXIT, true);
}

void SetTimeouts(CurlRequestHandles& handles, const Request& request) {
  handles.Set(CURLOPT_CONNECTTIMEOUT_MS,
              std::min<std::uint32_t>(request.ConnectTimeout(), INT_MAX));
  if (request.longest_time != 0) handles.Set(CURLOPT_TIMEOUT_MS, request.RemainingTime());
}

}  // namespace network_services::http_client
