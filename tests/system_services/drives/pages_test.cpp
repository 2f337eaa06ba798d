/*
 * Checks how raw drive pages become names, capacities, attributes and a health percentage. Pages
 * come from the builders in drive_pages.h or are patched byte by byte, so no drive or service is
 * needed. The health tests go through a DriveRecord that holds the knowledge about the model;
 * judging reads that knowledge and writes health and flags back into the record. Most expectations
 * are tables whose neighbouring rows differ in the one thing that matters.
 */
#include <gtest/gtest.h>

#include "drive_pages.h"
#include "system_services/drives/pages/identify_data.h"
#include "system_services/drives/pages/smart_attribute.h"
#include "system_services/drives/pages/smart_pages.h"

namespace oxu::drives {
namespace {

// The number of the read mode starts at bit 44.
constexpr std::uint64_t Format(std::uint64_t number) { return number << 44; }
// With this bit, the low digits of the read mode pick single bytes of the entry.
constexpr std::uint64_t kOwnSelection = std::uint64_t{1} << 63;

TEST(IdentifyData, NamesTheDriveEvenWithAWrongChecksumAndSignature) {
  DrivePage page = AtaIdentify("  Some Disk", " S123");
  DriveRecord sound, odd;
  ASSERT_TRUE(CheckIdentifyData(sound, page, nullptr));
  EXPECT_EQ(sound.descriptor, "Some DiskS123");
  EXPECT_EQ(sound.data.firmware, "FW01");
  EXPECT_EQ(sound.data.flags, 0u);

  // Spoils both the signature and the checksum, which was computed with 0xA5 in place. The name
  // must still be accepted, with the oddities noted in the flags.
  page[510] = 0;
  PutNumber(page, 2 * 83, 2, 0x4000);
  PutNumber(page, 2 * 87, 2, 0x4000);
  ASSERT_TRUE(CheckIdentifyData(odd, page, nullptr));
  EXPECT_EQ(odd.data.flags, 0x8u | 0x10 | 0x40 | 0x80);
}

TEST(IdentifyData, RefusesWhatIsNoName) {
  // The literal with 0x7F is split because a hexadecimal escape would otherwise swallow the 23
  // after it.
  for (const DrivePage& page : {AtaIdentify("", "S123"), AtaIdentify("A B", "S123"),
                                AtaIdentify("Disk",
                                            "S1\x7F"
                                            "23"),
                                DrivePage{}}) {
    DriveRecord record;
    EXPECT_FALSE(CheckIdentifyData(record, page, nullptr));
    EXPECT_TRUE(record.data.flags & kDriveInvalidModelOrSerial);
  }
}

TEST(IdentifyData, TellsTheTypeByTheRotation) {
  // A rate of 1 means no rotation. 0x400 lies just below the lowest valid speed and 0xFFFF is
  // reserved, so both leave the type unknown.
  for (const auto& [rate, type] : {std::pair(1, 2u), {0x400, 0u}, {7200, 1u}, {0xFFFF, 0u}}) {
    DriveRecord record;
    CheckIdentifyData(record, AtaIdentify("Disk", "S123", rate), nullptr);
    EXPECT_EQ(record.data.driveType, type) << rate;
  }
}

TEST(IdentifyData, Capacity) {
  DrivePage page{};
  PutNumber(page, 2 * 60, 4, 1000);
  PutNumber(page, 2 * 100, 8, 0x100000000);
  // Both sector counts are filled in, but without bit 9 of word 49 there is no LBA and neither
  // counts.
  EXPECT_EQ(GetAtaCapacity(page), 0u);
  PutNumber(page, 2 * 49, 2, 1 << 9);
  EXPECT_EQ(GetAtaCapacity(page), 512'000u);
  // Bit 10 of word 83 makes the 48-bit count valid; 0x4000 marks the word itself as valid.
  PutNumber(page, 2 * 83, 2, 0x4000 | 1 << 10);
  EXPECT_EQ(GetAtaCapacity(page), 0x100000000u * 512);
  PutNumber(page, 2 * 100, 8, 125);
  // Here the 48-bit count is the smaller, 125 against 1000, and the larger capacity is taken: 1000
  // * 512.
  EXPECT_EQ(GetAtaCapacity(page), 512'000u);
  PutNumber(page, 2 * 106, 2, 0x4000 | 1 << 12);
  // The sector size is given in 16-bit words, so 2048 means 4096 bytes. It must not be applied to
  // the old count, which would give 4,096,000.
  PutNumber(page, 2 * 117, 4, 2048);
  EXPECT_EQ(GetAtaCapacity(page), 125u * 4096);

  NvmeIdentifyPage name_space{100};
  // The low digit of byte 26 selects format 1, whose descriptor starts at 128 + 4. Its size is a
  // power of two: 100 * 2^12 is 409,600. An exponent of 200 can't be shifted by and gives 0.
  name_space[26] = 0x11, name_space[134] = 12;
  EXPECT_EQ(GetNvmeCapacity(name_space), 409'600u);
  name_space[134] = 200;
  EXPECT_EQ(GetNvmeCapacity(name_space), 0u);
}

TEST(SmartAttribute, IsDecodedByItsDescriptor) {
  // The raw value starts at byte 5, lowest byte first. Its first two bytes, 10 0E, make 3600,
  // which keeps the divisions easy to follow.
  constexpr std::uint8_t kEntry[12] = {9, 0, 0, 0xC0, 0xB0, 0x10, 0x0E, 3, 4, 5, 6, 7};
  constexpr std::uint64_t kRaw = 0x060504030E10;
  // Format 7 reads eight bytes from byte 3 on, over the current value, which is then absent.
  // Extension 4 << 3 counts down from 100: 16 gives 84, and 3600 stops at 0. In the own selection
  // 0xC75 the lowest digit is the highest byte: byte 5 is 0x10, byte 7 is 0x03, and index 12, just
  // past the entry, is 0.
  const struct {
    std::uint64_t read_mode;
    std::optional<std::uint64_t> value;
    std::uint32_t extension = 0;
    std::uint32_t current = 0xC0;
  } cases[] = {
      {Format(1), 0x10},
      {Format(2), 3600},
      {Format(3), kRaw},
      {Format(5), 0x07060504030E10},
      {Format(7), 0x060504030E10B0C0, 0, kSmartAbsent},
      {Format(11), 0x030E10},
      {Format(12), 0x060504},
      {Format(13), 0x070605},
      {Format(14), kRaw / 3600},
      {Format(15), 0x04030E10 / 60},
      {Format(16), kRaw / 120},
      {Format(17), 0x04030E10},
      {Format(19), 360},
      {Format(20), kRaw / 6},
      {Format(21), kRaw, 0, 0x10},
      {Format(2), 3, 1 << 3},
      {Format(2), 112, 2 << 3},
      {Format(1), 84, 4 << 3},
      {Format(2), 0, 4 << 3},
      {kOwnSelection | 0xC75, 0x100300},
      {kOwnSelection | 0x505, std::nullopt},
      {kOwnSelection | 0xD, std::nullopt},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    const auto decoded =
        DecodeSmartAttribute(kEntry, 1, {kSmartPowerOnHours, test.extension, test.read_mode});
    ASSERT_EQ(decoded.has_value(), test.value.has_value());
    if (!decoded) continue;
    EXPECT_EQ(decoded->value, *test.value);
    EXPECT_EQ(decoded->current, test.current);
    EXPECT_EQ(decoded->threshold, test.current == kSmartAbsent ? kSmartAbsent : 1);
  }
}

TEST(SmartAttribute, StandsToItsThreshold) {
  // Equality already counts as failed. With a threshold of 10, a value of 37 is still good and 36
  // is a warning.
  for (const auto& [current, threshold, status] : std::initializer_list<std::array<unsigned, 3>>{
           {0, 0, 0}, {100, 100, 3}, {101, 100, 1}, {37, 10, 1}, {36, 10, 2}, {10, 10, 3}}) {
    EXPECT_EQ(ThresholdStatus(current, threshold), status) << current << " " << threshold;
  }
}

DriveRecord DriveOfType(DriveType type) {
  DriveRecord record;
  record.data.driveType = type;
  record.match = BuiltInKnowledge(type);
  return record;
}

// The thresholds are passed by pointer into a local, so the result must not refer to them.
SmartInformation Judge(DriveRecord& record, const std::vector<Attribute>& attributes) {
  const SmartPages pages = AtaSmart(attributes);
  return ProcessSmartData(record, pages.attributes, &pages.thresholds, nullptr);
}

TEST(Health, OfAtaDrives) {
  constexpr DriveType kDisk = kDriveTypeHardDisk, kSolid = kDriveTypeSolidState;
  // A formula item is type, limit, weight. With 5 bad sectors, 5 * -0.1 takes off half and leaves
  // 50; a current value of 150 at 0.01 gives 1.5, which is over one, so it is dropped and flagged.
  // A value at its threshold is fatal just for a pre-failure attribute, and not for temperature.
  const struct {
    const char* what;
    DriveType type;
    std::vector<Attribute> attributes;
    std::uint32_t health;
    std::vector<HealthFormulaItem> formula = {};
    std::uint64_t flags = 0;
  } cases[] = {
      {"nothing known", kDisk, {{250, 1}}, 100},
      {"bad sectors", kDisk, {{5, 10}, {197, 50}}, 63},
      {"down to the limit", kDisk, {{5, 5000}}, 30},
      {"solid state takes more", kSolid, {{5, 100}}, 95},
      {"a counter that isn't kept", kDisk, {{5, 0xFFFFFFFF}}, 100},
      {"failure foretold", kDisk, {{1, 0, 20, 25, true}}, 0, {{kSmartDiskShift, 0, -1}}},
      {"merely old", kDisk, {{1, 0, 20, 25}}, 100},
      {"merely hot", kDisk, {{194, 70, 20, 25, true}}, 100},
      {"spare before wear", kSolid, {{177, 0, 70}, {232, 0, 90}, {5, 500}}, 90},
      {"no percentage", kSolid, {{232, 0, 150}, {233, 0, 80}}, 80, {}, kDrivePercentageSkipped},
      {"reserve with a threshold", kSolid, {{179, 5, 60}, {180, 5, 70, 10}}, 70},
      {"the model's formula", kSolid, {{232, 0, 90}, {5, 5}}, 50, {{3, 0, -0.1}}},
      {"out of range", kSolid, {{232, 0, 150}}, 100, {{24, 0, 0.01}}, kDriveMultiplierOutOfRange},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    DriveRecord record = DriveOfType(test.type);
    record.match.formula = test.formula;
    EXPECT_EQ(*Judge(record, test.attributes).health, test.health);
    EXPECT_EQ(record.data.health, test.health);
    EXPECT_EQ(record.data.flags, kDriveAttributesRead | kDriveThresholdsRead | test.flags);
    EXPECT_EQ(record.data.attributes.size(), test.attributes.size());
  }
}

TEST(Health, KeepsOneAttributeOfEachType) {
  DriveRecord record = DriveOfType(kDriveTypeHardDisk);
  // The low byte is the temperature, 0x2C or 44; the upper bytes must not leak into it.
  EXPECT_EQ(Judge(record, {{190, 0x1405002C}}).temperature->value, 44u);
  record.match.descriptors[231] = {kSmartTemperature, 0, Format(18)};
  // Three entries claim to be the temperature. Number 194 wins with 45, though it is neither
  // first, last nor highest.
  const SmartInformation smart = Judge(record, {{190, 30}, {197, 1}, {194, 0x1405002D}, {231, 60}});
  ASSERT_EQ(smart.attributes.size(), 2u);
  EXPECT_EQ(smart.attributes[0].status, kSmartWarning);
  EXPECT_EQ(smart.temperature->value, 45u);
  EXPECT_EQ(smart.temperature->status, kSmartWarning);
}

TEST(Health, OfNvmeDrives) {
  DriveRecord record;
  const SmartInformation smart = ProcessNvmeLog(record, NvmeLog(3, 273 + 50), nullptr);
  std::vector<std::array<std::uint64_t, 3>> told;
  for (const auto& each : smart.attributes) told.push_back({each.type, each.value, each.status});
  // Type, value and status. Data units become GiB: 9,511,859 * 512,000 / 2^30 is 4535, cut down. 3
  // percent used leaves 97.
  EXPECT_EQ(told, (decltype(told){{20, 97, 0},
                                  {11, 50, 3},
                                  {5, 2401, 0},
                                  {7, 266, 0},
                                  {19, 4535, 0},
                                  {18, 3706, 0},
                                  {24, 30, 2}}));
  EXPECT_EQ(*smart.health, 97u);
  EXPECT_EQ(*smart.powerCycleCount, 266u);

  // Wear may exceed 100 percent and then counts as 0 health. A temperature of 0 kelvin means that
  // none is reported.
  const SmartInformation worn = ProcessNvmeLog(record, NvmeLog(120, 0), nullptr);
  EXPECT_EQ(*worn.health, 0u);
  EXPECT_FALSE(worn.temperature);

  DrivePage log = NvmeLog(3, 0);
  log[0] = 0x02;  // too hot
  EXPECT_EQ(*ProcessNvmeLog(record, log, nullptr).health, 97u);
  // The added bit 0x10 is a real failure and sets health to 0, while the heat bit alone didn't.
  // The wear attribute still says 97.
  log[0] = 0x12;
  const SmartInformation failed = ProcessNvmeLog(record, log, nullptr);
  EXPECT_EQ(*failed.health, 0u);
  EXPECT_EQ(failed.attributes[0].value, 97u);
}

}  // namespace
}  // namespace oxu::drives
