#include "system_services/drives/service/drive_collector.h"

#include <algorithm>
#include <string>

#include <oxu/runtime/text/string_view.h>

#include "system_services/drives/pages/command_blocks.h"
#include "system_services/drives/pages/drive_trace.h"
#include "system_services/drives/pages/identify_data.h"

namespace oxu::drives {
namespace {

// By their controller types, from kFirstNvmeController on.
constexpr std::uint32_t kNvmeBridgeHints[] = {kDriveHintJMicron, kDriveHintASMedia,
                                              kDriveHintRealtek};

// Only the disk itself counts, not the devices above it.
bool IsVirtualInterfaceChain(std::string_view chain) {
  std::string lower(chain);
  for (char& ch : lower) ch = text::ToLowerAscii(ch);
  return lower.find("virtual") < lower.find("\"parent\":");
}

bool IsVirtualDriveModel(std::string_view model) {
  constexpr std::string_view kModels[] = {"Virtual HD", "VBOX HARDDISK", "VMware, VMware Virtual S",
                                          "VMware Virtual disk"};
  // As some systems name them; this one tells a disk's own words alone.
  constexpr std::string_view kWithKind[] = {"Virtual HD ATA Device",
                                            "VMware, VMware Virtual S SCSI Disk Device",
                                            "VMware Virtual disk SCSI Disk Device"};
  return std::ranges::count(kModels, model) != 0 || std::ranges::count(kWithKind, model) != 0;
}

void SetController(DriveRecord& record, std::uint32_t controller) {
  record.usbControllerType = record.data.usbControllerType = controller;
}

}  // namespace

result_t DriveCollector::CollectDrives(std::vector<DriveRecord>& drives) const {
  vector_t<SystemDriveRecord> listed;
  if (const result_t result = system_.DriveEnumerate(&listed, nullptr); Failed(result)) {
    DriveTrace(tracer_, kTraceError) << "DriveEnumerate failed: " << ResultCodeWithText{result};
    return result;
  }
  for (const SystemDriveRecord& drive : listed) {
    if (std::optional<DriveRecord> record = Identify(drive)) drives.push_back(std::move(*record));
  }
  return sOk;
}

string_t DriveCollector::GetDeviceId(const SystemDriveRecord& drive) const {
  string_t model, serial, firmware, id;
  std::uint32_t type;
  std::uint64_t size;
  const result_t result = system_.GetDriveCommonInformation(drive, &model, &serial, &firmware,
                                                            &type, &size, &id, nullptr);
  return Succeeded(result) && !id.empty() ? id : drive.path;
}

std::optional<DriveRecord> DriveCollector::Identify(const SystemDriveRecord& drive) const {
  DriveRecord record;
  record.system = drive;
  DatabaseVersion version;
  const result_t result =
      database_.Read([&](const DriveDatabase& database) { return database.GetVersion(version); });
  if (Failed(result)) {
    DriveTrace(tracer_, kTraceWarning) << "GetVersion of DB failed: " << ResultCodeWithText{result};
  }
  record.data.majorVersionDb = version.major;
  record.data.minorVersionDb = version.minor;

  DriveTrace(tracer_, kTraceInfo) << "Try to identify device: " << drive.path;
  if (!DetectInterface(record)) return std::nullopt;
  record.data.driveInterface = record.interface;
  bool identified = false;
  switch (record.interface) {
    case kDriveInterfaceAta:
      identified = IdentifyAta(record);
      break;
    case kDriveInterfaceSat:
      identified = IdentifySat(record);
      break;
    case kDriveInterfaceUsb:
      identified = IdentifyUsb(record);
      break;
    case kDriveInterfaceNvme:
      identified = IdentifyNvme(record, drive);
      break;
    case kDriveInterfaceCommon:
    case kDriveInterfaceScsi:
      break;
    default:
      DriveTrace(tracer_, kTraceWarning) << "Unsupported device interface type: "
                                         << record.interface << " skip this device: " << drive.path;
      return std::nullopt;
  }
  if (!identified && !IdentifyCommon(record)) return std::nullopt;
  return record;
}

bool DriveCollector::DetectInterface(DriveRecord& record) const {
  const SystemDriveRecord& drive = record.system;
  if (!drive.fixed || IsVirtualInterfaceChain(drive.interfaceChain)) {
    record.interface = kDriveInterfaceCommon;
    DriveTrace(tracer_, kTraceInfo) << "Drive is " << (drive.fixed ? "virtual" : "not hdd or ssd")
                                    << ", interface type: " << record.interface;
    return true;
  }
  const result_t result = system_.GetDriveInterface(drive, &record.interface, nullptr);
  if (Failed(result)) {
    DriveTrace(tracer_, kTraceError) << "GetDriveInterface failed: " << ResultCodeWithText{result}
                                     << " skip this device: " << drive.path;
  }
  return Succeeded(result);
}

bool DriveCollector::IdentifyAta(DriveRecord& record) const {
  DrivePage identify{};
  const result_t result = system_.IdentifyAtaDevice(record.system, &identify, nullptr);
  record.denied |= result == eAccessDenied;
  return Succeeded(result) && AcceptAta(record, identify);
}

bool DriveCollector::IdentifySat(DriveRecord& record) const {
  DrivePage identify{};
  const result_t result = IdentifyThroughBridge(record, kSatController, identify);
  if (Succeeded(result)) return AcceptAta(record, identify);
  DriveTrace(tracer_, kTraceError)
      << "GetScsiDeviceData for identify for Sat device failed: " << ResultCodeWithText{result};
  return false;
}

bool DriveCollector::IdentifyUsb(DriveRecord& record) const {
  DrivePage identify{};
  if (!FindBridge(record)) {
    if (GuessBridge(record, identify)) return AcceptAta(record, identify);
  } else if (const std::uint32_t type = record.usbControllerType; type < kFirstNvmeController) {
    if (std::ranges::count(kAtaControllers, type) == 0) {
      DriveTrace(tracer_, kTraceWarning)
          << "Unsupported controller type: " << type << " for vid: " << record.data.vid
          << ", pid: " << record.data.pid;
      return false;
    }
    const result_t result = IdentifyThroughBridge(record, type, identify);
    if (Succeeded(result)) return AcceptAta(record, identify);
    DriveTrace(tracer_, kTraceError) << "Identify for usb controller type: " << type
                                     << " failed: " << ResultCodeWithText{result};
    return false;
  }

  SystemDriveRecord way = record.system;
  way.hints = (way.hints & ~kDriveHintNvmeAccess) | kDriveHintUsb;
  const std::uint32_t bridge = record.usbControllerType - kFirstNvmeController;
  if (bridge < std::size(kNvmeBridgeHints)) way.hints |= kNvmeBridgeHints[bridge];
  return IdentifyNvme(record, way);
}

bool DriveCollector::FindBridge(DriveRecord& record) const {
  DriveData& data = record.data;
  result_t result = system_.GetUsbVidPid(record.system, &data.vid, &data.pid, nullptr);
  if (Failed(result)) {
    DriveTrace(tracer_, kTraceError)
        << "GetVidPid(" << record.system.path << ") failed: " << ResultCodeWithText{result};
    return false;
  }
  UsbDeviceMatch match;
  result = database_.Read([&](const DriveDatabase& database) {
    return database.FindUsbDevice(data.vid, data.pid, match);
  });
  if (Failed(result)) {
    DriveTrace(tracer_, kTraceWarning) << "FindUsbDevice(vid: " << data.vid << ", pid: " << data.pid
                                       << ") failed: " << ResultCodeWithText{result};
    return false;
  }
  data.flags |= kDriveBridgeInDatabase;
  SetController(record, match.controllerType);
  return true;
}

bool DriveCollector::GuessBridge(DriveRecord& record, DrivePage& identify) const {
  DriveTrace(tracer_, kTraceInfo) << "Try to identify device with different usb controller types";
  for (const std::uint32_t type : kAtaControllers) {
    const result_t result = IdentifyThroughBridge(record, type, identify);
    if (Succeeded(result)) {
      SetController(record, type);
      DriveTrace(tracer_, kTraceInfo)
          << "Successfully identify device for usb controller type: " << type;
      return true;
    }
    DriveTrace(tracer_, kTraceInfo) << "Identify device with usb controller type: " << type
                                    << " failed: " << ResultCodeWithText{result};
  }
  DriveTrace(tracer_, kTraceWarning) << "Cannot determine usb controller type, try usb-nvme";
  return false;
}

result_t DriveCollector::IdentifyThroughBridge(DriveRecord& record, std::uint32_t controller,
                                               DrivePage& identify) const {
  const auto ask = [&](bool port_variant) {
    const auto block = GetCdbForScsiRequest(controller, AtaOperation::kIdentify, port_variant);
    return system_.GetScsiDeviceData(record.system, block.value(), identify.data(), sizeof identify,
                                     nullptr);
  };
  result_t result = ask(false);
  if (Failed(result) && HasSecondPort(controller)) {
    result = ask(true);
    record.bridgePortVariant = Succeeded(result);
  }
  record.denied |= result == eAccessDenied;
  return result;
}

bool DriveCollector::AcceptAta(DriveRecord& record, const DrivePage& identify) const {
  DriveData& data = record.data;
  data.flags |= kDriveIdentified;
  if (!CheckIdentifyData(record, identify, tracer_)) return false;

  record.match = BuiltInKnowledge(data.driveType);
  const result_t result = database_.Read([&](const DriveDatabase& database) {
    return database.FindDevice(data.model, data.firmware, record.match);
  });
  if (Succeeded(result)) {
    data.flags |= kDriveModelInDatabase;
  } else {
    DriveTrace(tracer_, kTraceNotable)
        << "FindDevice(model: " << data.model << ", firmware: " << data.firmware
        << ") failed: " << ResultCodeWithText{result};
  }
  return true;
}

bool DriveCollector::IdentifyNvme(DriveRecord& record, const SystemDriveRecord& way) const {
  const auto succeeded = [&](result_t result) {
    if (Succeeded(result)) return true;
    record.denied |= result == eAccessDenied;
    DriveTrace(tracer_, kTraceError)
        << "GetIdentifyControllerNvmeDevice failed: " << ResultCodeWithText{result};
    return false;
  };
  NvmeIdentifyPage page{};
  std::uint32_t hints = 0;
  if (!succeeded(system_.GetIdentifyControllerNvmeDevice(way, &page, &hints, nullptr)))
    return false;

  if (record.interface == kDriveInterfaceUsb) {
    for (std::uint32_t bridge = 0; bridge < std::size(kNvmeBridgeHints); ++bridge) {
      if (kNvmeBridgeHints[bridge] != (hints & kDriveHintNvmeAccess)) continue;
      SetController(record, kFirstNvmeController + bridge);
    }
    DriveTrace(tracer_, kTraceInfo)
        << "Successfully identify device as usb-nvme controller type: " << record.usbControllerType;
  }
  DriveTrace(tracer_, kTraceInfo) << "NVMe hints: 0x" << ShortHex(hints);
  record.system.hints |= hints;
  record.data.flags |= kDriveIdentified;
  ReadNvmeController(record, page);

  record.data.size = way.size;
  if (way.size == 0 && succeeded(system_.GetIdentifyNamespaceNvmeDevice(way, 1, &page, nullptr))) {
    record.data.size = GetNvmeCapacity(page);
  }
  return CreateDescriptorId(record, tracer_);
}

bool DriveCollector::IdentifyCommon(DriveRecord& record) const {
  SystemDriveRecord& drive = record.system;
  DriveData& data = record.data;
  DriveTrace(tracer_, kTraceInfo) << "Try to open as Common Drive: " << drive.path;
  record.interface = kDriveInterfaceCommon;
  data.flags |= kDriveDescribedBySystem;

  string_t model, serial, firmware;
  const result_t result = system_.GetDriveCommonInformation(
      drive, &model, &serial, &firmware, &data.driveType, &data.size, &record.descriptor, nullptr);
  if (Failed(result)) {
    DriveTrace(tracer_, kTraceError)
        << "GetDriveCommonInformation for Common device failed: " << ResultCodeWithText{result}
        << " skip this device: " << drive.path;
    return false;
  }
  if (model.empty() || record.descriptor.empty()) {
    DriveTrace(tracer_, kTraceError)
        << "deviceModel or descriptor is empty: skip this device: " << drive.path;
    return false;
  }
  data.model = TrimAtaString(model);
  data.serial = TrimAtaString(serial);
  data.firmware = TrimAtaString(firmware);

  if (IsVirtualDriveModel(data.model)) drive.fixed = false;
  if (drive.fixed) {
    data.interfaceChain = drive.interfaceChain;
    statistics_.SendDriveStatistics(data);
  }
  return true;
}

}  // namespace oxu::drives
