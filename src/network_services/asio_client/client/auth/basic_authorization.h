#pragma once

#include <oxu/runtime/text/secure_string.h>

#include "network_services/auth/credentials.h"
#include "network_services/url/url.h"

namespace network_casablanca {

// The value of a header for the Basic scheme, in UTF-8. Empty when the name or the password is:
// no header is sent then. Raises eInvalidArgument for a name with a colon.
oxu::secure_string_t MakeBasicAuthorization(oxu::TracerRef tracer,
                                            const network_services::PlaintextAuth& credentials);

// The same for what an address has before its host, where each may be escaped and the password
// missing. Empty without a name.
oxu::secure_string_t MakeBasicAuthorization(const oxu::network::UrlParts& address);

}  // namespace network_casablanca
