// The registry of descriptors. It begins empty: callers register what they want to be found.
#pragma once

#include <oxu/runtime/value/metainfo.h>

#include "oxu/services/factory_registries/provider_registry.h"

namespace oxu::services {

struct MetaInfoSource {
  using Provider = IMetaInfoCatalog;
  using Value = const StructureDescriptor*;

  static constexpr char kName[] = "oxu::services::MetaInfoRegistryImpl";
  static constexpr char kEntry[] = "Meta info id";
  static constexpr bool kKeepsAnswers = true;

  static Value Ask(Provider& provider, serid_t serid);
  static result_t GetIds(Provider& provider, vector_t<serid_t>* out) {
    return provider.GetSerIds(out);
  }
};

class MetaInfoRegistryImpl
    : public ProviderRegistry<MetaInfoSource>,
      public Implements<IMetaInfoCatalog, IMetaInfoProvider, IMetaInfoRegistry> {
 public:
  explicit MetaInfoRegistryImpl(IServiceLocator* locator) : ProviderRegistry(locator) {}

  result_t GetSerIds(vector_t<serid_t>* out) override;
  result_t GetMetaInfo(serid_t serid, const StructureDescriptor** out) override;
  result_t RegisterMetaInfo(const StructureDescriptor* descriptor) override;
  result_t RegisterMetaInfo(serid_t serid, const StructureDescriptor* descriptor) override;
  result_t UnregisterMetaInfo(serid_t serid) override;

  result_t Register(IMetaInfoCatalog* provider) override;
  result_t Unregister(IMetaInfoCatalog* provider) override;
};

}  // namespace oxu::services
