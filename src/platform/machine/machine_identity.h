// What tells this machine from others.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "platform/errors/error.h"

namespace oxu::platform {

// With its DNS domain, for which a name service may be asked. The bare name when none knows it.
std::string FullComputerName();

// What the machine doesn't have is kFileNotFound. Texts come without the end of their line.
class MachineIdentity {
 public:
  // A test gives it a folder of its own in place of the system's.
  explicit MachineIdentity(std::filesystem::path sysfs = "/sys") : sysfs_(std::move(sysfs)) {}

  // "board_name", "board_serial", "product_uuid"; the last two are for root only.
  Error ReadFirmwareValue(std::string_view name, std::string* value) const;

  // Of the adapter with the lowest index that is no loopback and has an address of six bytes.
  Error GetFirstAdapterAddress(std::array<std::uint8_t, 6>* address) const;

  // The disk that holds a path, or the first of several. kNotSupported for a file system that is
  // on no disk, or on a removable one.
  Error FindFixedDisk(std::u16string_view path, std::filesystem::path* disk) const;
  Error ReadDiskSerial(const std::filesystem::path& disk, std::string* serial) const;

 private:
  std::filesystem::path sysfs_;
};

}  // namespace oxu::platform
