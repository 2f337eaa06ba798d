// The factories of serializers and storages.
#pragma once

#include "oxu/runtime/object/factory.h"

namespace oxu {

// A Dispatcher.
result_t SerializationDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out);

}  // namespace oxu
