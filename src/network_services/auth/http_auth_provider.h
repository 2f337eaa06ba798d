#pragma once

#include <oxu/runtime/services.h>

namespace network_services {

// CLSID_HttpAuthProvider.
oxu::IObject* CreateHttpAuthProvider(const oxu::ConstructionContext& context);

}  // namespace network_services
