#include "system_services/drives/service/drive_cache.h"

#include <algorithm>

#include "oxu/runtime/sync/guards.h"
#include "system_services/drives/pages/drive_trace.h"

namespace oxu::drives {
namespace {

const DriveRecord* FindDrive(const std::vector<DriveRecord>& drives, const string_t& descriptor) {
  const auto found = std::ranges::find(drives, descriptor, &DriveRecord::descriptor);
  return found == drives.end() ? nullptr : &*found;
}

std::vector<string_t> OnlyIn(const std::vector<DriveRecord>& drives,
                             const std::vector<DriveRecord>& others) {
  std::vector<string_t> descriptors;
  for (const DriveRecord& drive : drives) {
    if (!FindDrive(others, drive.descriptor)) descriptors.push_back(drive.descriptor);
  }
  return descriptors;
}

}  // namespace

result_t DriveCache::ListDrives(vector_t<string_t>& descriptors) {
  const CriticalSectionGuard guard(section_);
  std::vector<DriveRecord> found;
  if (const result_t result = collector_.CollectDrives(found); Failed(result)) return result;
  drives_ = std::move(found);
  valid_ = true;
  for (const DriveRecord& drive : drives_) {
    DriveTrace(tracer_, kTraceInfo) << drive.system.number << ": devicePath: " << drive.system.path
                                    << ", driveDescriptor: " << drive.descriptor;
    descriptors.push_back(drive.descriptor);
  }
  return sOk;
}

DriveChanges DriveCache::FindChanges() {
  const CriticalSectionGuard guard(section_);
  std::vector<DriveRecord> found;
  DriveChanges changes;
  if (Failed(collector_.CollectDrives(found))) return changes;
  if (valid_) changes = {OnlyIn(drives_, found), OnlyIn(found, drives_)};
  drives_ = std::move(found);
  valid_ = true;
  return changes;
}

std::optional<DriveRecord> DriveCache::Find(const string_t& descriptor) const {
  const CriticalSectionGuard guard(section_);
  const DriveRecord* const drive = FindDrive(drives_, descriptor);
  return drive ? std::optional(*drive) : std::nullopt;
}

}  // namespace oxu::drives
