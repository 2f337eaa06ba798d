/*
 * Keeps the schedules, knows when they are due and follows them through their delivery. Set and
 * Restore add entries and plan their next time; TakeDue hands out what is due, and OnDelivery or
 * OnFailure then reports back by key and version, which leads to a new plan or to the end. One
 * mutex guards the entries, and the private helpers expect it to be held. Entries are deleted by
 * marking them, and Sweep erases them as a last step. Changes worth storing set a flag that
 * TakeChanged reads and clears.
 */
#include "oxu/services/scheduler/schedule_table.h"

#include <algorithm>
#include <utility>

#include "oxu/services/scheduler/next_time.h"
#include "oxu/services/scheduler/schedule_kinds.h"
#include "oxu/services/scheduler/windows.h"
#include "platform/process/clock.h"

namespace oxu::scheduler {
namespace {

std::int64_t LocalOffsetAt(datetime_t time) {
  platform::ReadTimeZone();
  const seconds_t moment = ToSeconds(time);
  return WallClock::Local().At(moment) - moment;
}

// Whether a schedule that is to come again and again never can.
bool HasNoTime(const AnyRecordPointer& schedule) {
  const auto* const seconds = schedule.get_if<SecondsSchedule>();
  const auto* const days = schedule.get_if<DailySchedule>();
  const auto* const week = schedule.get_if<WeeklySchedule>();
  const auto* const month = schedule.get_if<MonthlySchedule>();
  // Only the low 7 bits count as weekdays and the low 31 as days of the month, so a mask such as
  // 0x80 selects no day, and a search through the days would be in vain.
  return (seconds && seconds->periodInSeconds == 0) || (days && days->periodInDays == 0) ||
         (week && (week->weekDays % 0x80 == 0 || week->timeOfDay >= kDaySeconds)) ||
         (month && (month->monthDays % 0x80000000 == 0 || month->timeOfDay >= kDaySeconds));
}

}  // namespace

ScheduleTable::ScheduleTable(ObjectPtr<ITracer> tracer, datetime_t now)
    : tracer_(std::move(tracer)),
      start_(now),
      last_look_(now),
      local_offset_(LocalOffsetAt(now)),
      random_(static_cast<std::uint32_t>(now.ticks / datetime::kSecond)) {
  Trace(tracer_, kTraceInfo) << "UTC<->Local: " << local_offset_;
}

// Relies on the stored record being a schedule, as BaseOf would give null otherwise; Set refuses
// other records and ScheduleStore::Load skips them.
ScheduleBase& ScheduleTable::Entry::schedule() const { return *BaseOf(stored.schedule.schedule); }

ScheduleTable::Entry* ScheduleTable::Find(const ScheduleKey& key) {
  const auto found = std::find_if(entries_.begin(), entries_.end(),
                                  [&](const Entry& entry) { return entry.key() == key; });
  return found == entries_.end() ? nullptr : &*found;
}

// A version that no longer matches means that Set has replaced the schedule during its delivery,
// so a late report can't touch the new one.
ScheduleTable::Entry* ScheduleTable::Find(const FiredSchedule& fired) {
  Entry* const entry = Find(fired.key);
  return entry && entry->version == fired.version ? entry : nullptr;
}

result_t ScheduleTable::Set(const ScheduleKey& key, const anyptr_t& schedule, datetime_t now) {
  constexpr std::uint32_t kWholeDay = kDaySeconds - 1;

  anyptr_t own = CopySchedule(schedule);
  if (!own || HasNoTime(own)) return eInvalidArgument;
  ScheduleConditions& conditions = BaseOf(own)->conditions;

  const std::lock_guard guard(mutex_);
  FollowClocks(now);
  Entry* entry = Find(key);
  ScheduleConditions former;
  // Stands for a new key, which thus gets a window of a day less one second when it sets neither a
  // beginning nor a duration.
  former.duration = kWholeDay;
  if (entry) {
    former = entry->schedule().conditions;
    // It was another schedule that was delivered when the clock was ahead.
    datetime_t& delivered = entry->stored.lastDeliveryTimeForStorage;
    if (delivered.IsValid()) delivered = std::min(delivered, now);
  } else {
    entry = &entries_.emplace_back();
    entry->stored.schedule.scheduleReceiverId = key.receiver;
    entry->stored.schedule.scheduleId = key.schedule;
  }
  if (!IsSet(conditions.scheduleFrom)) {
    // A replaced schedule keeps its earlier beginning, so its periods can go on being counted from
    // the same point.
    conditions.scheduleFrom = IsSet(former.scheduleFrom) ? std::min(now, former.scheduleFrom) : now;
    if (conditions.duration == 0) conditions.duration = former.duration;
    // Counts as a delivery, or nothing would tell the next start that the schedule had begun when
    // the clock was set back meanwhile. An exact time is only delivered once.
    if (conditions.scheduleFrom == now && !own.get_if<ExactTimeSchedule>()) {
      entry->stored.lastDeliveryTimeForStorage = now;
    }
  }
  Trace(tracer_, kTraceInfo) << "set schedule: " << key << " = " << ScheduleText{own};

  // Asked before `own` is moved away. A schedule for the start waits for the next Restore, as this
  // start is already over.
  const bool waits_for_start = own.get_if<OnStartSchedule>() != nullptr;
  entry->stored.isDisabled = (BaseOf(own)->flags & kScheduleDisabled) != 0;
  entry->stored.schedule.schedule = std::move(own);
  entry->version = ++last_version_;
  entry->state = waits_for_start ? State::kHeld : State::kActive;
  entry->next = datetime_t::Invalid();
  if (entry->IsActive()) Plan(*entry, now);
  changed_ = true;
  Sweep();
  return sOk;
}

result_t ScheduleTable::Remove(const ScheduleKey& key) {
  const std::lock_guard guard(mutex_);
  Trace(tracer_, kTraceInfo) << "remove schedule: " << key;
  Entry* const entry = Find(key);
  if (!entry) return eNotFound;
  entry->state = State::kDeleted;
  changed_ = true;
  Sweep();
  return sOk;
}

result_t ScheduleTable::Get(const ScheduleKey& key, anyptr_t* schedule) {
  const std::lock_guard guard(mutex_);
  const Entry* const entry = Find(key);
  if (!entry) return eNotFound;
  *schedule = entry->stored.schedule.schedule;
  return sOk;
}

void ScheduleTable::GetAllOf(const schedule_receiver_id_t& receiver,
                             vector_t<ScheduleDescriptor>* schedules) {
  schedules->clear();
  const std::lock_guard guard(mutex_);
  for (const Entry& entry : entries_) {
    if (entry.key().receiver == receiver) schedules->push_back(entry.stored.schedule);
  }
}

datetime_t ScheduleTable::GetNearestTime() {
  datetime_t nearest = datetime_t::Invalid();
  {
    const std::lock_guard guard(mutex_);
    for (const Entry& entry : entries_) {
      // Works because Invalid compares later than real times, so it is also the answer when
      // nothing is active.
      if (entry.IsActive()) nearest = std::min(nearest, entry.next);
    }
  }
  Trace(tracer_, kTraceInfo) << "nearest fire time: " << TimeText{nearest};
  return nearest;
}

bool ScheduleTable::HasDue(datetime_t now) {
  const std::lock_guard guard(mutex_);
  FollowClocks(now);
  return std::ranges::any_of(
      entries_, [now](const Entry& entry) { return entry.IsActive() && entry.next <= now; });
}

std::vector<FiredSchedule> ScheduleTable::TakeDue(datetime_t now) {
  std::vector<FiredSchedule> due;
  const std::lock_guard guard(mutex_);
  due.reserve(entries_.size());
  Trace(tracer_, kTraceInfo) << "fired schedules:";
  FollowClocks(now);
  for (Entry& entry : entries_) {
    if (!entry.IsActive() || entry.next > now) continue;
    Trace(tracer_, kTraceInfo) << " - " << entry.key();
    // Taken out of the active ones until the delivery is reported, so that it isn't handed out
    // twice.
    entry.state = State::kBeingDelivered;
    due.push_back({entry.key(), entry.version});
  }
  Sweep();
  return due;
}

bool ScheduleTable::IsAllowed(const FiredSchedule& fired, datetime_t now) {
  const std::lock_guard guard(mutex_);
  const Entry* const entry = Find(fired);
  if (!entry) return false;
  const ScheduleBase& schedule = entry->schedule();
  datetime_t next;
  // Search accepts any success, since a later window will do there; here the window has to be open
  // now, so only sOk counts and `next` is ignored.
  return TestWindow(schedule.conditions, ClockOf(schedule), now, &next) == sOk;
}

bool ScheduleTable::OnDelivery(const FiredSchedule& fired, datetime_t now) {
  const std::lock_guard guard(mutex_);
  Entry* const entry = Find(fired);
  if (!entry) return false;
  Trace(tracer_, kTraceInfo) << "schedule done: {" << ReceiverText{fired.key.receiver} << "}."
                             << fired.key.schedule;
  entry->state = State::kActive;
  // The clock may have been set back since it was due.
  entry->stored.lastDeliveryTimeForStorage = std::max(now, entry->next);
  changed_ = true;
  if (CountDown(*entry)) {
    // The time of such a schedule is counted from the start and already past, so planning it again
    // would make it due at once, over and over.
    if (entry->stored.schedule.schedule.get_if<OnStartSchedule>()) {
      Hold(*entry);
    } else {
      Plan(*entry, now);
    }
  }
  Sweep();
  return true;
}

void ScheduleTable::OnFailure(const FiredSchedule& fired, bool has_receiver, datetime_t now) {
  const std::lock_guard guard(mutex_);
  Entry* const entry = Find(fired);
  if (!entry) return;
  Trace(tracer_, kTraceInfo) << "schedule failed: {" << ReceiverText{fired.key.receiver} << "}."
                             << fired.key.schedule;
  entry->state = State::kActive;
  const bool catches_up = (entry->schedule().flags & kScheduleCatchUp) != 0;
  // A schedule that catches up doesn't use up a count by failing: its last delivery stays as it
  // was, so Plan finds the missed time again. Others lose one count and look for the next time
  // after now.
  if (catches_up || CountDown(*entry)) {
    if (has_receiver) {
      Plan(*entry, now);
    } else {
      Trace(tracer_, kTraceInfo) << "schedule has no receiver: temporary disabled";
      entry->state = State::kAwaitsReceiver;
    }
  }
  Sweep();
}

void ScheduleTable::OnReceiverAttached(const schedule_receiver_id_t& receiver, datetime_t now) {
  const std::lock_guard guard(mutex_);
  for (Entry& entry : entries_) {
    if (entry.state != State::kAwaitsReceiver || entry.key().receiver != receiver) continue;
    Trace(tracer_, kTraceInfo) << "schedule re-enabled: " << entry.key();
    Plan(entry, now);
  }
  Sweep();
}

void ScheduleTable::Restore(std::vector<ScheduleEntry> entries, datetime_t now) {
  const std::lock_guard guard(mutex_);
  for (ScheduleEntry& stored : entries) {
    Entry& entry = entries_.emplace_back();
    entry.stored = std::move(stored);
    entry.version = ++last_version_;
    if ((entry.schedule().flags & kScheduleDisabled) != 0) entry.stored.isDisabled = true;
    const datetime_t delivered = entry.stored.lastDeliveryTimeForStorage;
    // A stored delivery shows that a beginning up to it was reached, even if the clock was set
    // back while the scheduler wasn't running.
    if (delivered.IsValid()) KeepBegun(entry, delivered, now);
    if (entry.IsActive()) Plan(entry, now);
  }
  Sweep();
}

std::optional<std::vector<ScheduleEntry>> ScheduleTable::TakeChanged() {
  const std::lock_guard guard(mutex_);
  if (!changed_) return std::nullopt;
  std::vector<ScheduleEntry> stored;
  stored.reserve(entries_.size());
  for (const Entry& entry : entries_) stored.push_back(entry.stored);
  // Cleared on handing out, so a caller that can't store the copy has to call MarkChanged, or the
  // changes wait for the next one.
  changed_ = false;
  return stored;
}

bool ScheduleTable::HasChanged() {
  const std::lock_guard guard(mutex_);
  return changed_;
}

void ScheduleTable::MarkChanged() {
  const std::lock_guard guard(mutex_);
  changed_ = true;
}

// Finds out when the schedule is due next, and whether ever.
void ScheduleTable::Plan(Entry& entry, datetime_t now) {
  const ScheduleBase& schedule = entry.schedule();
  const std::optional<datetime_t> next = FindNextTime(
      entry.stored.schedule.schedule,
      {.now = now, .start = start_, .last_delivery = entry.stored.lastDeliveryTimeForStorage});
  // Set before End, which may replace it by deleted; the other way round an ended schedule would
  // come back.
  entry.state = State::kActive;
  if (!next) {
    End(entry);
    Trace(tracer_, kTraceInfo) << "schedule has no next time - "
                               << (entry.stored.isDisabled ? "disabled " : "deleted ")
                               << entry.key();
    return;
  }
  std::uint64_t postponement = schedule.postponeTime;
  if ((schedule.flags & kSchedulePostponeRandomly) != 0) {
    constexpr std::uint32_t kParts = 0x7FFF;
    // Multiplies before dividing, or the fraction would come out as 0. The result stays below a
    // full postponement: 1000 ms with a draw of 16383 gives 499 ms.
    postponement = postponement * (random_() % kParts) / kParts;
  }
  entry.unpostponed = *next;
  entry.next = {next->ticks + postponement * datetime::kMillisecond};
  Trace(tracer_, kTraceInfo) << "schedule next fire time is " << TimeText{entry.next} << " "
                             << entry.key();
}

void ScheduleTable::Hold(Entry& entry) {
  Trace(tracer_, kTraceInfo) << "schedule has no next time - temporary disabled: " << entry.key();
  entry.state = State::kHeld;
}

// False when that was the last time that the schedule may be delivered.
bool ScheduleTable::CountDown(Entry& entry) {
  std::uint32_t& count = entry.schedule().executionCount;
  // A count of 0 means no limit and is left alone. With 3, two calls leave 2 and 1, and the third
  // reaches 0 and ends the schedule.
  if (count == 0 || --count > 0) return true;
  End(entry);
  Trace(tracer_, kTraceInfo) << "schedule count exceeded: "
                             << (entry.stored.isDisabled ? "disabled" : "marked for deletion");
  return false;
}

// Disables the schedule or, if it wants that, deletes it.
void ScheduleTable::End(Entry& entry) {
  const bool goes = (entry.schedule().flags & kScheduleDeleteWhenDone) != 0;
  // Only marked here, since callers may be looping over entries_.
  if (goes) entry.state = State::kDeleted;
  entry.stored.isDisabled = !goes;
  changed_ = true;
}

// A beginning that was reached stays reached when the clock goes back behind it.
void ScheduleTable::KeepBegun(Entry& entry, datetime_t reached, datetime_t now) {
  datetime_t& from = entry.schedule().conditions.scheduleFrom;
  // With a beginning at 12:00 and 12:30 already reached, setting the clock to 11:00 moves the
  // beginning to 11:00; one at 13:00 had not been reached and stays.
  if (from <= now || from > reached) return;
  from = now;
  changed_ = true;
}

// Plans anew when a clock was set. What is due stays due, and what was only postponed isn't
// postponed for longer.
void ScheduleTable::FollowClocks(datetime_t now) {
  constexpr std::uint64_t kLeastStep = datetime::kSecond;  // threads may come late with their time
  const std::int64_t offset = LocalOffsetAt(now);
  const datetime_t before = std::exchange(last_look_, now);
  // Only a step back of at least 1 s counts: after 10.0 s, 9.5 s is ignored but 9.0 s is not. A
  // clock set forward needs no new plan, as due times simply arrive.
  const bool set_back = now.ticks + kLeastStep <= before.ticks;
  if (offset != local_offset_) {
    Trace(tracer_, kTraceInfo) << "local time has shifted: " << local_offset_ << " -> " << offset;
    local_offset_ = offset;
  } else if (set_back) {
    Trace(tracer_, kTraceInfo) << "global time has shifted back: " << TimeText{before} << " -> "
                               << TimeText{now};
  } else {
    return;
  }
  start_ = std::min(start_, now);
  for (Entry& entry : entries_) {
    if (set_back) KeepBegun(entry, before, now);
    const bool is_concerned = set_back || entry.schedule().timeType == 0;
    if (!is_concerned || !entry.IsActive() || entry.next <= now) continue;
    if (entry.unpostponed > before) {
      Plan(entry, now);
    } else if (set_back) {
      // Its time had come and only the postponement was running, so just the rest of that is kept.
      // Last seen at 100 with next at 130 and now 40, it becomes 70; with next at 90 it becomes
      // 40, due at once.
      entry.next = {now.ticks + entry.next.ticks - std::min(entry.next, before).ticks};
      // Keeps the time counted as reached if the clock is set back once more.
      entry.unpostponed = now;
    }
  }
}

void ScheduleTable::Sweep() {
  // Pointers and references to entries may dangle after this, so it comes last under the lock.
  std::erase_if(entries_, [](const Entry& entry) { return entry.state == State::kDeleted; });
}

}  // namespace oxu::scheduler
