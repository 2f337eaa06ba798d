#include "system_services/drives/service/drive_cache.h"

#include <algorithm>
#include <iterator>
#include <ranges>

#include "oxu/runtime/sync/guards.h"
#include "system_services/drives/pages/drive_trace.h"

namespace oxu::drives {
namespace {

std::vector<string_t> DescriptorsOf(const std::vector<DriveRecord>& drives) {
  std::vector<string_t> descriptors;
  for (const DriveRecord& drive : drives) descriptors.push_back(drive.descriptor);
  return descriptors;
}

std::vector<string_t> OnlyIn(const std::vector<string_t>& descriptors,
                             const std::vector<string_t>& others) {
  std::vector<string_t> rest;
  std::ranges::copy_if(descriptors, std::back_inserter(rest), [&](const string_t& descriptor) {
    return std::ranges::count(others, descriptor) == 0;
  });
  return rest;
}

bool IsSameDrive(const DriveRecord& a, const DriveRecord& b) {
  if (a.system.number != b.system.number || a.interface != b.interface ||
      a.data.model != b.data.model || a.data.serial != b.data.serial) {
    return false;
  }
  // The system adds the port to its id only while another drive has the same one.
  return a.interface != kDriveInterfaceCommon || a.descriptor.starts_with(b.descriptor) ||
         b.descriptor.starts_with(a.descriptor);
}

}  // namespace

result_t DriveCache::ListDrives(vector_t<string_t>& descriptors) {
  const CriticalSectionGuard guard(section_);
  if (const result_t result = Look(); Failed(result)) return result;
  for (const DriveRecord& drive : drives_) {
    DriveTrace(tracer_, kTraceInfo) << drive.system.number << ": devicePath: " << drive.system.path
                                    << ", driveDescriptor: " << drive.descriptor;
    descriptors.push_back(drive.descriptor);
  }
  return sOk;
}

DriveChanges DriveCache::FindChanges() {
  const CriticalSectionGuard guard(section_);
  if (Failed(Look())) return {};
  std::vector<string_t> present = DescriptorsOf(drives_);
  DriveChanges changes{OnlyIn(*announced_, present), OnlyIn(present, *announced_)};
  announced_ = std::move(present);
  return changes;
}

void DriveCache::ExpectChanges() {
  const CriticalSectionGuard guard(section_);
  if (!announced_) Look();
}

result_t DriveCache::Look() {
  std::vector<DriveRecord> found;
  if (const result_t result = collector_.CollectDrives(found); Failed(result)) return result;
  TellApart(found);
  drives_ = std::move(found);
  if (!announced_) announced_ = DescriptorsOf(drives_);
  return sOk;
}

// Some makers give all their drives one serial number. A drive keeps the descriptor that it has,
// and one that comes later goes by the system's id when its own is taken.
void DriveCache::TellApart(std::vector<DriveRecord>& found) const {
  std::vector<DriveRecord*> new_ones;
  for (DriveRecord& drive : found) {
    const auto known = std::ranges::find_if(
        drives_, [&](const DriveRecord& other) { return IsSameDrive(drive, other); });
    if (known == drives_.end()) {
      new_ones.push_back(&drive);
    } else {
      drive.descriptor = known->descriptor;
    }
  }
  // From the last on, so that the first may keep its own.
  for (DriveRecord* const drive : new_ones | std::views::reverse) {
    if (std::ranges::count(found, drive->descriptor, &DriveRecord::descriptor) > 1) {
      drive->descriptor = collector_.GetDeviceId(drive->system);
    }
  }
}

std::optional<DriveRecord> DriveCache::Find(const string_t& descriptor) const {
  const CriticalSectionGuard guard(section_);
  const auto found = std::ranges::find(drives_, descriptor, &DriveRecord::descriptor);
  return found == drives_.end() ? std::nullopt : std::optional(*found);
}

}  // namespace oxu::drives
