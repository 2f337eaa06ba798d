// Reading the kernel's tree of devices, for the sources of this folder only. Devices come and go
// meanwhile, so what can't be read is simply empty.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace oxu::platform {

class SysFolder {
 public:
  // Links are followed, so that the parents are the real ones.
  explicit SysFolder(const std::filesystem::path& path);

  bool exists() const { return !path_.empty(); }
  const std::filesystem::path& path() const { return path_; }
  std::string name() const { return path_.filename(); }

  SysFolder Child(std::string_view name) const;
  SysFolder Parent() const;
  bool Has(std::string_view name) const;
  // Sorted, the shorter names first: "sdz" before "sdaa".
  std::vector<std::string> Names() const;

  std::string Bytes(std::string_view name) const;
  // Without the blanks around it.
  std::string Text(std::string_view name) const;
  std::uint64_t Number(std::string_view name, int base = 10) const;

  // The bus or class of a device: "pci", "usb", "scsi".
  std::string Subsystem() const { return Child("subsystem").name(); }
  // Of a block device: the major number times 2^20, plus the minor one.
  std::uint32_t DeviceNumber() const;

 private:
  std::filesystem::path path_;
};

std::string WithoutBlanks(std::string_view text);

constexpr std::uint32_t PackDeviceNumber(std::uint32_t major, std::uint32_t minor) {
  return major << 20 | minor;
}

}  // namespace oxu::platform
