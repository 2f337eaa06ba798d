// How the attributes of a drive model are read and judged.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace oxu::drives {

struct AttributeDescriptor {
  std::uint32_t type = 0;  // SmartAttributeType; an unknown one is not read
  // Bits 0 to 2: the priority among attributes of one type; 3 to 7: a conversion of units; 7 and 8:
  // whether the current value counts in place of the raw one.
  std::uint32_t extension = 0;
  // Bits 44 to 55: the format. With bit 63, bits 0 to 39 select the bytes of the raw value.
  std::uint64_t readMode = 0;
};

// Multiplies the health by weight * value, plus 1 unless the weight is positive; at least by the
// limit, which is in percent.
struct HealthFormulaItem {
  std::uint32_t type = 0;
  std::uint32_t limit = 0;
  double weight = 0;
};

struct DeviceMatch {
  std::uint64_t deviceRowId = 0;                          // 0: the database doesn't know the model
  std::array<AttributeDescriptor, 256> descriptors = {};  // by attribute id
  std::vector<HealthFormulaItem> formula;
};

// What holds for most drives of a DriveType.
DeviceMatch BuiltInKnowledge(std::uint32_t drive_type);

}  // namespace oxu::drives
