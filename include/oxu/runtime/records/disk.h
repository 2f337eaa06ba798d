// Where disks, partitions and volumes lie. Sizes and offsets are in bytes.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/record.h>

namespace oxu {

struct PhysicalDiskGeometry {
  std::uint64_t cylinders = 0;
  std::uint32_t tracksPerCylinder = 0;
  std::uint32_t sectorsPerTrack = 0;
  std::uint32_t bytesPerSector = 0;
};
OXU_RECORD(PhysicalDiskGeometry, 0xA263242D, cylinders, tracksPerCylinder, sectorsPerTrack,
           bytesPerSector);

struct DiskPartitionLocation {
  std::uint64_t offset = 0;
  std::uint64_t size = 0;
};
OXU_RECORD(DiskPartitionLocation, 0xB2A50D78, offset, size);

struct LogicalDriveInfo {
  std::uint64_t size = 0;
  std::uint64_t freeSize = 0;
  std::uint32_t bytesPerSector = 0;
  std::uint32_t sectorsPerCluster = 0;
};
OXU_RECORD(LogicalDriveInfo, 0xE29CD1EB, size, freeSize, bytesPerSector, sectorsPerCluster);

}  // namespace oxu
