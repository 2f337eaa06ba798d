#include "oxu/services/metainfo/metainfo_registry.h"

namespace oxu::services {

MetaInfoSource::Value MetaInfoSource::Ask(Provider& provider, serid_t serid) {
  Value descriptor = nullptr;
  return Succeeded(provider.GetMetaInfo(serid, &descriptor)) ? descriptor : nullptr;
}

result_t MetaInfoRegistryImpl::GetSerIds(vector_t<serid_t>* out) {
  return Guarded([&] {
    if (!out) ThrowCheckFailed();
    ListIds(*out);
  });
}

result_t MetaInfoRegistryImpl::GetMetaInfo(serid_t serid, const StructureDescriptor** out) {
  return Guarded([&] {
    if (serid == 0 || !out) ThrowCheckFailed();
    const StructureDescriptor* const descriptor = FindEntry(serid);
    if (!descriptor) return eNotFound;
    *out = descriptor;
    return sOk;
  });
}

result_t MetaInfoRegistryImpl::RegisterMetaInfo(const StructureDescriptor* descriptor) {
  return Guarded([&] {
    if (!descriptor) ThrowCheckFailed();
    const serid_t serid = descriptor->serid;
    const StructureDescriptor* const existing = AddEntry(serid, descriptor, "RegisterMetaInfo");
    if (!existing) return sOk;
    Trace(tracer(), kTraceError) << "Failed to register metainfo: duplicate serialization id "
                                 << "0x" << Hex(serid) << " (" << existing->name << " and "
                                 << descriptor->name << ")";
    return eFound;
  });
}

result_t MetaInfoRegistryImpl::RegisterMetaInfo(serid_t serid,
                                                const StructureDescriptor* descriptor) {
  if (descriptor && descriptor->serid != serid) return eInvalidArgument;
  return RegisterMetaInfo(descriptor);
}

result_t MetaInfoRegistryImpl::UnregisterMetaInfo(serid_t serid) {
  return Guarded([&] { return RemoveEntry(serid); });
}

result_t MetaInfoRegistryImpl::Register(IMetaInfoCatalog* provider) {
  return Guarded([&] { return AddProvider(provider, "Register"); });
}

result_t MetaInfoRegistryImpl::Unregister(IMetaInfoCatalog* provider) {
  return Guarded([&] { return RemoveProvider(provider); });
}

}  // namespace oxu::services
