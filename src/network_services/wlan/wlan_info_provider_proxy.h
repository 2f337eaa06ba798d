// The WLAN provider's interfaces, wherever that lives.
#pragma once

#include <oxu/runtime/services.h>

namespace network_services {

oxu::IObject* CreateWlanInfoProviderProxy(const oxu::ConstructionContext& context);

}  // namespace network_services
