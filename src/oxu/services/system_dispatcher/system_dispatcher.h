// The factories of the framework's system services.
#pragma once

#include "oxu/runtime/object/factory.h"

namespace oxu {

// A Dispatcher.
result_t SystemDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out);

}  // namespace oxu
