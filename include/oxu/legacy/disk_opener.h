// The disks of the older framework.
#pragma once

#include <cstdint>

#include <oxu/legacy/object_proxy.h>
#include <oxu/system_services/disks.h>

namespace oxu {

// Needs IVarnelProxyService.
inline constexpr FactoryClass CLSID_VarnelDiskOpener{0x119EE611};
// CLSID_VarnelIoProxy with IDiskIO and IVolumeIO. To find a physical disk, it makes the opener
// through the IFactoryRegistry of the root's pgSERVICE_LOCATOR.
inline constexpr FactoryClass CLSID_VarnelDiskIoProxy{0x20318C3D};

// CLSID_VarnelDiskOpener. `access` is of FileAccess.
struct IDiskOpener : Interface<0x60C2A293> {
  virtual result_t OpenDiskByName(const char16_t* name, std::uint32_t access, IIO** out) = 0;
  virtual result_t OpenPhysicalDiskByName(const char16_t* name, std::uint32_t access,
                                          IIO** out) = 0;
};

}  // namespace oxu
