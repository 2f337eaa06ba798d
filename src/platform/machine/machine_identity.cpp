#include "platform/machine/machine_identity.h"

#include <fcntl.h>
#include <net/if_arp.h>
#include <netdb.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <limits>
#include <vector>

#include "platform/errors/native_error.h"
#include "platform/files/path.h"
#include "platform/files/whole_file.h"
#include "platform/process/computer_name.h"

namespace oxu::platform {
namespace {

namespace fs = std::filesystem;

Error ReadAttribute(const fs::path& path, std::string* value) {
  const Error error = ReadWholeFile(WidePath(path.native()), value);
  if (value->ends_with('\n')) value->pop_back();
  return error == kPathNotFound ? kFileNotFound : error;
}

// 0 when there is none.
long ReadNumber(const fs::path& path) {
  std::string text;
  return ReadAttribute(path, &text) ? 0 : std::atol(text.c_str());
}

std::vector<fs::path> ListSorted(const fs::path& folder, std::error_code& error) {
  std::vector<fs::path> entries;
  for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
    entries.push_back(at->path());
  }
  std::sort(entries.begin(), entries.end());
  return entries;
}

// File systems that can span disks give their files device numbers of their own. Then the mount
// table names the device.
dev_t DeviceOf(const struct statx& file) {
  const dev_t own = makedev(file.stx_dev_major, file.stx_dev_minor);
  if (file.stx_dev_major != 0 || !(file.stx_mask & STATX_MNT_ID)) return own;
  std::ifstream table("/proc/self/mountinfo");
  const std::string id = std::to_string(file.stx_mnt_id) + ' ';
  for (std::string line; std::getline(table, line);) {
    const std::size_t source = line.find(" /dev/", line.find(" - "));
    if (!line.starts_with(id) || source == line.npos) continue;
    const std::string name = line.substr(source + 1, line.find(' ', source + 1) - source - 1);
    struct stat device;
    if (stat(name.c_str(), &device) == 0 && S_ISBLK(device.st_mode)) return device.st_rdev;
  }
  return own;
}

}  // namespace

std::string FullComputerName() {
  std::string name = ComputerName();
  if (name.empty() || name.find('.') != name.npos) return name;
  addrinfo wanted{}, *found;
  wanted.ai_flags = AI_CANONNAME;
  if (getaddrinfo(name.c_str(), nullptr, &wanted, &found) != 0) return name;
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(found, freeaddrinfo);
  // Not "localhost", of which a hosts file may make the name an alias.
  const std::string full = found->ai_canonname ? found->ai_canonname : "";
  return full.starts_with(name + '.') ? full : name;
}

Error MachineIdentity::ReadFirmwareValue(std::string_view name, std::string* value) const {
  return ReadAttribute(sysfs_ / "class/dmi/id" / name, value);
}

Error MachineIdentity::GetFirstAdapterAddress(std::array<std::uint8_t, 6>* address) const {
  constexpr long kNone = std::numeric_limits<long>::max();
  std::error_code error;
  long first = kNone;
  for (const fs::path& adapter : ListSorted(sysfs_ / "class/net", error)) {
    const long index = ReadNumber(adapter / "ifindex");
    if (index >= first || ReadNumber(adapter / "type") == ARPHRD_LOOPBACK) continue;
    std::string text;
    std::array<std::uint8_t, 6> a;
    if (ReadAttribute(adapter / "address", &text) || text.size() != a.size() * 3 - 1 ||
        std::sscanf(text.c_str(), "%hhx:%hhx:%hhx:%hhx:%hhx:%hhx", &a[0], &a[1], &a[2], &a[3],
                    &a[4], &a[5]) != 6) {
      continue;
    }
    first = index;
    *address = a;
  }
  if (error) return TranslateErrno(error.value());
  return first == kNone ? kFileNotFound : kNoError;
}

Error MachineIdentity::FindFixedDisk(std::u16string_view path, fs::path* disk) const {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  struct statx file;
  if (statx(AT_FDCWD, native.c_str(), 0, STATX_MNT_ID, &file) != 0) {
    return TranslatePathErrno(errno, native.c_str());
  }
  const dev_t number = DeviceOf(file);
  fs::path device =
      sysfs_ / "dev/block" / (std::to_string(major(number)) + ':' + std::to_string(minor(number)));

  // Volumes may lie on volumes: an encrypted one on a logical one on an array.
  constexpr int kMostLayers = 16;
  std::error_code error;
  for (int layer = 0; layer < kMostLayers; ++layer) {
    device = fs::canonical(device, error);
    if (error) return kNotSupported;
    if (fs::exists(device / "partition", error)) device = device.parent_path();
    const std::vector<fs::path> below = ListSorted(device / "slaves", error);
    if (below.empty()) break;
    device = below.front();
  }
  if (!fs::exists(device / "device", error) || ReadNumber(device / "removable") != 0) {
    return kNotSupported;
  }
  *disk = device;
  return kNoError;
}

Error MachineIdentity::ReadDiskSerial(const fs::path& disk, std::string* serial) const {
  constexpr struct {
    const char* name;
    std::size_t header;
  } kSources[] = {
      {"serial", 0}, {"device/serial", 0}, {"device/vpd_pg80", 4}, {"wwid", 0}, {"device/wwid", 0}};
  Error failure = kFileNotFound;
  for (const auto& source : kSources) {
    const Error error = ReadAttribute(disk / source.name, serial);
    if (!error && serial->size() > source.header) {
      serial->erase(0, source.header);
      return kNoError;
    }
    if (error == kAccessDenied) failure = error;
  }
  // Many disks behind USB know none, but their bridge does.
  std::error_code error;
  for (fs::path above = fs::canonical(disk / "device", error); above.has_relative_path();
       above = above.parent_path()) {
    if (fs::exists(above / "idVendor", error)) return ReadAttribute(above / "serial", serial);
  }
  return failure;
}

}  // namespace oxu::platform
