/*
 * Reads schedule entries from the storage node "schedules" and writes them back. Load turns
 * subnodes into entries and sets aside a raw copy of those whose schedule kind isn't known; Save
 * rebuilds the whole node from the given entries followed by these copies. That is why Save needs
 * an earlier Load: without it the copies would be missing and the unknown schedules lost. A
 * failing step throws, which skips everything after it, including the flush.
 */
#include "oxu/services/scheduler/schedule_store.h"

#include <algorithm>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/boundary.h"
#include "oxu/services/scheduler/schedule_kinds.h"
#include "oxu/services/scheduler/schedule_text.h"

namespace oxu::scheduler {
namespace {

constexpr char kSchedules[] = "schedules";
constexpr char kDescriptor[] = "descriptor";
constexpr char kCannotAddSchedules[] = "Cannot add node \"schedules\"";

ScheduleKey KeyOf(const ScheduleEntry& entry) {
  return {entry.schedule.scheduleReceiverId, entry.schedule.scheduleId};
}

}  // namespace

// Only the failure itself is traced, not the exception that carries it.
void ScheduleStore::ThrowIfFailed(result_t result, const char* message) const {
  if (Succeeded(result)) return;
  Trace(tracer_, kTraceError) << message << ". code=0x" << Hex(result);
  ThrowResultCodeException(result);
}

result_t ScheduleStore::Load(IStorage* storage, IStorageSerializer* serializer,
                             std::vector<ScheduleEntry>* entries) {
  return Guarded([&] {
    ObjectPtr<IStorage> schedules;
    // A missing node is created, so a fresh storage loads as an empty list.
    if (Failed(storage->GetNode(kSchedules, schedules.Ref()))) {
      ThrowIfFailed(storage->AddNode(kSchedules, schedules.Ref()), kCannotAddSchedules);
    }
    std::uint32_t count = 0;
    ThrowIfFailed(schedules->GetNodesCount(&count), "Cannot get number of schedule subnodes");
    for (std::uint32_t index = 0; index < count; ++index) {
      ObjectPtr<IStorage> node;
      ThrowIfFailed(schedules->GetNode(index, node.Ref()), "Cannot get schedule descriptor node");
      anyptr_t record = ScheduleEntry();
      ThrowIfFailed(serializer->Deserialize(&record, node.get()),
                    "Cannot load schedule descriptor");
      auto& entry = record.get<ScheduleEntry>();
      if (!BaseOf(entry.schedule.schedule)) {
        Trace(tracer_, kTraceError)
            << "Unknown schedule type SerId=" << entry.schedule.schedule.GetSerId() << " - skip";
        unknown_.push_back(CopyNode(node.get()));
        continue;
      }
      const ScheduleKey key = KeyOf(entry);
      // The first entry for a key wins. A later one isn't set aside in unknown_ either, so the
      // next Save leaves it out.
      if (std::any_of(entries->begin(), entries->end(),
                      [&](const ScheduleEntry& earlier) { return KeyOf(earlier) == key; })) {
        Trace(tracer_, kTraceError) << "Duplicated schedule entry found: " << key;
        continue;
      }
      entries->push_back(std::move(entry));
    }
  });
}

result_t ScheduleStore::Save(IStorage* storage, IStorageSerializer* serializer,
                             const std::vector<ScheduleEntry>& entries) {
  return Guarded([&] {
    // Removing the old node first keeps schedules that are no longer in `entries` from staying
    // behind.
    storage->RemoveNode(kSchedules);
    ObjectPtr<IStorage> schedules;
    ThrowIfFailed(storage->AddNode(kSchedules, schedules.Ref()), kCannotAddSchedules);
    for (const ScheduleEntry& entry : entries) {
      ObjectPtr<IStorage> node;
      // The nodes can share one name, since Load goes through them by index.
      ThrowIfFailed(schedules->AddNode(kDescriptor, node.Ref()),
                    "Cannot add schedule descriptor node");
      ThrowIfFailed(serializer->SerializeObject(node.get(), &entry, DescriptorOf<ScheduleEntry>),
                    "Cannot save schedule descriptor");
    }
    for (const NodeCopy& unknown : unknown_) AddCopy(unknown, schedules.get());
    return storage->Flush();
  });
}

}  // namespace oxu::scheduler
