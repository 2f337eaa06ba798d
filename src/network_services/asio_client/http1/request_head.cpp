/*
 * Turns a request's settings into the text of an HTTP/1.1 head. The URL and the route give the
 * target, and a list of headers is built in which a later value replaces an earlier one of the
 * same name: first the defaults, then the caller's headers, then what announces the body. The
 * body's length and the wait for 100-continue are read back from the finished list, so they agree
 * with what is sent even where the caller set those headers.
 */
#include "network_services/asio_client/http1/request_head.h"

#include <oxu/runtime/text/parse_decimal.h>

#include "network_services/asio_client/transport/request_checks.h"
#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/http/secret_memory.h"
#include "network_services/url/request_target.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services::http_client;

namespace {

// A larger body is not sent before the server has had the chance to refuse it.
constexpr std::uint64_t kLargeBodySize = 10 << 20;
constexpr char kContinue[] = "100-continue";

// Removing first makes the last value win. If the request has two headers of one name, the second
// is sent.
void SetHeader(HttpHeaders& headers, std::string_view name, std::string_view value) {
  RemoveHeaders(headers, name);
  headers.push_back({string_t(name), string_t(value, SecretMemory())});
}

// Always with a port, and without one in the URL that of https.
std::string GetTunnelTarget(const network::RequestTarget& url) {
  std::string authority(url.GetAuthority());
  if (authority.ends_with(':')) authority.pop_back();
  // An IPv6 address has colons of its own. In `[::1]` the last match is the bracket, so `:443` is
  // added, while in `[::1]:8443` it is the colon before the port.
  const std::size_t last = authority.find_last_of(":]");
  if (last == authority.npos || authority[last] != ':') authority += ":443";
  return authority;
}

std::string GetTarget(const network::RequestTarget& url, Http1Route route) {
  if (route == Http1Route::kTunnel) return GetTunnelTarget(url);
  // A proxy needs the whole URL to find the server. With https the request itself travels inside a
  // tunnel, so the server gets the path as on a direct connection.
  if (route == Http1Route::kProxy && !url.is_https()) {
    return std::string(url.GetUrlWithoutFragment());
  }
  return std::string(url.GetPathAndQuery());
}

void AnnounceBody(TracerRef tracer, const RequestSettings& request, HttpHeaders& headers) {
  const bool announced = HasHeader(headers, "Content-Length");
  if (announced && !request.body.GetSize()) return;
  const std::uint64_t size = GetBodySize(tracer, request);
  // A length that the caller has set is kept.
  if (!announced) SetHeader(headers, "Content-Length", std::to_string(size));
  // A body of exactly 10485760 bytes is still sent without asking, and one byte more asks first.
  if (size > kLargeBodySize && request.expectsContinue) {
    Trace(tracer, kTraceInfo) << "Request size is large (" << size
                              << ") expect 100-continue is set";
    SetHeader(headers, "Expect", kContinue);
  }
}

}  // namespace

RequestHead MakeRequestHead(TracerRef tracer, string_view_t url, const RequestSettings& request,
                            Http1Route route) {
  const bool tunnel = route == Http1Route::kTunnel;
  const network::RequestTarget parsed(url);
  const std::string target = GetTarget(parsed, route);
  const std::string_view method = tunnel ? "CONNECT" : GetMethodName(request);
  // The texts are later joined without any escaping, so the check has to come before that.
  CheckRequestText(request, target, parsed.GetAuthority());
  Trace(tracer, kTraceInfo) << "ConvertToBeastRequest: new request " << method << " "
                            << MaskedUrl{url};

  HttpHeaders headers(SecretMemory());
  // This and the two after it are defaults, which the caller's headers may replace.
  SetHeader(headers, "Host", tunnel ? std::string_view(target) : parsed.GetAuthority());
  if (!tunnel) SetHeader(headers, "Accept", "*/*");
  SetHeader(headers, "User-Agent", "pplx_http_client");
  for (const HttpHeaderItem& header : request.headers) {
    // Bodies go out as they are.
    if (oxu::text::EqualsIgnoreCaseAscii(header.Name, "Transfer-Encoding")) continue;
    SetHeader(headers, header.Name, header.Value);
  }
  // Servers refuse a POST or PUT that names no length, so an empty or missing body is announced too.
  if (!tunnel && (HasRequestBody(request) || request.body.GetSize() == 0)) {
    AnnounceBody(tracer, request, headers);
  } else if ((request.method == RequestType::kPost || request.method == RequestType::kPut) &&
             !HasHeader(headers, "Content-Length")) {
    SetHeader(headers, "Content-Length", "0");
  }

  RequestHead head{.text = string_t(SecretMemory())};
  head.text.append(method).append(" ").append(target).append(" HTTP/1.1\r\n");
  for (const HttpHeaderItem& header : headers) {
    head.text.append(header.Name).append(": ").append(header.Value).append("\r\n");
  }
  // The empty line ends the head, and the body follows right behind it.
  head.text.append("\r\n");
  // The transport compares this with the bytes it has sent, to see whether the body went out
  // whole.
  head.contentLength =
      text::ParseDecimal<std::uint64_t>(FindHeaderValue(headers, "Content-Length")).value;
  // Compared exactly, so the value counts only in this spelling, whoever has set it.
  head.expectsContinue = FindHeaderValue(headers, "Expect") == kContinue;
  return head;
}

}  // namespace network_casablanca
