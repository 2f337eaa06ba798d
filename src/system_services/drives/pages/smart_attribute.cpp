#include "system_services/drives/pages/smart_attribute.h"

#include "system_services/drives/pages/page_bytes.h"

namespace oxu::drives {
namespace {

constexpr std::uint32_t kFormatWithCurrentInRaw = 21;

constexpr std::uint64_t LowBits(std::uint64_t value, int count) {
  return value & ((std::uint64_t{1} << count) - 1);
}

std::uint32_t FormatOf(const AttributeDescriptor& descriptor) {
  return descriptor.readMode >> 44 & 0xFFF;
}

// Each digit is a place in the entry; the lowest digit names the highest byte of the value.
std::uint64_t ByteSelection(const AttributeDescriptor& descriptor) {
  if (descriptor.readMode >> 63) return LowBits(descriptor.readMode, 40);
  switch (FormatOf(descriptor)) {
    case 5:
    case 6:
    case 13:
    case 17:
      return 0x56789AB;
    case 7:
    case 8:
      return 0x3456789A;
  }
  return 0x56789A;
}

// A current or worst value that is part of the raw one is none of its own.
bool AssembleValue(SmartEntry entry, std::uint64_t selection, DecodedAttribute& attribute) {
  constexpr std::size_t kCurrent = 3, kWorst = 4, kZeroByte = 12;
  attribute.current = entry[kCurrent];
  attribute.worst = entry[kWorst];
  for (; selection != 0; selection >>= 4) {
    const std::size_t place = selection & 0xF;
    if (place < kCurrent || place > kZeroByte) return false;
    if (place == kCurrent) attribute.current = kSmartAbsent;
    if (place == kWorst) attribute.worst = kSmartAbsent;
    attribute.value = attribute.value << 8 | (place == kZeroByte ? 0 : entry[place]);
  }
  return true;
}

std::uint64_t ApplyFormat(std::uint32_t format, std::uint64_t value) {
  switch (format) {
    case 1:
    case 18:
      return LowBits(value, 8);
    case 2:
    case 9:
    case 10:
      return LowBits(value, 16);
    case 3:
    case 4:
    case kFormatWithCurrentInRaw:
      return LowBits(value, 48);
    case 5:
    case 6:
      return LowBits(value, 56);
    case 11:
      return LowBits(value, 24);
    case 12:
      return value >> 24;
    case 13:
      return value >> 32;
    case 14:  // seconds
      return value / 3600;
    case 15:  // minutes
      return LowBits(value, 32) / 60;
    case 16:  // half minutes
      return value / 120;
    case 17:
      return LowBits(value, 32);
    case 19:  // tenths of degrees
      return LowBits(value, 16) / 10;
    case 20:  // tens of minutes
      return value / 6;
  }
  return value;
}

std::uint64_t ConvertUnit(std::uint32_t extension, std::uint64_t value) {
  switch (extension >> 3 & 0x1F) {
    case 1:
      return value >> 10;
    case 2:
      return value >> 5;
    case 4:
      return PercentLeft(value);
  }
  return value;
}

bool CountsByCurrent(const AttributeDescriptor& descriptor, bool has_current, bool has_threshold) {
  const std::uint32_t rule = descriptor.extension >> 7 & 3;
  if (rule == 1 || rule == 2) return rule == 2;
  switch (descriptor.type) {
    case kSmartPercentageLifetimeRemaining:
    case kSmartAvailableSpare:
    case kSmartMediaWearoutIndicator:
      return has_current;
    case kSmartUsedReservedBlockCount:
    case kSmartUnusedReservedBlockCount:
      return has_current && has_threshold;
  }
  return false;
}

std::int8_t PriorityOf(std::uint32_t extension) {
  const int magnitude = extension & 3;
  return static_cast<std::int8_t>(extension & 4 ? magnitude + 1 : -magnitude);
}

}  // namespace

std::optional<DecodedAttribute> DecodeSmartAttribute(SmartEntry entry,
                                                     std::optional<std::uint8_t> threshold,
                                                     const AttributeDescriptor& descriptor) {
  const std::uint32_t type = descriptor.type;
  DecodedAttribute attribute;
  if (type == kSmartUnknown || !AssembleValue(entry, ByteSelection(descriptor), attribute)) {
    return std::nullopt;
  }
  const bool counts_sectors = type == kSmartReallocatedSectorsCount ||
                              type == kSmartCurrentPendingSectorCount ||
                              type == kSmartUncorrectableSectorCount;
  if (counts_sectors && LowBits(attribute.value, 32) == 0xFFFFFFFF) return std::nullopt;

  std::uint64_t value = ApplyFormat(FormatOf(descriptor), attribute.value);
  if (FormatOf(descriptor) == kFormatWithCurrentInRaw) attribute.current = value & 0xFF;
  if (counts_sectors) value = LowBits(value, 16);
  attribute.value = ConvertUnit(descriptor.extension, value);

  const bool has_current = attribute.current != kSmartAbsent;
  attribute.type = type;
  attribute.id = entry[0];
  attribute.flags = LittleEndianAt<std::uint16_t>(entry, 1);
  attribute.priority = PriorityOf(descriptor.extension);
  attribute.valueIsCurrent = CountsByCurrent(descriptor, has_current, threshold.value_or(0) != 0);
  if (has_current && threshold) {
    attribute.threshold = *threshold;
    attribute.status = ThresholdStatus(attribute.current, *threshold);
  }
  return attribute;
}

}  // namespace oxu::drives
