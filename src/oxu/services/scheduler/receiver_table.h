// The receivers that are attached.
#pragma once

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

#include <oxu/runtime/tracer.h>
#include <oxu/services/scheduler.h>

#include "oxu/services/scheduler/schedule_text.h"

namespace oxu::scheduler {

// Maps receiver ids to attached receivers, with at most one receiver for an id. The mutex guards
// the list only: references taken out of it are released after unlocking, so a dying receiver can
// call back into the table without a deadlock.
class ReceiverTable {
 public:
  explicit ReceiverTable(ObjectPtr<ITracer> tracer) : tracer_(std::move(tracer)) {}

  void Attach(const schedule_receiver_id_t& id, IScheduleReceiver* receiver) {
    ObjectPtr<IScheduleReceiver> attached(receiver);  // then the former one, which may die
    {
      const std::lock_guard guard(mutex_);
      const auto found = FindPlace(id);
      if (found != receivers_.end()) {
        // The swap leaves the former receiver in `attached`, which is declared outside the guard's
        // block and so is released after it.
        found->second.swap(attached);
      } else {
        receivers_.emplace_back(id, std::move(attached));
      }
    }
    Trace(tracer_, kTraceInfo) << "attached receiver: " << ReceiverText{id} << " = " << receiver;
  }

  result_t Detach(const schedule_receiver_id_t& id) {
    ObjectPtr<IScheduleReceiver> detached;  // may die, and then outside the lock
    {
      const std::lock_guard guard(mutex_);
      const auto found = FindPlace(id);
      if (found == receivers_.end()) return eNotFound;
      detached = std::move(found->second);
      receivers_.erase(found);
    }
    Trace(tracer_, kTraceInfo) << "detached receiver: " << ReceiverText{id};
    return sOk;
  }

  // Null when it isn't attached.
  ObjectPtr<IScheduleReceiver> Find(const schedule_receiver_id_t& id) {
    const std::lock_guard guard(mutex_);
    const auto found = FindPlace(id);
    // Returns a reference of its own, so the receiver stays alive for the caller even when it is
    // detached meanwhile.
    return found == receivers_.end() ? nullptr : found->second;
  }

  void GetIds(vector_t<schedule_receiver_id_t>* ids) {
    ids->clear();
    const std::lock_guard guard(mutex_);
    for (const auto& [id, receiver] : receivers_) ids->push_back(id);
  }

 private:
  using Receivers = std::vector<std::pair<schedule_receiver_id_t, ObjectPtr<IScheduleReceiver>>>;

  // Needs the mutex to be held, and the iterator is good only until the list changes.
  Receivers::iterator FindPlace(const schedule_receiver_id_t& id) {
    return std::find_if(receivers_.begin(), receivers_.end(),
                        [&](const auto& entry) { return entry.first == id; });
  }

  const ObjectPtr<ITracer> tracer_;
  std::mutex mutex_;
  Receivers receivers_;
};

}  // namespace oxu::scheduler
