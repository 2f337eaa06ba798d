// The descriptors of the components' records.
#pragma once

#include "oxu/services/metainfo/static_metainfo_provider.h"

namespace oxu::remoting {

class ModuleMetaInfoProvider : public StaticMetaInfoProvider {
 public:
  explicit ModuleMetaInfoProvider(IServiceLocator*);
};

}  // namespace oxu::remoting
