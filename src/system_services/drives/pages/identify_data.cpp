#include "system_services/drives/pages/identify_data.h"

#include <string>
#include <utility>

#include <oxu/runtime/text/ascii.h>

#include "system_services/drives/pages/drive_trace.h"
#include "system_services/drives/pages/page_bytes.h"

namespace oxu::drives {
namespace {

constexpr bool IsGraphic(char ch) { return ch >= 0x21 && ch <= 0x7E; }

template <class IsPadding>
string_t Trimmed(std::string_view text, IsPadding is_padding) {
  return string_t(text::TrimEnd(text::TrimStart(text, text::IsSpace), is_padding));
}

std::string_view TextAt(PageBytes page, std::size_t offset, std::size_t length) {
  return {reinterpret_cast<const char*>(page.data()) + offset, length};
}

// A number that begins at a word of the ATA page.
template <class Number = std::uint16_t>
Number AtWord(const DrivePage& identify, std::size_t word) {
  return LittleEndianAt<Number>(identify, 2 * word);
}

bool IsValidWord(const DrivePage& identify, std::size_t word) {
  return AtWord(identify, word) >> 14 == 1;
}

DriveType TypeOfRotationRate(std::uint16_t rate) {
  if (rate == 1) return kDriveTypeSolidState;
  return rate >= 0x0401 && rate <= 0xFFFE ? kDriveTypeHardDisk : kDriveTypeUnknown;
}

}  // namespace

bool CheckIdentifyData(DriveRecord& record, const DrivePage& identify, TracerRef tracer) {
  DriveData& data = record.data;
  const auto flag_if = [&](bool condition, DriveDataFlags flag, const char* text) {
    if (!condition) return;
    DriveTrace(tracer, kTraceWarning) << text;
    data.flags |= flag;
  };
  const auto is_valid = [&](const char* name, const string_t& text) {
    if (IsValidAtaString(text)) return true;
    DriveTrace(tracer, kTraceError) << "IdentifyDevice have wrong " << name << ": " << text;
    data.flags |= kDriveInvalidModelOrSerial;
    return false;
  };

  flag_if(!HasValidChecksum(identify), kDriveWrongIdentifyChecksum,
          "IdentifyDevice have wrong CheckSum");
  flag_if(identify[510] != 0xA5, kDriveWrongIdentifySignature,
          "IdentifyDevice have wrong Signature");

  string_t model = SwapAndTrimAtaString(TextAt(identify, 54, 40));
  string_t serial = SwapAndTrimAtaString(TextAt(identify, 20, 20));
  if (!is_valid("Model", model) || !is_valid("SerialNumber", serial)) return false;
  data.model = std::move(model);
  data.serial = std::move(serial);
  data.firmware = SwapAndTrimAtaString(TextAt(identify, 46, 8));
  data.size = record.system.size != 0 ? record.system.size : GetAtaCapacity(identify);
  data.driveType = TypeOfRotationRate(AtWord(identify, 217));

  flag_if(IsValidWord(identify, 83) && !(AtWord(identify, 82) & 1), kDriveSmartUnsupported,
          "Smart Unsupported");
  flag_if(IsValidWord(identify, 87) && !(AtWord(identify, 85) & 1), kDriveSmartDisabled,
          "Smart Disabled");
  return CreateDescriptorId(record, tracer);
}

std::uint64_t GetAtaCapacity(const DrivePage& identify) {
  const auto has = [&](std::size_t word, int bit) { return AtWord(identify, word) >> bit & 1; };
  const bool has_lba = has(49, 9);
  const bool has_lba48 = IsValidWord(identify, 83) && has(83, 10);
  const bool has_long_sectors = IsValidWord(identify, 106) && has(106, 12);
  if (!has_lba) return 0;

  const std::uint64_t short_count = AtWord<std::uint32_t>(identify, 60);
  const std::uint64_t long_count = has_lba48 ? AtWord<std::uint64_t>(identify, 100) : 0;
  const std::uint64_t sector_size =
      has_long_sectors ? std::uint64_t{2} * AtWord<std::uint32_t>(identify, 117) : 512;
  const bool short_holds = long_count < short_count && (long_count == 0 || sector_size <= 512);
  return (short_holds ? short_count : long_count) * sector_size;
}

void ReadNvmeController(DriveRecord& record, const NvmeIdentifyPage& controller) {
  DriveData& data = record.data;
  if (LittleEndianAt<std::uint32_t>(controller, 516) > 1) data.flags |= kDriveSeveralNamespaces;
  data.model = TrimAtaString(TextAt(controller, 24, 40));
  data.serial = TrimAtaString(TextAt(controller, 4, 20));
  data.firmware = TrimAtaString(TextAt(controller, 64, 8));
  data.driveType = kDriveTypeSolidState;

  const auto read_limit = [&](std::size_t offset, std::uint16_t& celsius) {
    const auto kelvin = LittleEndianAt<std::uint16_t>(controller, offset);
    if (kelvin > 273) celsius = static_cast<std::uint16_t>(kelvin - 273);
  };
  read_limit(266, record.temperatureWarning);
  read_limit(268, record.temperatureDanger);
}

std::uint64_t GetNvmeCapacity(const NvmeIdentifyPage& name_space) {
  const auto blocks = LittleEndianAt<std::uint64_t>(name_space, 0);
  const std::size_t format = name_space[26] & 0x0F;
  const int exponent = name_space[128 + 4 * format + 2];
  return exponent < 64 && blocks <= ~std::uint64_t{0} >> exponent ? blocks << exponent : 0;
}

bool CreateDescriptorId(DriveRecord& record, TracerRef tracer) {
  const DriveData& data = record.data;
  if (data.model.empty()) {
    DriveTrace(tracer, kTraceError) << "CreateDescriptorId failed: model name is empty";
    return false;
  }
  if (data.serial.empty()) {
    DriveTrace(tracer, kTraceError)
        << "CreateDescriptorId for drive: " << data.model << " failed : serial is empty";
    return false;
  }
  record.descriptor = data.model + data.serial;
  return true;
}

bool IsValidAtaString(std::string_view text) {
  int counted = 0;
  for (const char ch : text.substr(0, text.find('\0'))) {
    if (ch == ' ' || ch == '\t') continue;
    if (!IsGraphic(ch)) return false;
    ++counted;
  }
  return counted > 2;
}

string_t TrimAtaString(std::string_view text) {
  return Trimmed(text, [](char ch) { return !IsGraphic(ch); });
}

string_t SwapAndTrimAtaString(std::string_view text) {
  std::string swapped(text);
  for (std::size_t at = 0; at + 1 < swapped.size(); at += 2)
    std::swap(swapped[at], swapped[at + 1]);
  return Trimmed(swapped, [](char ch) { return text::IsSpace(ch) || ch == '\0'; });
}

}  // namespace oxu::drives
