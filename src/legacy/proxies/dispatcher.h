// The class ids of the bridges to the older framework.
#pragma once

#include <oxu/legacy/data_source.h>
#include <oxu/runtime/services.h>

namespace oxu::vl_oxu {

// Those that need the root, which it takes from the locator each time.
result_t LegacyProxiesDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out);

result_t GetLegacyMetaInfoProviderFactory(IServiceLocator* locator, clsid_t id,
                                          IObjectFactory** out);

}  // namespace oxu::vl_oxu
