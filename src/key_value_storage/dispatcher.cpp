/*
 * Turns a class id into an object factory. A static table pairs the ids with kComponentFactory
 * instances for their classes, and DispatchClass does the lookup in it, so a new class needs a row
 * here to be reachable through this dispatcher.
 */
#include "key_value_storage/dispatcher.h"

#include "key_value_storage/data_source.h"
#include "key_value_storage/storage_factories.h"
#include "oxu/runtime/object/factory.h"

namespace data_storage {

using namespace oxu;

result_t KeyValueStorageDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  static constexpr ClassEntry kClasses[] = {
      {CLSID_KeyValueStorageFactoryWithSettings,
       kComponentFactory<KeyValueStorageFactoryWithSettings>},
      {CLSID_SecuredKeyValueStorageFactoryWithSettings,
       kComponentFactory<SecuredKeyValueStorageFactoryWithSettings>},
      {CLSID_KeyValueStorageFactory, kComponentFactory<KeyValueStorageFactory>},
      {CLSID_KeyValueDataSourceFactory, kComponentFactory<KeyValueDataSourceFactory>},
  };
  return DispatchClass(kClasses, locator, id, out);
}

}  // namespace data_storage
