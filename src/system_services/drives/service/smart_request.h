// Reading and judging the health of one drive, in the way by which it was identified.
#pragma once

#include "oxu/runtime/trace/trace_stream.h"
#include "system_services/drives/pages/drive_record.h"

namespace oxu::drives {

// Notes in the record's data what it has found. A failure leaves `smart` as it was.
result_t GetSmartInformation(ISystemDriveInformation& system, DriveRecord& record,
                             SmartInformation& smart, ISystemDriveCancellation* cancellation,
                             TracerRef tracer);

}  // namespace oxu::drives
