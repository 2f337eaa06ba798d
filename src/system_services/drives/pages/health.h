// One figure, from 0 to 100, for all attributes of an ATA drive.
#pragma once

#include <span>

#include "oxu/runtime/trace/trace_stream.h"
#include "system_services/drives/pages/drive_record.h"
#include "system_services/drives/pages/smart_attribute.h"

namespace oxu::drives {

// Whether the attribute is one by which the drive tells its health itself.
bool IsPercentage(const DecodedAttribute& attribute);

// 0 for a drive that foretells its failure. Else by the model's formula, else by the drive's own
// percentage, else by the formula for its type.
std::uint32_t JudgeHealth(std::span<const DecodedAttribute> attributes, DriveRecord& record,
                          TracerRef tracer);

// A multiplier outside 0 to 1 is left out, and noted in `flags`.
std::uint32_t CalculateHealth(std::span<const DecodedAttribute> attributes,
                              std::span<const HealthFormulaItem> formula, std::uint64_t& flags,
                              TracerRef tracer);

}  // namespace oxu::drives
