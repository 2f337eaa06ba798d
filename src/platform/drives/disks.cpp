#include <algorithm>
#include <cstdio>
#include <sstream>

#include <oxu/runtime/text/ascii.h>

#include "platform/drives/drive_inventory.h"
#include "platform/drives/sys_folder.h"
#include "platform/files/path.h"
#include "platform/files/whole_file.h"

namespace oxu::platform {
namespace {

constexpr std::uint64_t kKernelSectorSize = 512;  // whatever the disk's own is

std::string IdText(std::string text) {
  for (char& ch : text) {
    if (!text::IsLetterOrDigit(ch)) ch = '_';
  }
  return text;
}

std::string UpperIdText(std::string text) {
  std::ranges::transform(text, text.begin(), text::ToUpperAscii);
  return IdText(std::move(text));
}

std::string HexAttribute(const SysFolder& device, std::string_view name) {
  char digits[5];
  std::snprintf(digits, sizeof digits, "%04X",
                static_cast<unsigned>(device.Number(name, 16) & 0xFFFF));
  return digits;
}

// "ata3" and "session1", but not "ata_port".
bool IsNumbered(std::string_view name, std::string_view stem) {
  return name.starts_with(stem) && name.size() > stem.size() && text::IsDigit(name[stem.size()]);
}

// A namespace that several controllers may share hangs below none of them.
SysFolder ControllerOf(const SysFolder& device) {
  if (device.Subsystem() != "nvme-subsystem") return device;
  for (const std::string& name : device.Names()) {
    if (device.Child(name).Subsystem() == "nvme") return device.Child(name);
  }
  return device;
}

// Empty for what only groups devices.
std::string HardwareId(const SysFolder& device, const std::string& subsystem) {
  if (subsystem == "pci") {
    return "PCI\\VEN_" + HexAttribute(device, "vendor") + "&DEV_" + HexAttribute(device, "device");
  }
  if (subsystem == "usb" && device.Has("idVendor")) {
    return "USB\\VID_" + HexAttribute(device, "idVendor") + "&PID_" +
           HexAttribute(device, "idProduct");
  }
  if (subsystem.empty() || subsystem == "usb") return {};
  const std::string driver = device.Child("driver").name();
  return driver.empty() ? driver : UpperIdText(subsystem) + "\\" + IdText(driver);
}

void DescribeScsiDisk(const SysFolder& device, Disk& disk) {
  disk.vendor = device.Text("vendor");
  disk.product = device.Text("model");
  disk.firmware = device.Text("rev");
  const bool names_a_maker = !disk.vendor.empty() && disk.vendor != "ATA";
  disk.model = names_a_maker ? WithoutBlanks(disk.vendor + " " + disk.product) : disk.product;

  constexpr std::size_t kPageHeaderSize = 4;
  const std::string serial_page = device.Bytes("vpd_pg80");
  if (serial_page.size() > kPageHeaderSize) {
    disk.serial = WithoutBlanks(serial_page.substr(kPageHeaderSize));
  }
}

void DescribeOtherDisk(const SysFolder& block, const SysFolder& device, Disk& disk) {
  const auto either = [](std::string first, std::string second) {
    return first.empty() ? second : first;
  };
  disk.model = either(device.Text("model"), device.Text("name"));
  disk.serial = either(device.Text("serial"), block.Text("serial"));
  disk.firmware = either(device.Text("firmware_rev"), device.Text("fwrev"));
  // These have no model but their kind.
  if (device.Subsystem() == "virtio") disk.model = "VirtIO Disk";
  if (device.Subsystem() == "xen") disk.model = "Xen Disk";
  if (device.Text("type") == "SD") disk.fixed = false;
}

// Goes up from the disk's device. Answers whether a hypervisor's bus is on the way.
bool DescribeAttachment(const SysFolder& device, Disk& disk) {
  bool made_up = false;
  for (SysFolder above = device; above.exists() && above.name() != "devices";
       above = above.Parent()) {
    const std::string subsystem = above.Subsystem();
    const std::string name = above.name();
    made_up |= subsystem == "virtio" || subsystem == "xen" || subsystem == "vmbus";
    if (IsNumbered(name, "ata")) disk.bus = StorageBus::kAta;
    if (name.starts_with("end_device-") || IsNumbered(name, "session")) {
      disk.bus = StorageBus::kSerialScsi;
    }
    if (subsystem == "usb" && above.Has("idVendor") && !disk.usb) {
      disk.bus = StorageBus::kUsb;
      disk.enumerator = "USBSTOR";
      disk.port = IdText(above.name());
      disk.usb = {static_cast<std::uint32_t>(above.Number("idVendor", 16)),
                  static_cast<std::uint32_t>(above.Number("idProduct", 16))};
      if (disk.serial.empty()) disk.serial = above.Text("serial");
    }
    if (above.path() == device.path()) continue;
    if (std::string id = HardwareId(above, subsystem); !id.empty()) {
      disk.hardware_ids.push_back(std::move(id));
    }
  }
  return made_up;
}

// What tells apart the disks of one device, which share its serial number.
std::string UnitOf(const SysFolder& block, const SysFolder& device) {
  if (device.Subsystem() == "scsi") return device.name().substr(device.name().rfind(':') + 1);
  return std::to_string(block.Number("nsid"));
}

std::optional<Disk> ReadDisk(const SysFolder& block) {
  const SysFolder device = ControllerOf(block.Child("device"));
  const std::string subsystem = device.Subsystem();
  // Loop, RAM and mapped devices have no device; the boot areas of a card have the card's disk.
  if (!device.exists() || subsystem == "block" || block.Number("hidden") != 0) return {};
  if (IsNumbered(block.name(), "sr") || IsNumbered(block.name(), "fd")) return {};

  Disk disk;
  disk.number = block.DeviceNumber();
  if (disk.number == 0) return {};
  disk.path = "/dev/" + block.name();
  std::ranges::replace(disk.path, '!', '/');
  disk.size = block.Number("size") * kKernelSectorSize;
  disk.fixed = block.Number("removable") == 0;
  disk.enumerator = UpperIdText(subsystem);
  if (subsystem == "scsi") {
    disk.bus = StorageBus::kScsi;
    DescribeScsiDisk(device, disk);
  } else {
    if (subsystem.starts_with("nvme")) disk.bus = StorageBus::kNvme;
    DescribeOtherDisk(block, device, disk);
  }

  disk.place = disk.port = IdText(device.name());
  const bool made_up = DescribeAttachment(device, disk);
  const std::string id =
      disk.enumerator + (made_up ? "\\VirtualDisk_" : "\\Disk_") + IdText(disk.model);
  disk.hardware_ids.insert(disk.hardware_ids.begin(), id);
  disk.instance_id = id + "\\" + IdText(disk.serial.empty() ? device.name() : disk.serial) + "&" +
                     IdText(UnitOf(block, device));
  return disk;
}

SysFolder BlockOf(const std::string& root, std::uint32_t number) {
  return SysFolder(root + "/sys/dev/block/" + std::to_string(number >> 20) + ":" +
                   std::to_string(number & 0xFFFFF));
}

// "sda", "nvme0n1" and "mmcblk0", but not their partitions.
bool NamesWholeDisk(std::string_view name) {
  for (const std::string_view stem : {"sd", "hd", "vd", "xvd"}) {
    if (name.starts_with(stem)) return !text::IsDigit(name.back());
  }
  if (IsNumbered(name, "nvme")) return name.find_first_of("pc") == name.npos;
  return IsNumbered(name, "mmcblk") && std::ranges::all_of(name.substr(6), text::IsDigit);
}

}  // namespace

std::vector<Disk> DriveInventory::ListDisks() const {
  std::vector<Disk> disks;
  const SysFolder blocks(root_ + "/sys/block");
  for (const std::string& name : blocks.Names()) {
    if (std::optional<Disk> disk = ReadDisk(blocks.Child(name))) disks.push_back(std::move(*disk));
  }
  return disks;
}

std::optional<Disk> DriveInventory::FindDisk(std::uint32_t number) const {
  return ReadDisk(BlockOf(root_, number));
}

std::string DriveInventory::UniqueId(const Disk& disk) const {
  constexpr char kSerialPage[] = "device/vpd_pg80";
  const std::string serial = BlockOf(root_, disk.number).Bytes(kSerialPage);
  const SysFolder blocks(root_ + "/sys/block");
  bool taken = false, same_port = false;
  for (const std::string& name : blocks.Names()) {
    // Spares a machine with hundreds of disks the description of each for each.
    const std::string other_serial = blocks.Bytes(name + "/" + kSerialPage);
    if (!serial.empty() && !other_serial.empty() && IdText(serial) != IdText(other_serial))
      continue;
    const std::optional<Disk> other = ReadDisk(blocks.Child(name));
    if (!other || other->number == disk.number || other->instance_id != disk.instance_id) continue;
    taken = true;
    same_port |= other->port == disk.port;
  }
  if (!taken) return disk.instance_id;
  return disk.instance_id + "&" + (same_port ? disk.place : disk.port);
}

Error DriveInventory::ListDisksOfPartitionTable(std::vector<Disk>* disks) const {
  std::string table;
  if (const Error error = ReadWholeFile(WidePath(root_ + "/proc/partitions"), &table)) return error;
  std::istringstream lines(table);
  for (std::string line; std::getline(lines, line);) {
    unsigned major, minor;
    unsigned long long kibibytes;
    char name[64];
    if (std::sscanf(line.c_str(), "%u %u %llu %63s", &major, &minor, &kibibytes, name) != 4 ||
        !NamesWholeDisk(name)) {
      continue;
    }
    Disk& disk = disks->emplace_back();
    disk.number = PackDeviceNumber(major, minor);
    disk.path = std::string("/dev/") + name;
    disk.size = kibibytes * 1024;
  }
  return kNoError;
}

}  // namespace oxu::platform
