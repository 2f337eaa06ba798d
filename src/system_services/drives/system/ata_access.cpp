#include "system_services/drives/system/ata_access.h"

#include "system_services/drives/pages/drive_trace.h"
#include "system_services/drives/pages/page_bytes.h"

namespace oxu::drives {
namespace {

using platform::AtaRoute;
using platform::AtaTaskFile;

struct AtaMethod {
  AtaRoute route;
  Query query;
  std::uint8_t failing_status = platform::kAtaError;
  int attempts_while_busy = 1;
};

// By their numbers, from 1.
constexpr AtaMethod kAtaMethods[] = {
    {AtaRoute::kPassThrough16,
     {0x0004D02C, "IOCTL_ATA_PASS_THROUGH"},
     platform::kAtaError | platform::kAtaDataRequest,
     5},
    {AtaRoute::kDriveCommand, {0x0007C088, "SMART_RCV_DRIVE_DATA"}},
    {AtaRoute::kPassThrough12, {0x0004D028, "IOCTL_IDE_PASS_THROUGH"}},
    {AtaRoute::kPredictFailure, {0x002D1100, "IOCTL_STORAGE_PREDICT_FAILURE"}},
};

// A method's number in each byte; the lowest is the first.
std::uint32_t MethodSequence(std::uint32_t hints) {
  if (hints & kDriveHintSmart) return 0x04030102;
  if (hints & kDriveHintIdentify) return 0x04030201;
  if (hints & kDriveHintIde) return 0x04020103;
  return 0x04030201;
}

AtaTaskFile TaskFileOf(AtaOperation operation) {
  const AtaCommand command = CommandOf(operation);
  return {.features = command.features,
          .sector_count = 1,
          .sector_number = command.lba_low,
          .cylinder_low = command.lba_mid,
          .cylinder_high = command.lba_high,
          .command = command.command};
}

bool RunAtaMethod(DriveSession& session, const AtaMethod& method, AtaOperation operation,
                  DrivePage& page) {
  if (method.route == AtaRoute::kPredictFailure && operation != AtaOperation::kReadAttributes) {
    return false;
  }
  const TracerRef tracer = session.tracer();
  const char* const name = method.query.name;
  for (int attempt = 0; attempt < method.attempts_while_busy; ++attempt) {
    AtaTaskFile registers = TaskFileOf(operation);
    page = {};
    const result_t result = session.Run(method.query, "", [&](platform::StorageDevice& device) {
      return device.SendAta(method.route, &registers, page);
    });
    if (Failed(result)) return false;

    if (registers.command & platform::kAtaBusy) {
      DriveTrace(tracer, kTraceError) << name << " retry - device is BUSY";
      continue;
    }
    if (registers.command & method.failing_status) {
      DriveTrace(tracer, kTraceError)
          << name << " request failed: reg: " << registers.features << " " << registers.sector_count
          << " " << registers.sector_number << " " << registers.cylinder_low << " "
          << registers.cylinder_high << " " << registers.device_head << " " << registers.command
          << " " << registers.reserved;
      return false;
    }
    if (IsAllZero(page)) {
      DriveTrace(tracer, kTraceError) << name << " request return empty data";
      return false;
    }
    DriveTrace(tracer, kTraceInfo) << name << " request succeeded";
    return true;
  }
  return false;
}

}  // namespace

result_t RunAtaMethodSequence(DriveSession& session, AtaOperation operation, DrivePage& page) {
  std::uint32_t sequence = MethodSequence(session.hints());
  DriveTrace(session.tracer(), kTraceInfo) << "ATA method sequence: " << ShortHex(sequence);
  for (; sequence != 0; sequence >>= 8) {
    if (RunAtaMethod(session, kAtaMethods[(sequence & 0xFF) - 1], operation, page)) return sOk;
  }
  return session.Exhausted(eUnspecified);
}

result_t ReadScsiData(DriveSession& session, std::span<const std::uint8_t> block,
                      std::span<std::uint8_t> data) {
  constexpr Query kDirect{0x0004D014, "IOCTL_SCSI_PASS_THROUGH_DIRECT"};
  const result_t result = session.Run(kDirect, "", [&](platform::StorageDevice& device) {
    return device.SendScsi({.block = block, .data = data, .timeout_seconds = 20});
  });
  if (Failed(result) || !IsAllZero(data)) return result;
  DriveTrace(session.tracer(), kTraceError) << "Scsi device data is empty";
  return eUnspecified;
}

}  // namespace oxu::drives
