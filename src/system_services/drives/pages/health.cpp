#include "system_services/drives/pages/health.h"

#include <algorithm>

#include "system_services/drives/pages/drive_trace.h"

namespace oxu::drives {
namespace {

constexpr HealthFormulaItem kSolidStateFormula[] = {
    {kSmartReallocatedSectorsCount, 30, -0.0005}, {kSmartEndToEndError, 50, -0.01},
    {kSmartReallocationEventCount, 60, -0.0003},  {kSmartCurrentPendingSectorCount, 60, -0.0003},
    {kSmartUncorrectableSectorCount, 30, -0.01},  {kSmartSoftReadErrorRate, 80, -0.01},
    {kSmartPercentageLifetimeRemaining, 0, 0.01},
};

constexpr HealthFormulaItem kHardDiskFormula[] = {
    {kSmartReallocatedSectorsCount, 30, -0.01},
    {kSmartSpinUpRetryCount, 50, -0.02},
    {kSmartEndToEndError, 50, -0.01},
    {kSmartReallocationEventCount, 70, -0.006},
    {kSmartCurrentPendingSectorCount, 60, -0.006},
    {kSmartUncorrectableSectorCount, 30, -0.01},
    {kSmartSoftReadErrorRate, 80, -0.01},
};

// The most telling first.
constexpr std::uint32_t kPercentageTypes[] = {
    kSmartPercentageLifetimeRemaining, kSmartAvailableSpare, kSmartUsedReservedBlockCount,
    kSmartUnusedReservedBlockCount, kSmartMediaWearoutIndicator};

bool IsFailing(const DecodedAttribute& attribute) {
  return attribute.status == kSmartFailed && attribute.foretells_failure() &&
         attribute.type != kSmartTemperature;
}

}  // namespace

bool IsPercentage(const DecodedAttribute& attribute) {
  const bool counts_blocks = attribute.type == kSmartUsedReservedBlockCount ||
                             attribute.type == kSmartUnusedReservedBlockCount;
  if (counts_blocks) return attribute.valueIsCurrent;
  return std::ranges::count(kPercentageTypes, attribute.type) != 0;
}

std::uint32_t JudgeHealth(std::span<const DecodedAttribute> attributes, DriveRecord& record,
                          TracerRef tracer) {
  if (std::ranges::any_of(attributes, IsFailing)) return 0;
  std::span<const HealthFormulaItem> formula = record.match.formula;
  if (formula.empty()) {
    for (const std::uint32_t type : kPercentageTypes) {
      const auto found = std::ranges::find(attributes, type, &DecodedAttribute::type);
      if (found != attributes.end() && IsPercentage(*found) && found->counted() <= 100) {
        return static_cast<std::uint32_t>(found->counted());
      }
    }
    formula = record.data.driveType == kDriveTypeSolidState ? kSolidStateFormula : kHardDiskFormula;
  }
  return CalculateHealth(attributes, formula, record.data.flags, tracer);
}

std::uint32_t CalculateHealth(std::span<const DecodedAttribute> attributes,
                              std::span<const HealthFormulaItem> formula, std::uint64_t& flags,
                              TracerRef tracer) {
  double product = 1;
  for (const DecodedAttribute& attribute : attributes) {
    for (const HealthFormulaItem& item : formula) {
      if (item.type != attribute.type) continue;
      const double weighted = item.weight * static_cast<double>(attribute.counted());
      const double multiplier = std::max((item.weight > 0 ? 0 : 1) + weighted, 0.01 * item.limit);
      if (multiplier >= 0 && multiplier <= 1) {
        product *= multiplier;
      } else {
        DriveTrace(tracer, kTraceError)
            << "Health Calculation multiplier out of range [0,1]: skip it";
        flags |= kDriveMultiplierOutOfRange;
      }
    }
  }
  constexpr double kRoundingSlack = 0.000001;
  return static_cast<std::uint32_t>((product + kRoundingSlack) * 100);
}

}  // namespace oxu::drives
