// The class ids of the key-value storage.
#pragma once

#include <oxu/runtime/services.h>

namespace data_storage {

oxu::result_t KeyValueStorageDispatcher(oxu::IServiceLocator* locator, oxu::clsid_t id,
                                        oxu::IObjectFactory** out);

}  // namespace data_storage
