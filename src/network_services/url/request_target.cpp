#include "network_services/url/request_target.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/hex_text.h>
#include <oxu/runtime/text/parse_decimal.h>
#include <oxu/runtime/text/text_convert.h>

#include "network_services/idna/host_name.h"

namespace oxu::network {
namespace {

RequestTarget::Scheme ParseScheme(string_view_t name) {
  using enum RequestTarget::Scheme;
  for (const auto scheme : {kNone, kHttp, kHttps}) {
    if (text::EqualsIgnoreCaseAscii(name, SchemeName(scheme))) return scheme;
  }
  ThrowCheckResultFailed(eInvalidArgument);
}

bool IsAscii(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; });
}

// The form that DNS, certificates and servers know an international name by.
string_t ToAsciiHost(string_view_t host) {
  std::u16string ascii;
  if (Failed(network_services::HostToAscii(text::ToWideLossy(host), &ascii))) {
    ThrowCheckResultFailed(eInvalidArgument);
  }
  return text::ToUtf8(ascii);
}

// Cuts the text in front of the first of the characters, and answers the part before.
std::string_view TakeUntil(std::string_view& text, std::string_view characters) {
  const std::string_view head = text.substr(0, text.find_first_of(characters));
  text.remove_prefix(head.size());
  return head;
}

// Where the path, the query or the fragment of a URL begins.
std::size_t FindTail(string_view_t url) {
  const std::size_t slashes = url.find("//");
  return url.find_first_of("/?#", slashes == url.find_first_of("/?#") ? slashes + 2 : 0);
}

// A URI reference as RFC 3986 splits it; ParseUrl would take a relative path for a host. The parts
// keep their delimiters, so an absent one is empty.
struct Reference {
  explicit Reference(std::string_view text) {
    const std::size_t colon = text.find_first_of(":/?#");
    if (colon != text.npos && colon != 0 && text[colon] == ':') scheme = text.substr(0, colon + 1);
    text.remove_prefix(scheme.size());
    if (text.starts_with("//")) authority = text.substr(0, text.find_first_of("/?#", 2));
    text.remove_prefix(authority.size());
    path = TakeUntil(text, "?#");
    query = TakeUntil(text, "#");
    fragment = text;
  }

  std::string_view scheme, authority, path, query, fragment;
};

// REQUIRES: the path is empty or begins with a slash.
std::string RemoveDotSegments(std::string_view path) {
  std::string result;
  while (!path.empty()) {
    path.remove_prefix(1);
    const std::string_view segment = TakeUntil(path, "/");
    if (segment == "..") result.resize(result.empty() ? 0 : result.rfind('/'));
    if (segment != "." && segment != "..") {
      result.append("/").append(segment);
    } else if (path.empty()) {
      result += '/';
    }
  }
  return result;
}

// Callers put UTF-8 into addresses, and servers also blanks into locations. No request line may have
// them.
void AppendEscaped(string_t& url, std::string_view part) {
  for (const char ch : part) {
    const auto byte = static_cast<unsigned char>(ch);
    if (byte == ' ' || byte >= 0x80) {
      url.append("%").append(text::BytesToHex(&byte, 1));
    } else {
      url += ch;
    }
  }
}

}  // namespace

bool IsHttpsScheme(string_view_t scheme) { return text::EqualsIgnoreCaseAscii(scheme, "https"); }

std::uint16_t GetPortOrDefault(const UrlParts& parts) {
  if (parts.port.empty()) return IsHttpsScheme(parts.scheme) ? 443 : 80;
  const auto port = text::ParseDecimal<std::uint16_t>(parts.port);
  return port ? port.value : 80;
}

string_view_t WithoutBrackets(string_view_t host) {
  return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

string_view_t SchemeName(RequestTarget::Scheme scheme) {
  switch (scheme) {
    case RequestTarget::Scheme::kHttp:
      return "http";
    case RequestTarget::Scheme::kHttps:
      return "https";
    default:
      return "";
  }
}

RequestTarget::RequestTarget(string_view_t text) {
  // Further on, it is an ordinary part of the path or the query.
  if (const std::size_t open = text.find(":["); open != npos && open < FindTail(text)) {
    const std::size_t close = text.find(']', open);
    if (close == npos) ThrowCheckResultFailed(eInvalidArgument);
    bracketed_name_.emplace(text.substr(open + 2, close - open - 2));
    text = text.substr(0, open);
  }
  SetUrl(string_t(text));
}

void RequestTarget::SetUrl(string_t url) {
  // Browsers take it for a slash, which ends the host.
  if (url.find('\\') < FindTail(url)) ThrowCheckResultFailed(eInvalidArgument);
  UrlParts parts = ParseUrl(url);
  if (!IsAscii(parts.host)) {
    const string_t host = ToAsciiHost(parts.host);
    parts.host = host;
    url = ComposeUrl(parts);
    parts = ParseUrl(url);
  }
  scheme_ = ParseScheme(parts.scheme);
  port_ = GetPortOrDefault(parts);
  host_ = parts.host;
  authority_ = parts.host;
  if (!parts.port.empty()) authority_.append(":").append(parts.port);
  path_and_query_ = "/";
  AppendEscaped(path_and_query_, parts.path);
  if (parts.queryEmpty || !parts.query.empty()) path_and_query_ += '?';
  AppendEscaped(path_and_query_, parts.query);
  url_ = std::move(url);
}

void RequestTarget::RewriteToEndpoint(const ip_endpoint_t& endpoint) {
  if (endpoint.empty()) ThrowCheckResultFailed(eInvalidArgument);
  const string_t address = ToString(endpoint.address());
  const std::string port = std::to_string(endpoint.port());
  UrlParts parts = ParseUrl(url_);
  parts.host = address;
  if (endpoint.port() != 0) parts.port = port;
  string_t rebuilt = ComposeUrl(parts);
  requested_host_ = string_t(host_name());
  SetUrl(std::move(rebuilt));
}

void RequestTarget::ApplyLocation(string_view_t location) {
  std::string_view current = url_;
  if (text::StartsWithIgnoreCaseAscii(current, "URL:")) current.remove_prefix(4);
  const Reference base(current);
  Reference next(location);
  if (!next.scheme.empty() && next.authority.empty()) ThrowCheckResultFailed(eInvalidArgument);

  if (next.authority.find(":[") != next.authority.npos) ThrowCheckResultFailed(eInvalidArgument);
  const bool same_server = next.authority.empty();
  std::string path(next.path);
  if (same_server && path.empty()) {
    path = base.path;
    if (next.query.empty()) next.query = base.query;
  } else if (same_server && !path.starts_with('/')) {
    path.insert(0, base.path.substr(0, base.path.rfind('/') + 1));
  }
  if (!path.empty() && !path.starts_with('/')) path.insert(0, "/");

  string_t url(next.scheme.empty() ? base.scheme : next.scheme);
  url += same_server ? base.authority : next.authority;
  AppendEscaped(url, RemoveDotSegments(path));
  AppendEscaped(url, next.query);
  AppendEscaped(url, next.fragment);

  SetUrl(std::move(url));
  if (!same_server) requested_host_.clear();
}

const string_t& RequestTarget::GetAuthority() const {
  if (scheme_ == Scheme::kNone || host_.empty()) ThrowCheckFailed();
  return authority_;
}

string_t RequestTarget::GetUrlWithoutFragment() const {
  string_t url(SchemeName(scheme_));
  url.append("://").append(GetAuthority()).append(path_and_query_);
  if (url.ends_with('?')) url.pop_back();
  return url;
}

bool RequestTarget::HasSameOrigin(const RequestTarget& other) const {
  return scheme_ == other.scheme_ && port_ == other.port_ &&
         text::EqualsIgnoreCaseAscii(host_name(), other.host_name());
}

}  // namespace oxu::network
