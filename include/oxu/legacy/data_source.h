// Containers of the older framework, such as archives, and the objects in them.
//
// Whatever is opened keeps alive what it was opened from. Access, sharing and disposition are those
// of <oxu/runtime/file_io.h>.
#pragma once

#include <cstdint>

#include <oxu/legacy/object_proxy.h>
#include <oxu/runtime/value/record.h>

namespace oxu {

inline constexpr FactoryClass CLSID_DataSourceContentFactory{0x3655F989};

// Proxies, each with IIOProperties for all properties of its object.
inline constexpr FactoryClass CLSID_DataSourceContentProxy{0xD4B48789};     // of a cOS
inline constexpr FactoryClass CLSID_DataSourceEnumeratorProxy{0x605DC840};  // of a cObjPtr
inline constexpr FactoryClass CLSID_DataSourceProxy{0x0AFAF352};            // of a cIO

// The descriptor of PropertyEntry, and the proxies and stubs of this folder's interfaces. These two
// need no root.
inline constexpr FactoryClass CLSID_LegacyMetaInfoProvider{0xB1E62722};
inline constexpr FactoryClass CLSID_LegacyProxyStubFactory{0x5999BFCD};

// Bits 20 to 26 of the id tell the type of the value.
struct PropertyEntry {
  std::uint32_t id = 0;
  variant_t value;
};
OXU_RECORD(PropertyEntry, 0xB67E5683, id, value);

// Not a property of the container: the parameter with which its source is prepared for it.
inline constexpr std::uint32_t kDataSourcePreparation = 0x21780049;

// Its IFileProperties and IDeletableIO are about the current object.
struct IDataSourceEnumerator : Interface<0xACA5A566> {
  virtual result_t Reset() = 0;
  // sFalse when there are no more objects.
  virtual result_t Next() = 0;
  virtual result_t OpenIO(std::uint32_t access, std::uint32_t share, std::uint32_t disposition,
                          IRandomAccessIO** out) = 0;
  virtual result_t Clone(IDataSourceEnumerator** out) = 0;
};

// Names may be null.
struct IDataSourceContent : Interface<0xE001284A> {
  virtual result_t OpenIO(const char16_t* name, std::uint32_t access, std::uint32_t share,
                          std::uint32_t disposition, IRandomAccessIO** out) = 0;
  virtual result_t CreateIO(std::uint32_t plugin, const vector_t<PropertyEntry>& properties,
                            IRandomAccessIO** out) = 0;
  virtual result_t CreateEnumerator(const char16_t* name, IDataSourceEnumerator** out) = 0;
};

// CLSID_DataSourceContentFactory. Whoever may call it chooses any plug-in and any of its
// properties (a peer none that is a pointer): hand it to no peer that is trusted less.
struct IDataSourceContentFactory : Interface<0xD410E281> {
  virtual result_t CreateForObject(IRandomAccessIO* source, std::uint32_t plugin,
                                   const vector_t<PropertyEntry>& properties,
                                   IDataSourceContent** out) = 0;
  virtual result_t Create(std::uint32_t plugin, const vector_t<PropertyEntry>& properties,
                          IDataSourceContent** out) = 0;
};

}  // namespace oxu
