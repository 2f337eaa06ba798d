// The classes of the HTTP client service.
#pragma once

#include <oxu/runtime/services.h>

namespace network_services::http_client {

// eNotImplemented, with a null `*factory`, for the id of another component.
oxu::result_t GetObjectFactory(oxu::IServiceLocator* locator, oxu::clsid_t id,
                               oxu::IObjectFactory** factory);

}  // namespace network_services::http_client
