// What drives tell of themselves: the identify pages of ATA and NVMe.
#pragma once

#include <string_view>

#include "oxu/runtime/trace/trace_stream.h"
#include "system_services/drives/pages/drive_record.h"

namespace oxu::drives {

// Fills the record and gives it its descriptor. False when the page names no drive; a wrong
// checksum or signature is only flagged.
bool CheckIdentifyData(DriveRecord& record, const DrivePage& identify, TracerRef tracer);
// In bytes; 0 when the drive doesn't tell.
std::uint64_t GetAtaCapacity(const DrivePage& identify);

// All but size and descriptor.
void ReadNvmeController(DriveRecord& record, const NvmeIdentifyPage& controller);
// In bytes; 0 for what no drive holds.
std::uint64_t GetNvmeCapacity(const NvmeIdentifyPage& name_space);

// False when model or serial number are empty.
bool CreateDescriptorId(DriveRecord& record, TracerRef tracer);

// Printable ASCII up to the first NUL, with three characters at least besides blanks.
bool IsValidAtaString(std::string_view text);
string_t TrimAtaString(std::string_view text);
// ATA sends each pair of characters the wrong way round.
string_t SwapAndTrimAtaString(std::string_view text);

}  // namespace oxu::drives
