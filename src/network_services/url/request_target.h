// The URL of an HTTP request, in the forms in which it is connected to and sent.
#pragma once

#include <cstdint>
#include <optional>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/ip_address.h>

#include "network_services/url/url.h"

namespace oxu::network {

// In any letter case.
bool IsHttpsScheme(string_view_t scheme);

// Without a port 443 for https, else 80; also 80 for one that is no 16-bit number.
std::uint16_t GetPortOrDefault(const UrlParts& parts);

// "[::1]" as "::1", any other host as it is.
string_view_t WithoutBrackets(string_view_t host);

// A value. The texts that it hands out lie in it; login and password are only in url().
class RequestTarget {
 public:
  enum class Scheme : std::uint32_t { kNone = 0, kHttp = 1, kHttps = 2 };

  // From a URL, in which ":[name]" may follow the host. Raises UrlSyntaxError, and eInvalidArgument
  // for another scheme, a name that isn't closed, and a backslash before the path.
  explicit RequestTarget(string_view_t text);

  // Puts the address in place of the URL's host, and its port too unless that is 0.
  void RewriteToEndpoint(const ip_endpoint_t& endpoint);

  // Goes where the Location header of a redirect points, by the rules of RFC 3986, 5.2. Raises what
  // the constructor raises, and is then as it was.
  void ApplyLocation(string_view_t location);

  const string_t& url() const { return url_; }
  Scheme scheme() const { return scheme_; }
  bool is_https() const { return scheme_ == Scheme::kHttps; }
  std::uint16_t port() const { return port_; }
  const std::optional<string_t>& bracketed_name() const { return bracketed_name_; }

  // What is connected to: the host of url().
  const string_t& host() const { return host_; }
  // Who is meant: the host before RewriteToEndpoint.
  const string_t& host_name() const { return requested_host_.empty() ? host_ : requested_host_; }

  // Host and port as url() writes them. Raises CheckFailedException for a URL without "//".
  const string_t& GetAuthority() const;
  // The target of a request to the server; it begins with "/".
  const string_t& GetPathAndQuery() const { return path_and_query_; }
  // The target of a request to a proxy. Raises what GetAuthority raises.
  string_t GetUrlWithoutFragment() const;

  // Whether scheme, host name and port are the same.
  bool HasSameOrigin(const RequestTarget& other) const;

 private:
  void SetUrl(string_t url);

  string_t url_;
  Scheme scheme_ = Scheme::kNone;
  std::uint16_t port_ = 0;
  string_t host_;
  string_t authority_;
  string_t path_and_query_;
  string_t requested_host_;
  std::optional<string_t> bracketed_name_;
};

// "http", "https", or empty.
string_view_t SchemeName(RequestTarget::Scheme scheme);

}  // namespace oxu::network
