#pragma once

#include <oxu/runtime/text/secure_string.h>

#include "network_services/auth/credentials.h"

namespace network_casablanca {

// The value of a header for the Basic scheme, in UTF-8. Empty when the name or the password is:
// no header is sent then. Raises eInvalidArgument for a name with a colon.
oxu::secure_string_t MakeBasicAuthorization(oxu::TracerRef tracer,
                                            const network_services::PlaintextAuth& credentials);

}  // namespace network_casablanca
