// A URL as libcurl reads it. The host that is resolved, checked against the certificate and trusted
// with credentials comes from here, so that it is the very one that libcurl connects to.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include <oxu/runtime/value/ip_address.h>

namespace network_services::http_client {

struct CurlUrl {
  // Raises eInvalidUrl, or eUnsupportedProtocol for a scheme other than http and https.
  static CurlUrl Parse(std::string text);
  // The same for what a server points to, which may have blanks in it.
  static CurlUrl ParseLocation(const std::string& text);

  // The same URL with an address in place of its host.
  CurlUrl WithAddress(const oxu::ip_t& address) const;

  // What a Host header says for `name` at this URL's port.
  std::string HostHeader(std::string_view name) const;

  std::string text;
  bool https = false;
  std::string host;  // in ASCII and lower case; an IPv6 address without its brackets
  std::uint16_t port = 0;
  bool names_port = false;
};

// An IPv6 address gets the brackets that it needs before a port.
std::string Bracketed(std::string_view host);

// As a request line may have it. By itself libcurl escapes other characters than ASCII in the path
// alone.
std::string EscapeNonAscii(std::string_view url);

// Without the name and password before its host.
std::string WithoutUserInfo(std::string url);

// Cuts the ":[path]" that names a UNIX socket out of the URL's authority, and answers the path.
std::string TakeUnixSocketPath(std::string& url);

}  // namespace network_services::http_client
