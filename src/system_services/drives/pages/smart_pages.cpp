#include "system_services/drives/pages/smart_pages.h"

#include <algorithm>
#include <vector>

#include "system_services/drives/pages/drive_trace.h"
#include "system_services/drives/pages/health.h"
#include "system_services/drives/pages/page_bytes.h"

namespace oxu::drives {
namespace {

constexpr std::size_t kEntriesInPage = 30;

SmartEntry EntryAt(const DrivePage& page, std::size_t index) {
  return SmartEntry(page.data() + 2 + index * SmartEntry::extent, SmartEntry::extent);
}

std::optional<std::uint8_t> FindThreshold(const DrivePage* page, std::size_t usual_index,
                                          std::uint8_t id) {
  if (!page) return std::nullopt;
  if (EntryAt(*page, usual_index)[0] == id) return EntryAt(*page, usual_index)[1];
  for (std::size_t index = 0; index < kEntriesInPage; ++index) {
    if (EntryAt(*page, index)[0] == id) return EntryAt(*page, index)[1];
  }
  return std::nullopt;
}

SmartAttribute StatisticsOf(SmartEntry entry, std::uint8_t threshold,
                            const AttributeDescriptor& descriptor) {
  SmartAttribute statistics{.id = entry[0],
                            .threshold = threshold,
                            .type = descriptor.type,
                            .extension = descriptor.extension,
                            .readMode = descriptor.readMode};
  std::ranges::copy(entry.subspan<1>(), statistics.rawValues);
  return statistics;
}

bool IsPlausible(const DecodedAttribute& attribute, DriveRecord& record, TracerRef tracer) {
  if (attribute.valueIsCurrent && attribute.current == kSmartAbsent) {
    DriveTrace(tracer, kTraceError)
        << "CurrentAttribute without current value: skip this attribute";
    return false;
  }
  if (record.match.formula.empty() && IsPercentage(attribute) && attribute.counted() > 100) {
    DriveTrace(tracer, kTraceError) << "PercentageValue > 100, skip this value";
    record.data.flags |= kDrivePercentageSkipped;
    return false;
  }
  return true;
}

// One for each type: the first of those with the highest priority.
std::vector<DecodedAttribute> AcceptAttributes(DriveRecord& record, const DrivePage& page,
                                               const DrivePage* thresholds, TracerRef tracer) {
  std::vector<DecodedAttribute> accepted;
  for (std::size_t index = 0; index < kEntriesInPage; ++index) {
    const SmartEntry entry = EntryAt(page, index);
    if (entry[0] == 0) continue;
    const AttributeDescriptor& descriptor = record.match.descriptors[entry[0]];
    const std::optional<std::uint8_t> threshold = FindThreshold(thresholds, index, entry[0]);
    record.data.attributes.push_back(StatisticsOf(entry, threshold.value_or(0), descriptor));

    const auto attribute = DecodeSmartAttribute(entry, threshold, descriptor);
    if (!attribute || !IsPlausible(*attribute, record, tracer)) continue;
    record.data.attributes.back().calculatedValue = attribute->counted();

    const auto rival = std::ranges::find(accepted, attribute->type, &DecodedAttribute::type);
    if (rival != accepted.end()) {
      if (rival->priority >= attribute->priority) continue;
      accepted.erase(rival);
    }
    accepted.push_back(*attribute);
  }
  return accepted;
}

// Judges what has more rules than a threshold, and enters the attribute wherever it is told.
void Report(SmartAttributeValue& attribute, DriveRecord& record, SmartInformation& smart) {
  const auto low_half = static_cast<std::uint32_t>(attribute.value);
  switch (attribute.type) {
    case kSmartTemperature:
      attribute.status =
          TemperatureStatus(attribute.value, record.temperatureWarning, record.temperatureDanger);
      smart.temperature = TemperatureInformation{low_half, record.temperatureWarning,
                                                 record.temperatureDanger, attribute.status};
      record.data.temperature = low_half;
      break;
    case kSmartReallocatedSectorsCount:
    case kSmartSpinUpRetryCount:
    case kSmartCurrentPendingSectorCount:
    case kSmartUncorrectableSectorCount:
      if (record.data.driveType == kDriveTypeHardDisk && attribute.value != 0 &&
          attribute.status != kSmartFailed) {
        attribute.status = kSmartWarning;
      }
      break;
    case kSmartPowerOnHours:
      smart.powerOnHours = low_half;
      record.data.powerOnHours = low_half;
      break;
    case kSmartPowerCycleCount:
      smart.powerCycleCount = low_half;
      break;
    case kSmartTotalWritten:
      record.data.totalWritten = attribute.value;
      break;
  }
  smart.attributes.push_back(attribute);
}

void ReportHealth(std::uint64_t health, DriveRecord& record, SmartInformation& smart) {
  smart.health = static_cast<std::uint32_t>(health);
  record.data.health = static_cast<std::uint8_t>(health);
}

}  // namespace

SmartInformation ProcessSmartData(DriveRecord& record, const DrivePage& attributes,
                                  const DrivePage* thresholds, TracerRef tracer) {
  const auto check = [&](const char* name, const DrivePage& page, DriveDataFlags read,
                         DriveDataFlags wrong) {
    record.data.flags |= read;
    if (HasValidChecksum(page)) return;
    DriveTrace(tracer, kTraceWarning)
        << name << " have wrong CheckSum for device: " << record.system.path
        << ", model: " << record.data.model;
    record.data.flags |= wrong;
  };
  check("Attributes", attributes, kDriveAttributesRead, kDriveWrongAttributesChecksum);
  if (thresholds) {
    check("Thresholds", *thresholds, kDriveThresholdsRead, kDriveWrongThresholdsChecksum);
  }

  SmartInformation smart;
  std::vector<DecodedAttribute> accepted = AcceptAttributes(record, attributes, thresholds, tracer);
  for (DecodedAttribute& attribute : accepted) {
    Report(attribute, record, smart);
    DriveTrace(tracer, kTraceInfo)
        << "Attribute type: " << AttributeMeaningName(attribute.type) << "(" << attribute.type
        << "), id " << attribute.id << "(" << ShortHex(attribute.id) << "): "
        << ", is_c: " << attribute.valueIsCurrent << ", c: " << attribute.current
        << ", w: " << attribute.worst << ", t: " << attribute.threshold
        << ", raw: " << attribute.value << ", st: " << attribute.status
        << ", f: " << attribute.flags;
  }
  ReportHealth(JudgeHealth(accepted, record, tracer), record, smart);
  return smart;
}

SmartInformation ProcessNvmeLog(DriveRecord& record, const DrivePage& log, TracerRef tracer) {
  SmartInformation smart;
  const auto report = [&](SmartAttributeType type, std::uint64_t value,
                          SmartStatus status = kSmartNotJudged) {
    SmartAttributeValue attribute{.type = type, .status = status, .value = value};
    Report(attribute, record, smart);
    DriveTrace(tracer, kTraceInfo)
        << "Attribute type: " << AttributeMeaningName(type) << "(" << attribute.type
        << "), raw: " << value << ", st: " << attribute.status;
  };
  const auto counter = [&](std::size_t at) { return LittleEndianAt<std::uint64_t>(log, at); };
  // The drive counts in thousands of 512 bytes.
  const auto gibibytes = [&](std::size_t at) { return counter(at) * 125 >> 18; };

  record.data.flags |= kDriveAttributesRead;
  // Of the critical warnings only this one passes by itself.
  constexpr std::uint8_t kTemperatureWarning = 0x02;
  const bool failing = (log[0] & ~kTemperatureWarning) != 0;
  const std::uint64_t life_left = PercentLeft(log[5]);
  report(kSmartPercentageLifetimeRemaining, life_left);
  ReportHealth(failing ? 0 : life_left, record, smart);
  const auto kelvin = LittleEndianAt<std::uint16_t>(log, 1);
  if (kelvin >= 273) report(kSmartTemperature, kelvin - 273u);
  report(kSmartPowerOnHours, counter(128));
  report(kSmartPowerCycleCount, counter(112));
  report(kSmartTotalRead, gibibytes(32));
  report(kSmartTotalWritten, gibibytes(48));
  report(kSmartAvailableSpare, log[3], ThresholdStatus(log[3], log[4]));
  return smart;
}

}  // namespace oxu::drives
