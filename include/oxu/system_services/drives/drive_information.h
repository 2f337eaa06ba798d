// Which drives the machine has, what they are and how well they are; and its volumes.
//
// A drive is named by its descriptor: its model and serial number, or else the system's id for it,
// by which a second drive with the same ones goes too. Descriptors are known from GetAllDrives on.
// Any thread may call.
//
// Asynchronous operations call back once, on one of the service's three threads, unless they are
// cancelled or the service is released before they have begun. `handle` may be null; its Cancel
// also stops a request that has begun, whose callback then gets eCancelled. A null callback is
// eInvalidArgument. The record of a callback lasts for the call, and is filled as far as the work
// came. The service may be released anywhere, also in a callback.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/optional.h>
#include <oxu/system_services/drives/system_drive_information.h>
#include <oxu/threading/thread_pool.h>

namespace oxu {

// Needs IThreadPoolFactory, ITimer and IEnvironment. Uses, where there are such:
// ISystemDriveInformation, in place of the module's own; IDeviceChangeEventsSubscription; the
// services of drive_statistics.h; and the database of drive_database.h, whose IUpdateHandler it is.
inline constexpr FactoryClass CLSID_DriveInformation{0x4371CD4B};

enum DriveType : std::uint32_t {
  kDriveTypeUnknown = 0,
  kDriveTypeHardDisk = 1,
  kDriveTypeSolidState = 2,
};

struct DriveInformation {
  string_t model;
  string_t serial;
  string_t firmware;
  std::uint32_t driveType = kDriveTypeUnknown;
  std::uint64_t size = 0;            // in bytes
  vector_t<string_t> partitions;     // the names of its volumes
  std::uint32_t driveInterface = 0;  // DriveInterfaceType: the one by which it was identified
};

// What an attribute means, whatever number the drive has for it.
enum SmartAttributeType : std::uint32_t {
  kSmartUnknown = 0,
  kSmartReadErrorRate = 1,
  kSmartSpinUpTime = 2,
  kSmartReallocatedSectorsCount = 3,
  kSmartSeekErrorRate = 4,
  kSmartPowerOnHours = 5,
  kSmartSpinUpRetryCount = 6,
  kSmartPowerCycleCount = 7,
  kSmartEndToEndError = 8,
  kSmartReportedUncErrors = 9,
  kSmartCommandTimeout = 10,
  kSmartTemperature = 11,
  kSmartHardwareEccRecovered = 12,
  kSmartReallocationEventCount = 13,
  kSmartCurrentPendingSectorCount = 14,
  kSmartUncorrectableSectorCount = 15,
  kSmartSoftReadErrorRate = 16,
  kSmartDiskShift = 17,
  kSmartTotalWritten = 18,
  kSmartTotalRead = 19,
  kSmartPercentageLifetimeRemaining = 20,
  kSmartMaxEraseCycle = 21,
  kSmartTotalEraseCycle = 22,
  kSmartAverageEraseCycle = 23,
  kSmartAvailableSpare = 24,
  kSmartMediaWearoutIndicator = 25,
  kSmartUsedReservedBlockCount = 26,
  kSmartUnusedReservedBlockCount = 27,
};

// Empty for a number that is no SmartAttributeType.
constexpr const char* AttributeMeaningName(std::uint32_t type) {
  constexpr std::array kNames = {"Unknown",
                                 "ReadErrorRate",
                                 "SpinUpTime",
                                 "ReallocatedSectorsCount",
                                 "SeekErrorRate",
                                 "PowerOnHours",
                                 "SpinUpRetryCount",
                                 "PowerCycleCount",
                                 "EndToEndError",
                                 "ReportedUncErrors",
                                 "CommandTimeout",
                                 "Temperature",
                                 "HardwareEccRecovered",
                                 "ReallocationEventCount",
                                 "CurrentPendingSectorCount",
                                 "UncorrectableSectorCount",
                                 "SoftReadErrorRate",
                                 "DiskShift",
                                 "TotalWritten",
                                 "TotalRead",
                                 "PercentageLifetimeRemaining",
                                 "MaxEraseCycle",
                                 "TotalEraseCycle",
                                 "AverageEraseCycle",
                                 "AvailableSpare",
                                 "MediaWearoutIndicator",
                                 "UsedReservedBlockCount",
                                 "UnusedReservedBlockCount"};
  static_assert(kNames.size() == kSmartUnusedReservedBlockCount + 1);
  return type < kNames.size() ? kNames[type] : "";
}

enum SmartStatus : std::uint32_t {
  kSmartNotJudged = 0,
  kSmartNormal = 1,
  kSmartWarning = 2,
  kSmartFailed = 3,  // of a temperature: danger
};

inline constexpr std::uint32_t kSmartAbsent = 0xFFFFFFFF;

struct SmartAttributeValue {
  std::uint32_t type = kSmartUnknown;
  std::uint32_t status = kSmartNotJudged;
  std::uint32_t current = kSmartAbsent;  // these three on the drive's own scale; higher is better
  std::uint32_t worst = kSmartAbsent;
  std::uint32_t threshold = kSmartAbsent;
  std::uint32_t reserved = 0;
  std::uint64_t value = 0;
};

// In degrees Celsius.
struct TemperatureInformation {
  std::uint32_t value = 0;
  std::uint32_t warning = 0;
  std::uint32_t danger = 0;
  std::uint32_t status = kSmartNotJudged;
};

struct SmartInformation {
  vector_t<SmartAttributeValue> attributes;
  optional_t<std::uint32_t> health;  // in percent
  optional_t<TemperatureInformation> temperature;
  optional_t<std::uint32_t> powerOnHours;
  optional_t<std::uint32_t> powerCycleCount;
};

template <class Record>
struct IDriveCallback : Interface<IObject::Id> {
  virtual result_t OnResult(result_t result, const Record* record) = 0;
};
using IGetAllDrivesCallback = IDriveCallback<vector_t<string_t>>;
using IDriveInformationCallback = IDriveCallback<DriveInformation>;
using ISmartInformationCallback = IDriveCallback<SmartInformation>;
using IVolumesCallback = IDriveCallback<vector_t<SystemVolumeRecord>>;

struct IDriveInformation : Interface<0xE2DFEC7D> {
  // Looks at the drives afresh, and appends their descriptors. A drive that the user may not ask is
  // told as the system describes it.
  virtual result_t GetAllDrives(vector_t<string_t>* descriptors) = 0;
  // As of the last look. eNotFound for a descriptor that it has not seen.
  virtual result_t GetDriveInformation(const string_t& descriptor, DriveInformation* drive) = 0;

  // Once begun, this one can't be stopped.
  virtual result_t GetAllDrivesAsync(IGetAllDrivesCallback* callback, ITaskHandle** handle) = 0;
  virtual result_t GetDriveInformationAsync(const string_t& descriptor,
                                            IDriveInformationCallback* callback,
                                            ITaskHandle** handle) = 0;
};

struct IDriveSmartInformation : Interface<0x2EB45104> {
  // eNotFound at once for an unknown descriptor. The callback gets eNotSupported for a drive that
  // is known only by the system's description; eAccessDenied if that is because this user may not
  // ask it.
  virtual result_t GetSmartInformationAsync(const string_t& descriptor,
                                            ISmartInformationCallback* callback,
                                            ITaskHandle** handle) = 0;
};

struct IVolumeInformation : Interface<0x1928CEA0> {
  virtual result_t GetAllVolumes(vector_t<SystemVolumeRecord>* volumes) = 0;
  virtual result_t GetAllVolumesAsync(IVolumesCallback* callback, ITaskHandle** handle) = 0;
};

// Called on a thread of the timer, three seconds after the first of some device changes, with all
// that has come and gone since the last call, whoever has listed the drives meanwhile. No lock is
// held: a sink may call the service.
struct IDriveConnectEventsSink : Interface<IObject::Id> {
  virtual result_t OnDriveConnected(const string_t* descriptor) = 0;
  virtual result_t OnDriveDisconnected(const string_t* descriptor) = 0;
};

// Both answer eUnspecified when the host has no IDeviceChangeEventsSubscription.
struct IDriveConnectEventsSubscription : Interface<0xF09A4862> {
  // Looks at the drives if nobody has yet.
  virtual result_t Subscribe(IDriveConnectEventsSink* sink) = 0;
  // eNotFound for a stranger. Events that are on their way may still arrive.
  virtual result_t Unsubscribe(IDriveConnectEventsSink* sink) = 0;
};

}  // namespace oxu
