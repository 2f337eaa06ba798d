// The disks of the older framework: their proxy, and what opens them.
#pragma once

#include <oxu/legacy/disk_opener.h>

#include "legacy/proxies/io/io_proxy.h"

namespace oxu::vl_oxu {

class VarnelDiskIoProxy : public StreamProxy<IDiskIO, IVolumeIO> {
 public:
  using StreamProxy::StreamProxy;

  result_t GetType(std::uint32_t* type) override;
  result_t GetName(wstring_t*) override { return eNotImplemented; }
  result_t GetGeometry(PhysicalDiskGeometry* geometry) override;
  result_t IsRemovable(bool* removable) override;
  result_t EnumPartitions(IPartitionEnumerator**) override { return eNotImplemented; }

  result_t GetMountPoints(vector_t<wstring_t>*) override { return eNotImplemented; }
  result_t GetDriveInfo(LogicalDriveInfo*) override { return eNotImplemented; }
  result_t GetPhysicalDisk(IDiskIO** out) override;

 private:
  result_t OpenOwnDisk(IDiskOpener& opener, ObjectPtr<IIO>& disk);
};

class VarnelDiskOpener : public ObjectBase, public ImplementsNulling<IDiskOpener> {
 public:
  using ObjectBase::ObjectBase;

  result_t OpenDiskByName(const char16_t* name, std::uint32_t access, IIO** out) override;
  result_t OpenPhysicalDiskByName(const char16_t* name, std::uint32_t access, IIO** out) override;

 private:
  result_t Open(const char16_t* name, std::uint32_t kind, std::uint32_t access, IIO** out);
};

}  // namespace oxu::vl_oxu
