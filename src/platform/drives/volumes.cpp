#include <algorithm>
#include <charconv>
#include <map>
#include <sstream>

#include "platform/drives/drive_inventory.h"
#include "platform/drives/sys_folder.h"
#include "platform/files/path.h"
#include "platform/files/whole_file.h"

namespace oxu::platform {
namespace {

// The mount table writes a blank as "\040", the names of links as "\x20".
std::string Unescape(std::string_view text) {
  constexpr std::size_t kEscapeSize = 4;
  std::string plain;
  while (!text.empty()) {
    if (text.size() >= kEscapeSize && text[0] == '\\') {
      const bool hex = text[1] == 'x';
      const char* const end = text.data() + kEscapeSize;
      unsigned char byte = 0;
      if (std::from_chars(text.data() + (hex ? 2 : 1), end, byte, hex ? 16 : 8).ptr == end) {
        plain += static_cast<char>(byte);
        text.remove_prefix(kEscapeSize);
        continue;
      }
    }
    plain += text[0];
    text.remove_prefix(1);
  }
  return plain;
}

struct Mounts {
  std::vector<std::string> points;
  bool writable = false;
};

// By the kernel's name of the device. A line is: id, parent, device number, root, mount point,
// options, any number of tags, "-", type, source, options of the file system.
std::map<std::string, Mounts> ParseMountTable(const std::string& root, const std::string& table) {
  std::map<std::string, Mounts> mounts;
  std::istringstream lines(table);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream fields(line);
    std::string skipped, number, point, options, source, system_options;
    fields >> skipped >> skipped >> number >> skipped >> point >> options;
    while (fields >> skipped && skipped != "-") continue;
    if (!(fields >> skipped >> source >> system_options)) continue;

    std::string device = SysFolder(root + "/sys/dev/block/" + number).name();
    // Some file systems, like btrfs, go by a number of their own.
    if (device.empty() && source.starts_with("/dev/")) {
      device = SysFolder(root + Unescape(source)).name();
    }
    if (device.empty()) continue;
    Mounts& of_device = mounts[device];
    point = Unescape(point);
    if (std::ranges::count(of_device.points, point) == 0) of_device.points.push_back(point);
    of_device.writable |= options.starts_with("rw") && system_options.starts_with("rw");
  }
  return mounts;
}

// The names of a folder's links, by the devices that they lead to.
std::map<std::string, std::string> LinksByDevice(const SysFolder& folder) {
  std::map<std::string, std::string> links;
  for (const std::string& name : folder.Names()) links.emplace(folder.Child(name).name(), name);
  return links;
}

// The kernel lets no device lie on itself.
void AddDisksBelow(const SysFolder& block, std::vector<std::uint32_t>& disks) {
  const SysFolder whole = block.Has("partition") ? block.Parent() : block;
  const SysFolder members = whole.Child("slaves");
  const std::vector<std::string> names = members.Names();
  for (const std::string& name : names) AddDisksBelow(members.Child(name), disks);
  const std::uint32_t number = whole.DeviceNumber();
  if (names.empty() && std::ranges::count(disks, number) == 0) disks.push_back(number);
}

}  // namespace

Error DriveInventory::ListVolumes(std::vector<Volume>* volumes) const {
  std::string table;
  if (const Error error = ReadWholeFile(WidePath(root_ + "/proc/self/mountinfo"), &table)) {
    return error;
  }
  const SysFolder blocks(root_ + "/sys/class/block");
  if (!blocks.exists()) return kPathNotFound;
  auto mounts = ParseMountTable(root_, table);
  auto uuids = LinksByDevice(SysFolder(root_ + "/dev/disk/by-uuid"));
  auto labels = LinksByDevice(SysFolder(root_ + "/dev/disk/by-label"));

  for (const std::string& name : blocks.Names()) {
    const SysFolder block = blocks.Child(name);
    const bool mounted = mounts.contains(name);
    const bool has_uuid = uuids.contains(name);
    if (!mounted) {
      const bool member_of_another = !block.Child("holders").Names().empty();
      if (member_of_another || !(has_uuid || block.Has("partition"))) continue;
    }
    Volume& volume = volumes->emplace_back();
    volume.name = has_uuid ? "/dev/disk/by-uuid/" + uuids[name] : "/dev/" + name;
    std::ranges::replace(volume.name, '!', '/');
    volume.label = Unescape(labels[name]);
    volume.read_only = block.Number("ro") != 0 || (mounted && !mounts[name].writable);
    volume.mount_points = std::move(mounts[name].points);
    AddDisksBelow(block, volume.disks);
  }
  return kNoError;
}

}  // namespace oxu::platform
