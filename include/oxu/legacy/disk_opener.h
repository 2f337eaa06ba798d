// The disks of the older framework.
#pragma once

#include <cstdint>

#include <oxu/legacy/object_proxy.h>
#include <oxu/system_services/disks.h>

namespace oxu {
namespace varnel {

inline constexpr tPROPID pgOBJECT_KIND = 0x21600048;
// Its values for disks.
inline constexpr std::uint32_t kAnyDisk = 0x2001;
inline constexpr std::uint32_t kPhysicalDisk = 0x2002;

}  // namespace varnel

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
