// One attribute of an ATA drive: its value, and how it stands to its limits.
#pragma once

#include <optional>
#include <span>

#include <oxu/system_services/drives/drive_information.h>

#include "system_services/drives/pages/model_knowledge.h"

namespace oxu::drives {

// The id, two bytes of flags, the current and the worst value, six raw bytes and a spare one.
using SmartEntry = std::span<const std::uint8_t, 12>;

struct DecodedAttribute : SmartAttributeValue {
  // The number that formulas and percentages go by.
  std::uint64_t counted() const { return valueIsCurrent ? current : value; }
  bool foretells_failure() const { return flags & 1; }

  std::uint32_t id = 0;
  std::uint16_t flags = 0;
  std::int8_t priority = 0;
  bool valueIsCurrent = false;
};

// Nothing for an unknown attribute, a descriptor that makes no sense, or a counter that isn't kept.
std::optional<DecodedAttribute> DecodeSmartAttribute(SmartEntry entry,
                                                     std::optional<std::uint8_t> threshold,
                                                     const AttributeDescriptor& descriptor);

// Warns when less than 30 percent of the way from 100 down to the threshold are left.
constexpr SmartStatus ThresholdStatus(std::uint32_t current, std::uint32_t threshold) {
  if (threshold == 0) return kSmartNotJudged;
  if (current <= threshold) return kSmartFailed;
  if (current > 100 || threshold >= 100) return kSmartNormal;
  return 10 * current < 7 * threshold + 300 ? kSmartWarning : kSmartNormal;
}

constexpr SmartStatus TemperatureStatus(std::uint64_t value, std::uint64_t warning,
                                        std::uint64_t danger) {
  return value >= danger ? kSmartFailed : value >= warning ? kSmartWarning : kSmartNormal;
}

constexpr std::uint64_t PercentLeft(std::uint64_t used) { return used <= 100 ? 100 - used : 0; }

}  // namespace oxu::drives
