// Disks, their partitions and the volumes on them, opened for reading their sectors. Disks and
// volumes also have the interfaces of a stream.
#pragma once

#include <cstdint>

#include <oxu/runtime/object.h>
#include <oxu/runtime/records/disk.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

// Leads through a machine's storage: the manager lists or opens disks and volumes, a disk lists
// its partitions, a partition gives its volume, and a volume leads back to a physical disk.
// Because the types refer to one another in a circle, they are declared ahead of the enumerators,
// which need only pointers to them.
struct IDiskIO;
struct IPartition;
struct IVolumeIO;

// The id is a parameter because Item doesn't enter into it: an alias for another item type needs
// an id of its own.
template <iid_t InterfaceId, class Item>
struct IItemEnumerator : Interface<InterfaceId> {
  virtual result_t Reset() = 0;
  virtual result_t GetNext(Item** out) = 0;
  virtual result_t GetCurrent(Item** out) = 0;
};
using IDiskEnumerator = IItemEnumerator<0xAC667D1A, IDiskIO>;
using IPartitionEnumerator = IItemEnumerator<0x9215F5EC, IPartition>;
using IVolumeEnumerator = IItemEnumerator<0xF3C0101D, IVolumeIO>;

struct IDiskIO : Interface<0x9890BE5D> {
  virtual result_t GetType(std::uint32_t* type) = 0;
  virtual result_t GetName(wstring_t* name) = 0;
  virtual result_t GetGeometry(PhysicalDiskGeometry* geometry) = 0;
  virtual result_t IsRemovable(bool* removable) = 0;
  virtual result_t EnumPartitions(IPartitionEnumerator** out) = 0;
};

struct IVolumeIO : Interface<0xBCCF76D2> {
  virtual result_t GetMountPoints(vector_t<wstring_t>* paths) = 0;
  virtual result_t GetDriveInfo(LogicalDriveInfo* info) = 0;
  // Has room for one disk only, whereas mount points come as a list.
  virtual result_t GetPhysicalDisk(IDiskIO** out) = 0;
};

struct IPartition : Interface<0xC37CF79A> {
  virtual result_t GetType(std::uint32_t* type) = 0;
  virtual result_t GetVolume(IVolumeIO** out) = 0;
  virtual result_t GetLocation(DiskPartitionLocation* location) = 0;
  // Partitions can nest, so a full walk repeats this on each partition that
  // IDiskIO::EnumPartitions leads to.
  virtual result_t EnumPartitions(IPartitionEnumerator** out) = 0;
};

struct IDiskManager : Interface<0xBA90AFAD> {
  virtual result_t EnumVolumes(IVolumeEnumerator** out) = 0;
  virtual result_t EnumDisks(IDiskEnumerator** out) = 0;
  // Opens by name without enumerating; IVolumeIO itself has no GetName, unlike IDiskIO.
  virtual result_t OpenVolume(const wstring_t& name, IVolumeIO** out) = 0;
  virtual result_t OpenDisk(const wstring_t& name, IDiskIO** out) = 0;
};

}  // namespace oxu
