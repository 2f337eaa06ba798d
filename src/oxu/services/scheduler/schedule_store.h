// Schedules in the host's storage: the node "schedules", with a node for each.
//
// What is there but can't be read, since a later version has written it, stays there.
#pragma once

#include <vector>

#include <oxu/runtime/tracer.h>
#include <oxu/serialization/storage_serializer.h>
#include <oxu/services/schedule.h>

#include "oxu/services/scheduler/node_copy.h"

namespace oxu::scheduler {

class ScheduleStore {
 public:
  explicit ScheduleStore(ObjectPtr<ITracer> tracer) : tracer_(std::move(tracer)) {}

  // No two entries are for the same schedule.
  result_t Load(IStorage* storage, IStorageSerializer* serializer,
                std::vector<ScheduleEntry>* entries);

  // Only after Load. The storage is not flushed when something fails.
  result_t Save(IStorage* storage, IStorageSerializer* serializer,
                const std::vector<ScheduleEntry>& entries);

 private:
  void ThrowIfFailed(result_t result, const char* message) const;

  const ObjectPtr<ITracer> tracer_;
  std::vector<NodeCopy> unknown_;
};

}  // namespace oxu::scheduler
