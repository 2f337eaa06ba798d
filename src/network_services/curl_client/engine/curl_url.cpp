#include "network_services/curl_client/engine/curl_url.h"

#include <algorithm>
#include <new>

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/hex_text.h>
#include <oxu/runtime/text/text_convert.h>

#include "network_services/curl_client/engine/curl_handles.h"
#include "network_services/idna/host_name.h"

namespace network_services::http_client {

namespace {

class UrlHandle {
 public:
  explicit UrlHandle(const std::string& text, unsigned flags = 0) : handle_(curl_url()) {
    if (!handle_) throw std::bad_alloc();
    Set(CURLUPART_URL, text, flags);
  }

  void Set(CURLUPart part, const std::string& text, unsigned flags = 0) {
    if (text.find('\0') != std::string::npos ||
        curl_url_set(handle_.get(), part, text.c_str(), CURLU_NON_SUPPORT_SCHEME | flags) !=
            CURLUE_OK) {
      oxu::ThrowCheckResultFailed(eInvalidUrl);
    }
  }

  // Empty when the URL has no such part.
  std::string Get(CURLUPart part) const {
    char* text = nullptr;
    if (curl_url_get(handle_.get(), part, &text, 0) != CURLUE_OK) return {};
    return std::unique_ptr<char, CurlDeleter<curl_free>>(text).get();
  }

 private:
  std::unique_ptr<CURLU, CurlDeleter<curl_url_cleanup>> handle_;
};

bool IsAscii(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
}

// libcurl's own rules for international names lead some of them to other hosts.
std::string ToAsciiHost(const std::string& host) {
  using namespace oxu;
  std::u16string wide, ascii;
  if (Failed(text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(host, wide)) ||
      Failed(HostToAscii(wide, &ascii))) {
    ThrowCheckResultFailed(eInvalidUrl);
  }
  return {ascii.begin(), ascii.end()};
}

}  // namespace

CurlUrl CurlUrl::Parse(std::string text) {
  UrlHandle handle(text);
  const std::string scheme = handle.Get(CURLUPART_SCHEME);
  if (scheme != "http" && scheme != "https") oxu::ThrowCheckResultFailed(eUnsupportedProtocol);
  // Browsers take it for a slash, which ends the host.
  if ((handle.Get(CURLUPART_USER) + handle.Get(CURLUPART_PASSWORD)).find('\\') != text.npos) {
    oxu::ThrowCheckResultFailed(eInvalidUrl);
  }

  CurlUrl url;
  url.text = std::move(text);
  url.https = scheme == "https";
  url.host = handle.Get(CURLUPART_HOST);
  std::ranges::transform(url.host, url.host.begin(), oxu::text::ToLowerAscii);
  if (!IsAscii(url.host)) {
    handle.Set(CURLUPART_HOST, ToAsciiHost(url.host));
    return Parse(handle.Get(CURLUPART_URL));
  }
  if (url.host.empty()) oxu::ThrowCheckResultFailed(eInvalidUrl);
  if (url.host.front() == '[') url.host = url.host.substr(1, url.host.size() - 2);
  const std::string port = handle.Get(CURLUPART_PORT);
  url.names_port = !port.empty();
  url.port = url.names_port ? static_cast<std::uint16_t>(std::stoi(port)) : url.https ? 443 : 80;
  return url;
}

CurlUrl CurlUrl::ParseLocation(const std::string& text) {
  return Parse(UrlHandle(text, CURLU_URLENCODE | CURLU_ALLOW_SPACE).Get(CURLUPART_URL));
}

CurlUrl CurlUrl::WithAddress(const oxu::ip_t& address) const {
  UrlHandle handle(text);
  handle.Set(CURLUPART_HOST, Bracketed(std::string_view(oxu::network::IpAddressToString(address))));
  return Parse(handle.Get(CURLUPART_URL));
}

std::string CurlUrl::HostHeader(std::string_view name) const {
  return names_port ? Bracketed(name) + ":" + std::to_string(port) : Bracketed(name);
}

std::string Bracketed(std::string_view host) {
  const bool ipv6 = std::ranges::count(host, ':') > 1 && host.find_first_of("[/") == host.npos;
  return ipv6 ? "[" + std::string(host) + "]" : std::string(host);
}

std::string EscapeNonAscii(std::string_view url) {
  std::string escaped;
  for (const char ch : url) {
    const auto byte = static_cast<unsigned char>(ch);
    if (byte < 0x80) {
      escaped += ch;
    } else {
      escaped.append("%").append(oxu::text::BytesToHex(&byte, 1));
    }
  }
  return escaped;
}

std::string WithoutUserInfo(std::string url) {
  const std::size_t scheme_end = url.find("://");
  if (scheme_end == url.npos) return url;
  const std::size_t authority = scheme_end + 3;
  const std::size_t at = url.rfind('@', url.find_first_of("/?#", authority));
  if (at != url.npos && at >= authority) url.erase(authority, at + 1 - authority);
  return url;
}

std::string TakeUnixSocketPath(std::string& url) {
  const std::size_t scheme_end = url.find("://");
  if (scheme_end == url.npos) return {};
  const std::size_t authority = scheme_end + 3;
  const std::size_t begin = url.find(":[", authority);
  if (begin >= url.find_first_of("/?#", authority)) return {};
  const std::size_t end = url.find(']', begin);
  if (end == url.npos) return {};
  std::string path = url.substr(begin + 2, end - begin - 2);
  url.erase(begin, end + 1 - begin);
  return path;
}

}  // namespace network_services::http_client
