// The objects that stand between the sources of events and their listeners.
#pragma once

#include <oxu/runtime/services.h>

namespace network_services {

oxu::IObject* CreateNetworkCategoryEventsDispatcher(const oxu::ConstructionContext& context);
oxu::IObject* CreateWlanEventsDispatcher(const oxu::ConstructionContext& context);

}  // namespace network_services
