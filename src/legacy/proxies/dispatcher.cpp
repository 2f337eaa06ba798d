#include "legacy/proxies/dispatcher.h"

#include <algorithm>

#include "legacy/proxies/core/root.h"
#include "legacy/proxies/data_source/data_source_content_factory.h"
#include "legacy/proxies/data_source/data_source_proxies.h"
#include "legacy/proxies/io/disks.h"
#include "legacy/proxies/io/io_factories.h"
#include "oxu/runtime/object/factory.h"
#include "oxu/services/metainfo/static_metainfo_provider.h"

namespace oxu::vl_oxu {
namespace {

constexpr ClassEntry kLegacyClasses[] = {
    {CLSID_VarnelIoProxy, kComponentFactory<VarnelIoProxy>},
    {CLSID_VarnelLayeredIoProxy, kComponentFactory<VarnelLayeredIoProxy>},
    {CLSID_VarnelFileIoProxy, kComponentFactory<VarnelFileIoProxy>},
    {CLSID_VarnelObjectProxy, kComponentFactory<VarnelObjectProxy>},
    {CLSID_VarnelDiskIoProxy, kComponentFactory<VarnelDiskIoProxy>},
    {CLSID_VarnelDiskOpener, kComponentFactory<VarnelDiskOpener>},
    {CLSID_NfioFileFactory, kComponentFactory<oxu_proxy::NfioFileFactory>},
    {CLSID_VarnelTemporaryIoFactory, kComponentFactory<oxu_proxy::VarnelTemporaryIoFactory>},
    {CLSID_DataSourceProxy, kComponentFactory<cDataSourceProxy>},
    {CLSID_DataSourceEnumeratorProxy, kComponentFactory<cDataSourceEnumeratorProxy>},
    {CLSID_DataSourceContentProxy, kComponentFactory<cDataSourceContentProxy>},
    {CLSID_DataSourceContentFactory, kComponentFactory<DataSourceContentFactory>},
};

constexpr DescriptorCell kLegacyRecords[] = {DescriptorOf<PropertyEntry>};

class LegacyMetaInfoProvider : public StaticMetaInfoProvider {
 public:
  explicit LegacyMetaInfoProvider(IServiceLocator*) : StaticMetaInfoProvider(kLegacyRecords) {}
};

}  // namespace

result_t LegacyProxiesDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  *out = nullptr;
  const ClassEntry* const entry = std::ranges::find(kLegacyClasses, id, &ClassEntry::id);
  if (entry == std::end(kLegacyClasses)) return eNotImplemented;
  const result_t result = RefreshRoot(locator);
  return Failed(result) ? result : entry->factory(locator, id, out);
}

result_t GetLegacyMetaInfoProviderFactory(IServiceLocator* locator, clsid_t id,
                                          IObjectFactory** out) {
  return kComponentFactory<LegacyMetaInfoProvider>(locator, id, out);
}

}  // namespace oxu::vl_oxu
