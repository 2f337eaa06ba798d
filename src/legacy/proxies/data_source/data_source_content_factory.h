// Opens object systems, over an IO or on their own.
#pragma once

#include <oxu/legacy/data_source.h>

#include "oxu/runtime/object/object.h"

namespace oxu::vl_oxu {

class DataSourceContentFactory : public ObjectBase,
                                 public ImplementsNulling<IDataSourceContentFactory> {
 public:
  using ObjectBase::ObjectBase;

  result_t CreateForObject(IRandomAccessIO* source, std::uint32_t plugin,
                           const vector_t<PropertyEntry>& properties,
                           IDataSourceContent** out) override;
  result_t Create(std::uint32_t plugin, const vector_t<PropertyEntry>& properties,
                  IDataSourceContent** out) override;

 private:
  struct Foundation;

  static Foundation FindIoBehind(IRandomAccessIO& source);
  Foundation MakeIoOver(IRandomAccessIO& source);
  void OpenObjectSystem(varnel::cObject* owner, Foundation foundation, std::uint32_t plugin,
                        const vector_t<PropertyEntry>& properties, IDataSourceContent** out);
};

}  // namespace oxu::vl_oxu
