// What machine and operating system this is. Nothing is kept between calls, and any thread may
// call.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/variant.h>

namespace oxu {

// Uses IMachineIdProvider where there is one.
inline constexpr FactoryClass CLSID_SystemInformation{0x87FB2816};

// The operating system is the one that os-release and uname name.
//
// A host that works on behalf of a Windows installation has that one described instead, by putting
// its version record into the registry, as numbers of the key
// "HKLM\SOFTWARE\Microsoft\Windows NT\CurrentVersion": "PlatformId" (2), "MajorVersion",
// "MinorVersion", "BuildNumber", "ServicePackMajor", "ServicePackMinor", "SuiteMask",
// "ProductType", "ProductInfo" and "SystemMetric86" to "SystemMetric89", beside the texts
// "EditionID" and "ProductName".
enum SystemValueKind : std::uint32_t {
  kSystemMachineSid = 1,      // string_t
  kSystemDiskId = 2,          // string_t; of "/", or of what the variable SystemDrive names
  kSystemMainboardId = 3,     // string_t
  kSystemAdapterAddress = 6,  // string_t, "02:42:AC:11:00:02"
  kSystemConstantOne = 8,     // std::uint32_t
  kSystemComputerName = 9,    // wstring_t, like all down to the architecture; with its DNS domain
  kSystemOsVendor = 10,       // "Debian GNU/Linux"
  kSystemOsProduct = 11,      // "Linux"
  kSystemOsVersionName = 12,  // "12"
  kSystemOsEdition = 13,
  kSystemOsServicePack = 14,
  kSystemOsArchitecture = 15,  // "x86", "x64", "ia64", "arm", "arm64" or empty
  kSystemMachineUuid = 16,     // string_t
};

// eNotFound for what the machine doesn't have. Mainboard serial and UUID are for root only.
struct IHardwareIdentity : Interface<0x7F157C47> {
  virtual result_t GetMachineSid(string_t* sid) = 0;
  // The serial number of the disk that holds a mount point, or any other path. eInvalidArgument
  // when that is no fixed disk.
  virtual result_t GetDriveDiskId(const char16_t* drive, string_t* id) = 0;
  virtual result_t GetMainboardId(string_t* id) = 0;
  virtual result_t Reserved1() = 0;
  virtual result_t Reserved2() = 0;
};

struct ISystemInformation : Interface<0xF2127F42> {
  // eNotSupported for the kinds 4 and 5, eNotImplemented for others that have no name.
  virtual result_t GetValue(std::uint32_t kind, types::variant_t* value) = 0;
};

// Of the host: asked when the firmware tells no UUID.
struct IMachineIdProvider : Interface<0x851CCF83> {
  virtual result_t GetMachineId(string_t* id) = 0;
};

}  // namespace oxu
