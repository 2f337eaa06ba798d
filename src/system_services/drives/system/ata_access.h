// Reading the pages of ATA drives, and the answers to single SCSI commands. After a failure they
// hold whatever has come.
#pragma once

#include <span>

#include "system_services/drives/pages/command_blocks.h"
#include "system_services/drives/system/drive_session.h"

namespace oxu::drives {

// Drivers differ in the ways that they pass on, so all are tried, in the order that the drive's
// hints suggest.
result_t RunAtaMethodSequence(DriveSession& session, AtaOperation operation, DrivePage& page);

// `data` must be zero.
result_t ReadScsiData(DriveSession& session, std::span<const std::uint8_t> block,
                      std::span<std::uint8_t> data);

}  // namespace oxu::drives
