// The drives as they were at the last look. Any thread may call; looks come one after the other.
#pragma once

#include <optional>
#include <vector>

#include "platform/threads/critical_section.h"
#include "system_services/drives/service/drive_collector.h"

namespace oxu::drives {

// By descriptors.
struct DriveChanges {
  std::vector<string_t> disconnected;
  std::vector<string_t> connected;
};

class DriveCache {
 public:
  DriveCache(TracerRef tracer, DriveCollector collector) : tracer_(tracer), collector_(collector) {}

  // Both look afresh. When that fails the cache stays as it was.
  result_t ListDrives(vector_t<string_t>& descriptors);
  // The first look finds none.
  DriveChanges FindChanges();

  std::optional<DriveRecord> Find(const string_t& descriptor) const;

 private:
  const TracerRef tracer_;
  const DriveCollector collector_;
  mutable platform::CriticalSection section_;
  std::vector<DriveRecord> drives_;
  bool valid_ = false;
};

}  // namespace oxu::drives
