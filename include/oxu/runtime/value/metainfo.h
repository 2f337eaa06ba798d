// Finding the descriptor of a type of record by its serid.
//
// Descriptors are not counted: whoever registers one, or registers a provider that answers with
// one, keeps it alive until it is taken out again and nobody uses it any more.
#pragma once

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/descriptor.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

// Descriptors that can be listed. Lookups answer eNotFound for a serid that is not there. Catalogs
// that are fixed answer eNotImplemented when something is to be registered or taken out.
struct IMetaInfoCatalog : Interface<0xA53230CB> {
  virtual result_t GetSerIds(vector_t<serid_t>* out) = 0;
  virtual result_t GetMetaInfo(serid_t serid, const StructureDescriptor** out) = 0;
  virtual result_t RegisterMetaInfo(const StructureDescriptor* descriptor) = 0;
  virtual result_t UnregisterMetaInfo(serid_t serid) = 0;
};

struct IMetaInfoProvider : Interface<0xFE7DA4E6> {
  virtual result_t GetMetaInfo(serid_t serid, const StructureDescriptor** out) = 0;
  virtual result_t RegisterMetaInfo(const StructureDescriptor* descriptor) = 0;
  // eInvalidArgument when `serid` is not the descriptor's own.
  virtual result_t RegisterMetaInfo(serid_t serid, const StructureDescriptor* descriptor) = 0;
};

inline constexpr FactoryClass CLSID_MetaInfoRegistry{0xD7F83506};
// The descriptors of the framework's own records.
inline constexpr FactoryClass CLSID_ScheduleMetaInfoProvider{0x525425F5};
inline constexpr FactoryClass CLSID_ThreadMetaInfoProvider{0xE8A0F48B};
inline constexpr FactoryClass CLSID_ValueMetaInfoProvider{0xCA52FE06};
inline constexpr DirectClass CLSID_ErrorReportMetaInfoProvider{0xA24DD4B6};

// Takes catalogs that are asked, in the order in which they came, for what was not registered
// itself.
struct IMetaInfoRegistry : Interface<0x9F0EFFD8> {
  virtual result_t Register(IMetaInfoCatalog* provider) = 0;    // eFound when it is there already
  virtual result_t Unregister(IMetaInfoCatalog* provider) = 0;  // eNotFound when it is not
};

}  // namespace oxu
