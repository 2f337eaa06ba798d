// The classes of the DNS client. Both answer eNotImplemented, with a null `*out`, for any other id.
#pragma once

#include <oxu/runtime/services.h>

namespace dns_client {

oxu::result_t DnsClientResolverDispatcher(oxu::IServiceLocator* locator, oxu::clsid_t id,
                                          oxu::IObjectFactory** out);
oxu::result_t DnsClientFactoriesDispatcher(oxu::IServiceLocator* locator, oxu::clsid_t id,
                                           oxu::IObjectFactory** out);

}  // namespace dns_client
