// Reading the pages of NVMe drives: through the system's driver, a maker's, or a USB bridge. After
// a failure they hold whatever has come.
#pragma once

#include "system_services/drives/system/drive_session.h"

namespace oxu::drives {

// Tries all ways that the drive's hints leave, and notes in `hints` the one that has worked.
result_t IdentifyNvmeController(DriveSession& session, NvmeIdentifyPage& page,
                                std::uint32_t& hints);
result_t IdentifyNvmeNamespace(DriveSession& session, std::uint32_t namespace_id,
                               NvmeIdentifyPage& page);
// Takes the way that the drive's hints name.
result_t ReadNvmeLog(DriveSession& session, DrivePage& page);

}  // namespace oxu::drives
