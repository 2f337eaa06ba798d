// Interfaces that callers ask for and that have no operations.
#pragma once

#include <oxu/runtime/object.h>

namespace network_services {

template <oxu::iid_t kId>
struct BareInterface : oxu::Interface<kId> {};

}  // namespace network_services
