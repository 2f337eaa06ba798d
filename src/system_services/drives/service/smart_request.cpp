/*
 * Reads the health of one drive by the interface under which it was identified.
 * GetSmartInformation builds a SmartRequest, whose Run picks the way: ATA commands, commands
 * through a bridge, or the NVMe log. The two ATA-like ways share ReadPages, which fetches the
 * attributes and then the thresholds; NVMe falls back on ATA when its log can't be read. The pages
 * are then turned into the result, and a summary is traced on success.
 */
#include "system_services/drives/service/smart_request.h"

#include <string>

#include "system_services/drives/pages/command_blocks.h"
#include "system_services/drives/pages/drive_trace.h"
#include "system_services/drives/pages/smart_pages.h"

namespace oxu::drives {
namespace {

// Made for a single Run. It holds references only, so everything passed in must outlive it, and
// its fields are filled by position, in the order of their declaration.
struct SmartRequest {
  result_t Run() {
    const std::uint32_t controller = record.usbControllerType;
    switch (record.interface) {
      case kDriveInterfaceAta:
        return ReadAta();
      case kDriveInterfaceSat:
        return ReadThroughBridge(kSatController, "Sat device");
      case kDriveInterfaceUsb:
        // NVMe drives behind a USB bridge are told by the number of the controller: from
        // kFirstNvmeController on, the NVMe log is read and no bridge command is built.
        if (controller >= kFirstNvmeController) return ReadNvme();
        return ReadThroughBridge(controller, "usb controller type: " + std::to_string(controller));
      case kDriveInterfaceNvme:
        return ReadNvme();
      case kDriveInterfaceCommon:
        DriveTrace(tracer, kTraceError) << "Smart request for Common device is not allowed";
        // A drive known only by the system's description has no way to be asked. The result
        // separates one to which access was denied from one that doesn't support it.
        return record.denied ? eAccessDenied : eNotSupported;
    }
    // Reached by interface values that the switch doesn't list.
    DriveTrace(tracer, kTraceError) << "Unsupported device interface type: " << record.interface;
    return eNotSupported;
  }

  result_t ReadAta() {
    return ReadPages(
        "GetAttributes", "GetThresholdsAtaDevice", "drive: " + record.data.model,
        [this](AtaOperation operation, DrivePage& page) {
          return operation == AtaOperation::kReadAttributes
                     ? system.GetAttributesAtaDevice(record.system, &page, cancellation)
                     : system.GetThresholdsAtaDevice(record.system, &page, cancellation);
        });
  }

  // The command block depends on the controller, the operation and the port variant of the bridge.
  // It is first built just to see whether the controller is supported, so that an unknown one is
  // refused before anything is sent to the drive.
  result_t ReadThroughBridge(std::uint32_t controller, std::string_view name) {
    const auto block = [&](AtaOperation operation) {
      return GetCdbForScsiRequest(controller, operation, record.bridgePortVariant);
    };
    if (!block(AtaOperation::kReadAttributes)) {
      DriveTrace(tracer, kTraceError)
          << "GetAttributes request error, unsupported controller type: " << controller;
      return eNotSupported;
    }
    return ReadPages("Attributes", "Thresholds", name,
                     [&](AtaOperation operation, DrivePage& page) {
                       // Though `page` is a reference, sizeof gives the size of the whole page and
                       // not of a pointer.
                       return system.GetScsiDeviceData(record.system, *block(operation),
                                                       page.data(), sizeof page, cancellation);
                     });
  }

  // The texts are for the trace.
  template <class Read>
  result_t ReadPages(const char* attributes_request, const char* thresholds_request,
                     std::string_view target, Read read) {
    // Failed attributes end the request and are traced as an error; failed thresholds usually
    // don't, and have a level of their own.
    const auto trace_failure = [&](std::uint32_t level, const char* request, result_t result) {
      DriveTrace(tracer, level) << request << " request for " << target
                                << " failed: " << ResultCodeWithText{result};
    };
    // Both pages start zeroed. `smart` is assigned only after the last return on failure, which
    // keeps it as it was for the caller.
    DrivePage attributes{}, thresholds{};
    result_t result = read(AtaOperation::kReadAttributes, attributes);
    if (Failed(result)) {
      trace_failure(kTraceError, attributes_request, result);
      return result;
    }
    result = read(AtaOperation::kReadThresholds, thresholds);
    if (Failed(result)) trace_failure(kTraceNotable, thresholds_request, result);
    // Without the thresholds that it has, a failing drive would pass for a sound one.
    if (result == eCancelled) return result;
    // A null pointer says that there are no thresholds. For example, if the attributes are read
    // but the thresholds give eNotSupported, the drive is judged by its attributes alone and the
    // request succeeds.
    smart = ProcessSmartData(record, attributes, Succeeded(result) ? &thresholds : nullptr, tracer);
    return sOk;
  }

  // When the log can't be read, the outcome is that of the ATA attempt, so the caller sees its
  // result and the NVMe failure is found only in the trace.
  result_t ReadNvme() {
    DrivePage log{};
    const result_t result = system.GetSmartNvmeDevice(record.system, &log, cancellation);
    if (Failed(result)) {
      DriveTrace(tracer, kTraceError)
          << "GetSmartNvmeDevice for drive: " << record.data.model
          << " failed: " << ResultCodeWithText{result} << ", try to use ATA interface";
      // Such a drive was not looked up; with no descriptors any page would be one of full health.
      record.match = BuiltInKnowledge(record.data.driveType);
      return ReadAta();
    }
    smart = ProcessNvmeLog(record, log, tracer);
    return sOk;
  }

  ISystemDriveInformation& system;
  DriveRecord& record;
  SmartInformation& smart;
  ISystemDriveCancellation* cancellation;
  TracerRef tracer;
};

// The health is read without a check, so whatever fills a successful result must set it. The other
// values are optional and left out when absent.
void TraceSummary(TracerRef tracer, const SmartInformation& smart) {
  const auto line = [tracer](const char* name, std::uint32_t value) {
    DriveTrace(tracer, kTraceInfo) << name << ": " << value;
  };
  line("health", *smart.health);
  if (smart.temperature) {
    line("temperature", smart.temperature->value);
    line("temperature warning", smart.temperature->warning);
    line("temperature danger", smart.temperature->danger);
  }
  if (smart.powerOnHours) line("powerOnHours", *smart.powerOnHours);
  if (smart.powerCycleCount) line("powerCycleCount", *smart.powerCycleCount);
}

}  // namespace

result_t GetSmartInformation(ISystemDriveInformation& system, DriveRecord& record,
                             SmartInformation& smart, ISystemDriveCancellation* cancellation,
                             TracerRef tracer) {
  DriveTrace(tracer, kTraceInfo) << "SmartInformation for drive: " << record.data.model
                                 << ", devicePath: " << record.system.path;
  // Run may change the record, including its match when NVMe falls back on ATA, so the caller
  // should pass one that it may alter.
  const result_t result = SmartRequest{system, record, smart, cancellation, tracer}.Run();
  if (Succeeded(result)) TraceSummary(tracer, smart);
  return result;
}

}  // namespace oxu::drives
