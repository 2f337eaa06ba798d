// The drives and volumes as the system has them, and the raw pages that drives answer. Most callers
// want drive_information.h, which stands on this.
//
// Nothing is kept between calls, and any thread may call. Drives are opened for reading and are
// sent nothing that changes them. Lists and descriptions are for every user; pages are for root,
// others get eAccessDenied. A page is all zero unless its operation has succeeded.
#pragma once

#include <array>
#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

inline constexpr FactoryClass CLSID_SystemDriveInformation{0xF374F01C};

// What is known of the way to a drive.
enum DriveHints : std::uint32_t {
  kDriveHintSmart = 0x01,
  kDriveHintIde = 0x02,
  kDriveHintIdentify = 0x04,
  kDriveHintScsi = 0x10,
  kDriveHintUsb = 0x20,

  kDriveHintNvmeAccess = 0x00FF0000,  // one of the following, or 0 for the system's own driver
  kDriveHintSamsung = 0x00010000,
  kDriveHintIntel = 0x00020000,
  kDriveHintIntelRst = 0x00030000,
  kDriveHintJMicron = 0x00100000,
  kDriveHintASMedia = 0x00110000,
  kDriveHintRealtek = 0x00120000,

  kDriveHintIntelRstVmd = 0x01000000,
};

enum DriveInterfaceType : std::uint32_t {
  kDriveInterfaceUnknown = 0,
  kDriveInterfaceCommon = 1,  // known only by the system's description
  kDriveInterfaceAta = 2,
  kDriveInterfaceScsi = 3,
  kDriveInterfaceSat = 4,  // ATA behind SCSI translation, as all SATA drives are here
  kDriveInterfaceUsb = 5,
  kDriveInterfaceNvme = 6,
};

struct SystemDriveRecord {
  std::uint32_t number = 0;  // the major device number times 2^20, plus the minor one
  string_t path = {};        // "/dev/sda"
  bool fixed = false;
  // The devices from the disk up to the root, as JSON: {"id":"...","parent":[{"id":"..."}]}.
  string_t interfaceChain = {};
  string_t interfaceChainObfuscated = {};  // with checksums for all but the names of the buses
  std::uint32_t hints = 0;                 // DriveHints
  std::uint64_t size = 0;                  // in bytes
};

inline constexpr std::uint32_t kVolumeReadOnly = 2;

struct SystemVolumeRecord {
  wstring_t label;
  vector_t<wstring_t> mountPoints;
  vector_t<string_t> volumeNames;  // "/dev/disk/by-uuid/...", else the device's own path
  std::uint32_t flags = 0;
};

using DrivePage = std::array<std::uint8_t, 512>;
using NvmeIdentifyPage = std::array<std::uint8_t, 4096>;

// Operations that were given it answer eCancelled from their next step on; a command that a drive
// is working on is awaited, for 20 seconds or the driver's own limit. For good, from any thread.
struct ISystemDriveCancellation : Interface<0xBB80B917> {
  virtual result_t Cancel() = 0;
};

// `drive` is one that DriveEnumerate has told of. `cancellation` is null or from
// CreateCancellation.
struct ISystemDriveInformation : Interface<0xFB765BCB> {
  // Appends the disks: no loop, RAM, optical or mapped devices.
  virtual result_t DriveEnumerate(vector_t<SystemDriveRecord>* drives,
                                  ISystemDriveCancellation* cancellation) = 0;
  virtual result_t GetVolumes(vector_t<SystemVolumeRecord>* volumes,
                              ISystemDriveCancellation* cancellation) = 0;
  // Appends the names of the volumes that lie on the drive, wholly or in part.
  virtual result_t GetDrivePartitions(const SystemDriveRecord& drive, vector_t<string_t>* names,
                                      ISystemDriveCancellation* cancellation) = 0;

  // A DriveInterfaceType, never the common one.
  virtual result_t GetDriveInterface(const SystemDriveRecord& drive, std::uint32_t* type,
                                     ISystemDriveCancellation* cancellation) = 0;
  // eNotFound when the system knows no model. `drive_type` is always 0. `device_id` tells the drive
  // from the machine's others.
  virtual result_t GetDriveCommonInformation(const SystemDriveRecord& drive, string_t* model,
                                             string_t* serial, string_t* firmware,
                                             std::uint32_t* drive_type, std::uint64_t* size,
                                             string_t* device_id,
                                             ISystemDriveCancellation* cancellation) = 0;
  // eNotFound for a drive that is not behind USB.
  virtual result_t GetUsbVidPid(const SystemDriveRecord& drive, std::uint32_t* vendor,
                                std::uint32_t* product, ISystemDriveCancellation* cancellation) = 0;

  // eUnspecified when the drive has answered in none of the ways that there are.
  virtual result_t IdentifyAtaDevice(const SystemDriveRecord& drive, DrivePage* page,
                                     ISystemDriveCancellation* cancellation) = 0;
  virtual result_t GetAttributesAtaDevice(const SystemDriveRecord& drive, DrivePage* page,
                                          ISystemDriveCancellation* cancellation) = 0;
  virtual result_t GetThresholdsAtaDevice(const SystemDriveRecord& drive, DrivePage* page,
                                          ISystemDriveCancellation* cancellation) = 0;

  // eInvalidArgument for a block that is empty or longer than 16 bytes; eAccessDenied for one that
  // is not known to do nothing but read; eUnspecified for an answer of zeros.
  virtual result_t GetScsiDeviceData(const SystemDriveRecord& drive,
                                     const vector_t<std::uint8_t>& command, void* buffer,
                                     std::uint32_t length,
                                     ISystemDriveCancellation* cancellation) = 0;

  // Leaves in `hints` what GetSmartNvmeDevice wants to find among the drive's hints. eNotSupported
  // when the drive has answered in none of the ways that there are.
  virtual result_t GetIdentifyControllerNvmeDevice(const SystemDriveRecord& drive,
                                                   NvmeIdentifyPage* page, std::uint32_t* hints,
                                                   ISystemDriveCancellation* cancellation) = 0;
  // eNotSupported behind USB.
  virtual result_t GetIdentifyNamespaceNvmeDevice(const SystemDriveRecord& drive,
                                                  std::uint32_t namespace_id,
                                                  NvmeIdentifyPage* page,
                                                  ISystemDriveCancellation* cancellation) = 0;
  virtual result_t GetSmartNvmeDevice(const SystemDriveRecord& drive, DrivePage* page,
                                      ISystemDriveCancellation* cancellation) = 0;

  virtual result_t CreateCancellation(ISystemDriveCancellation** cancellation) = 0;
};

}  // namespace oxu
