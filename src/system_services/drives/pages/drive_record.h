// All that is known of one drive.
#pragma once

#include <oxu/system_services/drives/drive_information.h>
#include <oxu/system_services/drives/drive_statistics.h>

#include "system_services/drives/pages/model_knowledge.h"

namespace oxu::drives {

struct DriveRecord {
  SystemDriveRecord system;
  string_t descriptor;
  std::uint32_t interface = kDriveInterfaceUnknown;  // the one by which it was identified
  std::uint32_t usbControllerType = 0;
  bool bridgePortVariant = false;  // the drive is the second one of its bridge
  bool denied = false;             // this user may not ask the drive
  DriveData data;                  // with model, serial number, firmware, type and size
  DeviceMatch match;
  std::uint16_t temperatureWarning = 43;
  std::uint16_t temperatureDanger = 50;
};

}  // namespace oxu::drives
