// Data sources: what it takes to open a storage later, through the host's own factory.
#pragma once

#include <oxu/key_value_storage/key_value_storage.h>

#include "oxu/runtime/object/object.h"

namespace data_storage {

using namespace oxu;

class KeyValueDataSourceFactory : public ObjectBase, public Implements<IKeyValueDataSourceFactory> {
 public:
  explicit KeyValueDataSourceFactory(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t CreateDataSource(const wstring_t& name, std::uint32_t flags,
                            IKeyValueDataSource** out) override;
};

}  // namespace data_storage
