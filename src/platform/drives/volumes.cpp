#include <algorithm>
#include <charconv>
#include <map>
#include <set>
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
  std::vector<std::string> points;  // each once, in the order of mounting
  std::set<std::string> known_points;
  bool writable = false;
};

// What is mounted of a volume may be one of its folders or files, put elsewhere a second time. The
// volume has no place there. But a system that lives in a folder of a volume has that as its root,
// and btrfs is mounted by its subvolumes, which its own options name.
bool IsPlaceOfVolume(const std::string& root, const std::string& point, const std::string& type,
                     const std::string& system_options) {
  if (root == "/" || point == "/") return true;
  constexpr std::string_view kSubvolume = "subvol=";
  const std::size_t at = system_options.rfind(kSubvolume);
  if (at == system_options.npos) return type == "btrfs";
  return system_options.substr(at + kSubvolume.size()) == root;
}

// By the kernel's name of the device. A line is: id, parent, device number, root, mount point,
// options, any number of tags, "-", type, source, options of the file system.
std::map<std::string, Mounts> ParseMountTable(const std::string& root, const std::string& table) {
  std::map<std::string, Mounts> mounts;
  std::istringstream lines(table);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream fields(line);
    std::string skipped, number, folder, point, options, type, source, system_options;
    fields >> skipped >> skipped >> number >> folder >> point >> options;
    while (fields >> skipped && skipped != "-") continue;
    if (!(fields >> type >> source >> system_options)) continue;

    std::string device = SysFolder(root + "/sys/dev/block/" + number).name();
    // Some file systems, like btrfs, go by a number of their own.
    if (device.empty() && source.starts_with("/dev/")) {
      device = SysFolder(root + Unescape(source)).name();
    }
    if (device.empty()) continue;
    Mounts& of_device = mounts[device];
    const bool is_place = IsPlaceOfVolume(folder, point, type, system_options);
    point = Unescape(point);
    if (is_place && of_device.known_points.insert(point).second) {
      of_device.points.push_back(point);
    }
    of_device.writable |= options.starts_with("rw") && system_options.starts_with("rw");
  }
  return mounts;
}

// The names of a folder's links, by the devices that they lead to.
using Links = std::map<std::string, std::string>;

Links ReadLinks(const SysFolder& folder) {
  Links links;
  for (const std::string& name : folder.Names()) links.emplace(folder.Child(name).name(), name);
  return links;
}

// Empty where none of the devices has one.
std::string LinkTo(const std::vector<std::string>& devices, const Links& links) {
  for (const std::string& device : devices) {
    if (const auto link = links.find(device); link != links.end()) return link->second;
  }
  return {};
}

// The devices of each btrfs that is in use, by the name of each. No other file system lies on
// several by itself.
std::map<std::string, std::vector<std::string>> ListDevicesTogether(const SysFolder& systems) {
  std::map<std::string, std::vector<std::string>> together;
  for (const std::string& system : systems.Names()) {
    const std::vector<std::string> devices = systems.Child(system).Child("devices").Names();
    for (const std::string& device : devices) together[device] = devices;
  }
  return together;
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
  const Links uuids = ReadLinks(SysFolder(root_ + "/dev/disk/by-uuid"));
  const Links labels = ReadLinks(SysFolder(root_ + "/dev/disk/by-label"));
  const auto together = ListDevicesTogether(SysFolder(root_ + "/sys/fs/btrfs"));

  for (const std::string& name : blocks.Names()) {
    const SysFolder block = blocks.Child(name);
    const auto others = together.find(name);
    const std::vector<std::string> devices =
        others == together.end() ? std::vector{name} : others->second;
    const auto mounted_device = std::ranges::find_if(
        devices, [&](const std::string& device) { return mounts.contains(device); });
    const bool mounted = mounted_device != devices.end();
    if (name != (mounted ? *mounted_device : devices.front())) continue;

    const std::string uuid = LinkTo(devices, uuids);
    if (!mounted) {
      const bool member_of_another = !block.Child("holders").Names().empty();
      if (member_of_another || (uuid.empty() && !block.Has("partition"))) continue;
    }
    Volume& volume = volumes->emplace_back();
    volume.name = uuid.empty() ? "/dev/" + name : "/dev/disk/by-uuid/" + uuid;
    std::ranges::replace(volume.name, '!', '/');
    volume.label = Unescape(LinkTo(devices, labels));
    volume.read_only = block.Number("ro") != 0 || (mounted && !mounts[name].writable);
    if (mounted) volume.mount_points = std::move(mounts[name].points);
    for (const std::string& device : devices) AddDisksBelow(blocks.Child(device), volume.disks);
  }
  return kNoError;
}

}  // namespace oxu::platform
