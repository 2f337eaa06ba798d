// Which answers send a request on to another place, on either client.
#pragma once

#include <oxu/network_services/http/http_client.h>

#include "network_services/http/headers.h"

namespace network_services::http_client {

// Empty unless the answer names a place and has one of the statuses that are followed.
inline std::string_view GetFollowedLocation(long status, const HttpHeaders& headers) {
  if (status != 301 && status != 302 && status != 307) return {};
  return FindHeader(headers, "Location");
}

// `protocols` are RedirectProtocols.
constexpr bool IsRedirectAllowed(bool to_https, std::uint32_t protocols) {
  return (protocols & (to_https ? kRedirectToHttps : kRedirectToHttp)) != 0;
}

}  // namespace network_services::http_client
