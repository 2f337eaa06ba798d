// The class ids of the key-value storage.
#pragma once

#include <oxu/runtime/services.h>

namespace oxu::data_storage {

result_t KeyValueStorageDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out);

}  // namespace oxu::data_storage
