// The user's proxy settings: variables of the process, read anew each time and as curl reads them.
#pragma once

#include <oxu/network_services/proxy/proxy_settings.h>

namespace network_services {

// The proxy for the URL with its credentials in the clear, or none. Raises eInvalidArgument for a
// URL or a setting that makes no sense, and eNotSupported for a proxy that doesn't speak plain
// HTTP. The exception names the variable and never its value, which may hold a password.
ProxyList FindUserProxies(oxu::wstring_view_t url);

}  // namespace network_services
