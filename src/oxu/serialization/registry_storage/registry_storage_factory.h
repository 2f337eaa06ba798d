// Makes storages of the registry; see <oxu/serialization/registry_storage.h>.
#pragma once

#include <oxu/serialization/registry_storage.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

class RegistryStorageFactory : public ObjectBase,
                               public Implements<IRegistryStorageFactory, IRegistryFile> {
 public:
  explicit RegistryStorageFactory(IServiceLocator* locator);

  result_t OpenRegistryStorage(const char* path, IStorage** out, bool create) override;
  result_t OpenRegistryStorageView(const char* path, const std::uint8_t* view, bool create,
                                   IStorage** out) override;
  result_t OpenRegistryStorageWithAccess(const char* path, const std::uint32_t* access, bool create,
                                         IStorage** out) override;

  result_t Load(const char16_t* path) override;
  result_t Save(const char16_t* path) override;

 private:
  const ObjectPtr<ITracer> trace_;
};

}  // namespace oxu
