// The object that tells of real changes in the adapters' configuration.
#pragma once

#include <oxu/runtime/services.h>

namespace network_services {

oxu::IObject* CreateNetworkConfigurationChangedEvents(const oxu::ConstructionContext& context);

}  // namespace network_services
