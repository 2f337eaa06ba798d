// The machine's disks and volumes, as the kernel describes them to every user. No device is opened.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/errors/error.h"

namespace oxu::platform {

enum class StorageBus { kOther, kScsi, kAta, kSerialScsi, kUsb, kNvme };

struct UsbIds {
  std::uint32_t vendor = 0;
  std::uint32_t product = 0;
};

// Texts are the device's own, and may be empty.
struct Disk {
  std::uint32_t number = 0;  // the major device number times 2^20, plus the minor one
  std::string path;
  std::uint64_t size = 0;
  bool fixed = false;
  StorageBus bus = StorageBus::kOther;
  std::string enumerator;  // "SCSI", "USBSTOR", "NVME", "VIRTIO", ...

  std::string vendor;  // these two as SCSI tells them
  std::string product;
  std::string model;
  std::string serial;
  std::string firmware;
  std::optional<UsbIds> usb;

  // Of the disk and of each device above it: the bus, a backslash, and what kind of device it is,
  // as in "PCI\VEN_8086&DEV_9A0B". Nothing else but letters, digits, "_" and "&" is in them. That
  // of a disk which a hypervisor has made up holds "Virtual".
  std::vector<std::string> hardware_ids;
  // The disk's hardware id, with its serial number or else with its place. Makers give one serial
  // number to many devices: see DriveInventory::UniqueId.
  std::string instance_id;
  std::string
      place;         // of its device among those of its bus, which changes when it is plugged again
  std::string port;  // where it is plugged in; the place of what isn't behind USB
};

// What is mounted from a block device, or could be.
struct Volume {
  std::string name;  // a path to its device; by its UUID where the system has such a link
  std::string label;
  std::vector<std::string> mount_points;
  bool read_only = false;
  std::vector<std::uint32_t> disks;  // the numbers of those that it lies on
};

class DriveInventory {
 public:
  // `root` holds "sys", "proc" and "dev": a test may make up a machine of its own.
  explicit DriveInventory(std::string root = "/") : root_(std::move(root)) {}

  // Empty where there is no tree of devices.
  std::vector<Disk> ListDisks() const;
  std::optional<Disk> FindDisk(std::uint32_t number) const;
  // The disk's instance id; with its port where another disk has the same one.
  std::string UniqueId(const Disk& disk) const;
  // From the kernel's partition table, which tells no more than number, path and size.
  Error ListDisksOfPartitionTable(std::vector<Disk>* disks) const;

  Error ListVolumes(std::vector<Volume>* volumes) const;

 private:
  std::string root_;
};

}  // namespace oxu::platform
