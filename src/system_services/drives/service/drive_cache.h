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
  // What differs from the last call, whoever has listed the drives meanwhile; at first, from the
  // first look of all.
  DriveChanges FindChanges();
  // Takes that first look, unless there was one.
  void ExpectChanges();

  std::optional<DriveRecord> Find(const string_t& descriptor) const;

 private:
  result_t Look();
  void TellApart(std::vector<DriveRecord>& found) const;

  const TracerRef tracer_;
  const DriveCollector collector_;
  mutable platform::CriticalSection section_;
  std::vector<DriveRecord> drives_;
  std::optional<std::vector<string_t>> announced_;  // the descriptors that changes are told from
};

}  // namespace oxu::drives
