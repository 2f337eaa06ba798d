// The factory of resolvers that are behind the locator's cache from the start.
#pragma once

#include <oxu/runtime/services.h>

namespace network_services::dns_resolver {

oxu::result_t GetCachingResolverFactory(oxu::IServiceLocator* locator, oxu::clsid_t id,
                                        oxu::IObjectFactory** out);

}  // namespace network_services::dns_resolver
