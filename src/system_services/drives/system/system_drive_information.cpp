#include "system_services/drives/system/system_drive_information.h"

#include <algorithm>

#include <oxu/runtime/text/text_convert.h>

#include "platform/files/path.h"
#include "system_services/drives/pages/drive_trace.h"
#include "system_services/drives/system/ata_access.h"
#include "system_services/drives/system/cancellation.h"
#include "system_services/drives/system/device_chain.h"
#include "system_services/drives/system/nvme_access.h"

namespace oxu::drives {
namespace {

using platform::StorageBus;

std::uint32_t BusHints(const platform::Disk& disk) {
  const auto names = [&](const char* bus) {
    return disk.enumerator.find(bus) != std::string::npos;
  };
  const std::uint32_t ata = disk.bus == StorageBus::kAta ? kDriveHintSmart | kDriveHintIdentify : 0;
  if (names("SCSI")) return ata | kDriveHintScsi;
  if (names("USB")) return ata | kDriveHintUsb;
  return names("IDE") ? ata | kDriveHintIde : ata;
}

bool IsIntelRaid(const platform::Disk& disk) {
  return text::EqualsIgnoreCaseAscii(disk.vendor, "Intel") &&
         text::StartsWithIgnoreCaseAscii(disk.product, "Raid ");
}

}  // namespace

template <class Operation>
result_t SystemDriveInformation::Run(ISystemDriveCancellation* cancellation, Operation operation) {
  return IsCancelled(cancellation) ? eCancelled : Guarded(tracer(), kDriveTag, operation);
}

template <class Read>
result_t SystemDriveInformation::ReadPage(const SystemDriveRecord& drive,
                                          std::span<std::uint8_t> page,
                                          ISystemDriveCancellation* cancellation, Read read) {
  std::ranges::fill(page, 0);
  const result_t result = Guarded(tracer(), kDriveTag, [&] {
    DriveSession session(tracer(), drive, cancellation);
    const result_t opened = session.Open(transport_);
    return Failed(opened) ? opened : read(session);
  });
  if (Failed(result)) std::ranges::fill(page, 0);
  return result;
}

result_t SystemDriveInformation::DriveEnumerate(vector_t<SystemDriveRecord>* drives,
                                                ISystemDriveCancellation* cancellation) {
  return Run(cancellation, [&] {
    const std::vector<platform::Disk> disks = inventory_.ListDisks();
    if (disks.empty()) return EnumerateDrivesByPartitionTable(*drives);
    for (const platform::Disk& disk : disks) {
      if (IsCancelled(cancellation)) return eCancelled;
      drives->push_back(RecordOf(disk));
    }
    return sOk;
  });
}

SystemDriveRecord SystemDriveInformation::RecordOf(const platform::Disk& disk) const {
  DriveTrace(tracer(), kTraceInfo) << "Disk PDO name: " << disk.path;
  DriveTrace(tracer(), kTraceInfo) << "Disk number: " << disk.number;
  DriveTrace(tracer(), kTraceInfo)
      << "MediaType is " << (disk.fixed ? "FixedMedia" : "RemovableMedia");
  SystemDriveRecord drive{
      .number = disk.number,
      .path = string_t(disk.path),
      .fixed = disk.fixed,
      .interfaceChain = BuildDeviceChainText(disk.hardware_ids, ChainForm::kPlain),
      .interfaceChainObfuscated = BuildDeviceChainText(disk.hardware_ids, ChainForm::kObfuscated),
      .hints = BusHints(disk),
      .size = disk.size};
  if (HasIntelRstVmdController(drive.interfaceChain)) {
    DriveTrace(tracer(), kTraceInfo)
        << "Intel RST driver for that drive is used - set Intel RST VMD hint";
    drive.hints |= kDriveHintIntelRstVmd;
  }
  DriveTrace(tracer(), kTraceInfo) << "Bus: " << disk.enumerator << ", Size: " << drive.size
                                   << ", Hints: 0x" << ShortHex(drive.hints);
  DriveTrace(tracer(), kTraceInfo)
      << "drive " << drive.number << "\n\tinterface chain: " << drive.interfaceChain
      << "\n\tinterface chain obfuscated: " << drive.interfaceChainObfuscated;
  return drive;
}

result_t SystemDriveInformation::EnumerateDrivesByPartitionTable(
    vector_t<SystemDriveRecord>& drives) const {
  DriveTrace(tracer(), kTraceInfo) << "Enumerate drives via registry";
  std::vector<platform::Disk> disks;
  const platform::Error error = inventory_.ListDisksOfPartitionTable(&disks);
  for (const platform::Disk& disk : disks) {
    drives.push_back({.number = disk.number, .path = string_t(disk.path), .size = disk.size});
  }
  return Win32ErrorToResult(error);
}

std::vector<platform::Volume> SystemDriveInformation::ListVolumes() const {
  std::vector<platform::Volume> volumes;
  if (const std::uint32_t error = inventory_.ListVolumes(&volumes)) {
    DriveTrace(tracer(), kTraceError) << "Open MountPointManager failed: " << error;
    ThrowIfFailed(Win32ErrorToResult(error));
  }
  return volumes;
}

result_t SystemDriveInformation::GetVolumes(vector_t<SystemVolumeRecord>* volumes,
                                            ISystemDriveCancellation* cancellation) {
  volumes->clear();
  return Run(cancellation, [&] {
    for (const platform::Volume& volume : ListVolumes()) {
      if (IsCancelled(cancellation)) return eCancelled;
      SystemVolumeRecord record;
      record.label = text::ToWideLossy(volume.label);
      for (const std::string& point : volume.mount_points) {
        record.mountPoints.emplace_back(platform::WidePath(point));
      }
      record.volumeNames.emplace_back(volume.name);
      record.flags = volume.read_only ? kVolumeReadOnly : 0;
      volumes->push_back(std::move(record));
    }
    return sOk;
  });
}

result_t SystemDriveInformation::GetDrivePartitions(const SystemDriveRecord& drive,
                                                    vector_t<string_t>* names,
                                                    ISystemDriveCancellation* cancellation) {
  return Run(cancellation, [&] {
    for (const platform::Volume& volume : ListVolumes()) {
      if (std::ranges::count(volume.disks, drive.number) != 0) names->emplace_back(volume.name);
    }
  });
}

result_t SystemDriveInformation::GetDriveInterface(const SystemDriveRecord& drive,
                                                   std::uint32_t* type,
                                                   ISystemDriveCancellation* cancellation) {
  return Run(cancellation, [&] {
    if (const std::optional<platform::Disk> disk = inventory_.FindDisk(drive.number)) {
      *type = InterfaceOf(*disk, drive);
    } else {
      DriveTrace(tracer(), kTraceError) << "Cannot get STORAGE_DEVICE_DESCRIPTOR";
      if (!(drive.hints & (kDriveHintUsb | kDriveHintScsi))) return eFileNotFound;
      const bool ata = drive.hints & (kDriveHintSmart | kDriveHintIde | kDriveHintIdentify);
      *type = drive.hints & kDriveHintUsb ? kDriveInterfaceUsb
              : ata                       ? kDriveInterfaceAta
                                          : kDriveInterfaceNvme;
    }
    DriveTrace(tracer(), kTraceInfo)
        << "Drive interface type: " << *type << " for device: " << drive.path;
    return sOk;
  });
}

DriveInterfaceType SystemDriveInformation::InterfaceOf(const platform::Disk& disk,
                                                       const SystemDriveRecord& drive) {
  if (disk.bus == StorageBus::kUsb) return kDriveInterfaceUsb;
  if (disk.bus == StorageBus::kNvme) return kDriveInterfaceNvme;
  if (disk.bus == StorageBus::kOther) return kDriveInterfaceUnknown;
  if (disk.vendor == "ATA") return kDriveInterfaceSat;
  if (disk.bus == StorageBus::kAta) return kDriveInterfaceAta;
  if (disk.bus == StorageBus::kSerialScsi || IsIntelRaid(disk)) return kDriveInterfaceScsi;

  // Controllers of all kinds pass their drives off as SCSI.
  if (drive.hints & (kDriveHintIde | kDriveHintIdentify)) return kDriveInterfaceAta;
  NvmeIdentifyPage page;
  std::uint32_t hints = 0;
  if (Succeeded(GetIdentifyControllerNvmeDevice(drive, &page, &hints, nullptr))) {
    DriveTrace(tracer(), kTraceInfo) << "SCSI device has been identified as NVMe";
    return kDriveInterfaceNvme;
  }
  return drive.hints & kDriveHintSmart ? kDriveInterfaceAta : kDriveInterfaceScsi;
}

result_t SystemDriveInformation::GetDriveCommonInformation(const SystemDriveRecord& drive,
                                                           string_t* model, string_t* serial,
                                                           string_t* firmware,
                                                           std::uint32_t* drive_type,
                                                           std::uint64_t* size, string_t* device_id,
                                                           ISystemDriveCancellation* cancellation) {
  return Run(cancellation, [&] {
    const std::optional<platform::Disk> disk = inventory_.FindDisk(drive.number);
    if (!disk || disk->model.empty()) return eNotFound;
    *model = disk->model;
    *serial = disk->serial;
    *firmware = disk->firmware;
    *drive_type = 0;
    *size = disk->size;
    *device_id = inventory_.UniqueId(*disk);
    return sOk;
  });
}

result_t SystemDriveInformation::GetUsbVidPid(const SystemDriveRecord& drive, std::uint32_t* vendor,
                                              std::uint32_t* product,
                                              ISystemDriveCancellation* cancellation) {
  *vendor = *product = 0;
  return Run(cancellation, [&] {
    const std::optional<platform::Disk> disk = inventory_.FindDisk(drive.number);
    if (!disk || !disk->usb) return eNotFound;
    *vendor = disk->usb->vendor;
    *product = disk->usb->product;
    return sOk;
  });
}

result_t SystemDriveInformation::ReadAtaPage(const char* name, AtaOperation operation,
                                             const SystemDriveRecord& drive, DrivePage& page,
                                             ISystemDriveCancellation* cancellation) {
  DriveTrace(tracer(), kTraceInfo) << name << ": " << drive.path;
  return ReadPage(drive, page, cancellation, [&](DriveSession& session) {
    return RunAtaMethodSequence(session, operation, page);
  });
}

result_t SystemDriveInformation::IdentifyAtaDevice(const SystemDriveRecord& drive, DrivePage* page,
                                                   ISystemDriveCancellation* cancellation) {
  return ReadAtaPage("IdentifyAtaDevice", AtaOperation::kIdentify, drive, *page, cancellation);
}

result_t SystemDriveInformation::GetAttributesAtaDevice(const SystemDriveRecord& drive,
                                                        DrivePage* page,
                                                        ISystemDriveCancellation* cancellation) {
  return ReadAtaPage("GetAttributesAtaDevice", AtaOperation::kReadAttributes, drive, *page,
                     cancellation);
}

result_t SystemDriveInformation::GetThresholdsAtaDevice(const SystemDriveRecord& drive,
                                                        DrivePage* page,
                                                        ISystemDriveCancellation* cancellation) {
  return ReadAtaPage("GetThresholdsAtaDevice", AtaOperation::kReadThresholds, drive, *page,
                     cancellation);
}

result_t SystemDriveInformation::GetScsiDeviceData(const SystemDriveRecord& drive,
                                                   const vector_t<std::uint8_t>& command,
                                                   void* buffer, std::uint32_t length,
                                                   ISystemDriveCancellation* cancellation) {
  if (!buffer) return eInvalidArgument;
  const std::span data(static_cast<std::uint8_t*>(buffer), length);
  return ReadPage(drive, data, cancellation, [&](DriveSession& session) {
    const std::span block(command.data(), command.size());
    if (block.empty() || block.size() > 16) return eInvalidArgument;
    return OnlyReads(block) ? ReadScsiData(session, block, data) : eAccessDenied;
  });
}

result_t SystemDriveInformation::GetIdentifyControllerNvmeDevice(
    const SystemDriveRecord& drive, NvmeIdentifyPage* page, std::uint32_t* hints,
    ISystemDriveCancellation* cancellation) {
  return ReadPage(drive, *page, cancellation, [&](DriveSession& session) {
    return IdentifyNvmeController(session, *page, *hints);
  });
}

result_t SystemDriveInformation::GetIdentifyNamespaceNvmeDevice(
    const SystemDriveRecord& drive, std::uint32_t namespace_id, NvmeIdentifyPage* page,
    ISystemDriveCancellation* cancellation) {
  return ReadPage(drive, *page, cancellation, [&](DriveSession& session) {
    return IdentifyNvmeNamespace(session, namespace_id, *page);
  });
}

result_t SystemDriveInformation::GetSmartNvmeDevice(const SystemDriveRecord& drive, DrivePage* page,
                                                    ISystemDriveCancellation* cancellation) {
  return ReadPage(drive, *page, cancellation,
                  [&](DriveSession& session) { return ReadNvmeLog(session, *page); });
}

result_t SystemDriveInformation::CreateCancellation(ISystemDriveCancellation** cancellation) {
  ObjectPtr<SystemDriveCancellation> made;
  const result_t result =
      Object<SystemDriveCancellation>::CreateInstance(GetServiceLocator(), made);
  *cancellation = made.relinquish();
  return result;
}

}  // namespace oxu::drives
