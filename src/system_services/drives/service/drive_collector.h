// Finds out what the machine's drives are, and how each can be asked.
#pragma once

#include <optional>
#include <vector>

#include "system_services/drives/database/updatable_database.h"
#include "system_services/drives/pages/drive_record.h"
#include "system_services/drives/service/statistics_reporter.h"

namespace oxu::drives {

class DriveCollector {
 public:
  DriveCollector(TracerRef tracer, ISystemDriveInformation& system, UpdatableDatabase& database,
                 const StatisticsReporter& statistics)
      : tracer_(tracer), system_(system), database_(database), statistics_(statistics) {}

  // Fails only when the system lists no drives. One that doesn't tell what it is, is described by
  // the system; one that the system can't describe either is left out.
  result_t CollectDrives(std::vector<DriveRecord>& drives) const;
  // The system's own, which no other drive has.
  string_t GetDeviceId(const SystemDriveRecord& drive) const;

 private:
  std::optional<DriveRecord> Identify(const SystemDriveRecord& drive) const;
  bool DetectInterface(DriveRecord& record) const;

  bool IdentifyAta(DriveRecord& record) const;
  bool IdentifySat(DriveRecord& record) const;
  bool IdentifyUsb(DriveRecord& record) const;
  // `way` is the system's record, with the hints to go by.
  bool IdentifyNvme(DriveRecord& record, const SystemDriveRecord& way) const;
  bool IdentifyCommon(DriveRecord& record) const;

  bool FindBridge(DriveRecord& record) const;
  bool GuessBridge(DriveRecord& record, DrivePage& identify) const;
  result_t IdentifyThroughBridge(DriveRecord& record, std::uint32_t controller,
                                 DrivePage& identify) const;
  bool AcceptAta(DriveRecord& record, const DrivePage& identify) const;

  const TracerRef tracer_;
  ISystemDriveInformation& system_;
  UpdatableDatabase& database_;
  const StatisticsReporter& statistics_;
};

}  // namespace oxu::drives
