// All schedules with their state: which are due, and when the next one will be.
//
// It has no threads and no clock; callers say what time it is. Its operations can be called from
// any thread and call nobody.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <random>
#include <vector>

#include <oxu/runtime/result.h>
#include <oxu/runtime/tracer.h>
#include <oxu/services/scheduler.h>

#include "oxu/services/scheduler/schedule_text.h"

namespace oxu::scheduler {

// A schedule that was due. It has to be reported as delivered or failed.
struct FiredSchedule {
  ScheduleKey key;
  std::uint64_t version;  // the schedule may be another one by now
};

class ScheduleTable {
 public:
  ScheduleTable(ObjectPtr<ITracer> tracer, datetime_t now);

  result_t Set(const ScheduleKey& key, const anyptr_t& schedule, datetime_t now);
  result_t Remove(const ScheduleKey& key);
  result_t Get(const ScheduleKey& key, anyptr_t* schedule);
  void GetAllOf(const schedule_receiver_id_t& receiver, vector_t<ScheduleDescriptor>* schedules);

  // Invalid when nothing will be due.
  datetime_t GetNearestTime();

  // Both first see whether a clock was set, which may make something due.
  bool HasDue(datetime_t now);
  std::vector<FiredSchedule> TakeDue(datetime_t now);

  // Whether the conditions of the schedule let it be delivered.
  bool IsAllowed(const FiredSchedule& fired, datetime_t now);

  // False when the schedule was removed or replaced since; it should not be delivered then.
  bool OnDelivery(const FiredSchedule& fired, datetime_t now);
  // One without a receiver waits for OnReceiverAttached.
  void OnFailure(const FiredSchedule& fired, bool has_receiver, datetime_t now);
  void OnReceiverAttached(const schedule_receiver_id_t& receiver, datetime_t now);

  // Takes over what was stored: schedules that differ in their keys.
  void Restore(std::vector<ScheduleEntry> entries, datetime_t now);

  // What has to be stored, none when that has not changed since the last time.
  std::optional<std::vector<ScheduleEntry>> TakeChanged();
  bool HasChanged();
  // It could not be stored.
  void MarkChanged();

 private:
  enum class State {
    kActive,
    kBeingDelivered,
    kHeld,  // until the next start
    kAwaitsReceiver,
    kDeleted,  // goes at the end of the operation
  };

  struct Entry {
    ScheduleEntry stored;
    std::uint64_t version = 0;
    State state = State::kActive;
    datetime_t next = datetime_t::Invalid();
    datetime_t unpostponed;  // the same without its postponement

    ScheduleKey key() const {
      return {stored.schedule.scheduleReceiverId, stored.schedule.scheduleId};
    }
    ScheduleBase& schedule() const;
    bool IsActive() const { return state == State::kActive && !stored.isDisabled; }
  };

  // These need the lock.
  Entry* Find(const ScheduleKey& key);
  Entry* Find(const FiredSchedule& fired);
  void Plan(Entry& entry, datetime_t now);
  void Hold(Entry& entry);
  bool CountDown(Entry& entry);
  void End(Entry& entry);
  void KeepBegun(Entry& entry, datetime_t reached, datetime_t now);
  void FollowClocks(datetime_t now);
  void Sweep();

  const ObjectPtr<ITracer> tracer_;

  std::mutex mutex_;  // guards all that follows
  std::vector<Entry> entries_;
  datetime_t start_;           // never later than the clock
  datetime_t last_look_;       // at the clock
  std::int64_t local_offset_;  // in seconds
  std::uint64_t last_version_ = 0;
  bool changed_ = false;
  std::minstd_rand random_;
};

}  // namespace oxu::scheduler
