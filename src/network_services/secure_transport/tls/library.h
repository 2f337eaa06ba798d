// The bound OpenSSL, for this component's namespace.
#pragma once

#include "openssl/handles.h"

namespace oxu::secure_transport {
#include "openssl/use_functions.inc"
}  // namespace oxu::secure_transport
