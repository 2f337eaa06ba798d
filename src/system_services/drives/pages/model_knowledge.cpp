#include "system_services/drives/pages/model_knowledge.h"

#include <oxu/system_services/drives/drive_information.h>

namespace oxu::drives {
namespace {

enum OnDrives { kOnAll, kOnSolidState, kOnOthers };

struct BuiltInDescriptor {
  std::uint8_t id;
  SmartAttributeType type;
  std::uint64_t format;
  OnDrives drives = kOnAll;
  std::uint32_t extension = 0;
};

constexpr std::uint32_t kOnlyForWantOfAnother = 1;  // the next lower priority

constexpr BuiltInDescriptor kBuiltInDescriptors[] = {
    {1, kSmartReadErrorRate, 3},
    {3, kSmartSpinUpTime, 10},
    {5, kSmartReallocatedSectorsCount, 9},
    {7, kSmartSeekErrorRate, 3, kOnOthers},
    {9, kSmartPowerOnHours, 11},
    {10, kSmartSpinUpRetryCount, 3, kOnOthers},
    {12, kSmartPowerCycleCount, 3},
    {177, kSmartMediaWearoutIndicator, 3, kOnSolidState},
    {179, kSmartUsedReservedBlockCount, 3, kOnSolidState},
    {180, kSmartUnusedReservedBlockCount, 3, kOnSolidState},
    {184, kSmartEndToEndError, 3},
    {187, kSmartReportedUncErrors, 3},
    {188, kSmartCommandTimeout, 3},
    {190, kSmartTemperature, 18, kOnAll, kOnlyForWantOfAnother},
    {194, kSmartTemperature, 18},
    {195, kSmartHardwareEccRecovered, 3},
    {196, kSmartReallocationEventCount, 9},
    {197, kSmartCurrentPendingSectorCount, 3},
    {198, kSmartUncorrectableSectorCount, 3},
    {201, kSmartSoftReadErrorRate, 3, kOnOthers},
    {220, kSmartDiskShift, 3, kOnOthers},
    {232, kSmartAvailableSpare, 3},
    {233, kSmartMediaWearoutIndicator, 3, kOnSolidState},
    {241, kSmartTotalWritten, 3},
    {242, kSmartTotalRead, 3},
};

}  // namespace

DeviceMatch BuiltInKnowledge(std::uint32_t drive_type) {
  const OnDrives own = drive_type == kDriveTypeSolidState ? kOnSolidState : kOnOthers;
  DeviceMatch match;
  for (const BuiltInDescriptor& row : kBuiltInDescriptors) {
    if (row.drives != kOnAll && row.drives != own) continue;
    match.descriptors[row.id] = {
        .type = row.type, .extension = row.extension, .readMode = row.format << 44};
  }
  return match;
}

}  // namespace oxu::drives
