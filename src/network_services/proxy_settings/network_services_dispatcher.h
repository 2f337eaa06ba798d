// The classes of the proxy settings.
#pragma once

#include <oxu/runtime/services.h>

namespace network_services {

// eNotImplemented, with a null `*out`, for any other id.
oxu::result_t GetObjectFactory(oxu::IServiceLocator* locator, oxu::clsid_t id,
                               oxu::IObjectFactory** out);

}  // namespace network_services
