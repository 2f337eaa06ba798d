// Memory for what may be a cookie or a credential.
#pragma once

#include <oxu/runtime/allocator.h>

namespace network_services::http_client {

// The process heap, whose blocks are overwritten here before they are freed. The copies of a text
// or a list, and what they are moved to, use its allocator too.
const oxu::Allocator& SecretMemory();

}  // namespace network_services::http_client
