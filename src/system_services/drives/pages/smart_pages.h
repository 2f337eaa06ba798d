// From the health pages of ATA and NVMe to what callers are told. Whatever the pages hold, there is
// a health in the end; what was odd about them is flagged in the record's data.
#pragma once

#include "oxu/runtime/trace/trace_stream.h"
#include "system_services/drives/pages/drive_record.h"

namespace oxu::drives {

// `thresholds` is null when the drive has told none.
SmartInformation ProcessSmartData(DriveRecord& record, const DrivePage& attributes,
                                  const DrivePage* thresholds, TracerRef tracer);

SmartInformation ProcessNvmeLog(DriveRecord& record, const DrivePage& log, TracerRef tracer);

}  // namespace oxu::drives
