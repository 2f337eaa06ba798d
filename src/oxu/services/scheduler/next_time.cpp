/*
 * Works out the next moment at which a schedule is to fire from its settings, the time now, the
 * scheduler's start and the last delivery. FindNextTime resolves the record to its concrete kind
 * and builds a Search for it. The constructor fixes two points: the one on which periods are
 * counted and the one after which the next time is sought. Find then lets the overload for that
 * kind propose a candidate and fits it to the conditions. Calendar kinds share a walk over days in
 * wall-clock seconds, while the others calculate in ticks.
 */
#include "oxu/services/scheduler/next_time.h"

#include <algorithm>
#include <type_traits>

#include "oxu/services/scheduler/schedule_kinds.h"
#include "oxu/services/scheduler/windows.h"

namespace oxu::scheduler {
namespace {

// Times from here on are no times; what is added to smaller ones doesn't overflow.
constexpr datetime_t kEndOfTime{std::uint64_t{1} << 63};

// A clock that was set back by less than that doesn't make a schedule repeat its last delivery.
constexpr std::uint64_t HalfPeriodOf(const ScheduleBase&) { return datetime::kDay / 2; }
constexpr std::uint64_t HalfPeriodOf(const SecondsSchedule& schedule) {
  return schedule.periodInSeconds * (datetime::kSecond / 2);
}

class Search {
 public:
  using NextTime = std::optional<datetime_t>;

  template <class Kind>
  Search(const Kind& schedule, const History& history)
      : conditions_(schedule.conditions),
        has_conditions_(HasConditions(conditions_)),
        catches_up_((schedule.flags & kScheduleCatchUp) != 0),
        clock_(ClockOf(schedule)),
        history_(history),
        last_(history.last_delivery),
        delivered_(history.last_delivery.IsValid()) {
    const datetime_t now = history.now;
    // A delivery slightly in the future still counts, so that it isn't repeated; one further ahead
    // would silence the schedule for too long and gives way to now. With a period of 60 s the
    // limit is 30 s: 20 s ahead is kept, 40 s ahead is replaced.
    if (!delivered_ || (last_ > now && last_.ticks - now.ticks >= HalfPeriodOf(schedule))) {
      last_ = now;
    }
    const datetime_t from = conditions_.scheduleFrom;
    base_ = has_conditions_ && IsSet(from) ? from : history.start;
    // Catching up seeks from the last delivery, so that times missed since are found; otherwise
    // what lies before now is passed over.
    reference_ = !catches_up_  ? std::max(now, last_)
                 : delivered_  ? last_
                 : IsSet(from) ? from
                               : base_;
  }

  template <class Kind>
  NextTime Find(const Kind& schedule) const {
    const datetime_t end = conditions_.scheduleTo;
    if (has_conditions_ && IsSet(end) && end <= history_.now) return {};
    if (std::max(base_, reference_) >= kEndOfTime) return {};

    NextTime next = FindCandidate(schedule);
    if (next && has_conditions_) {
      if (IsTooEarly(*next)) next = conditions_.scheduleFrom;
      // What was missed is made up for as soon as the conditions let it.
      if (catches_up_ || std::is_same_v<Kind, OnStartSchedule>) {
        next = std::max(*next, history_.now);
      }
      // May move the time to a later window through its last argument, which is why the end of
      // time is checked after it. An empty optional compares less than a time and passes that
      // check unchanged.
      if (Failed(TestWindow(conditions_, clock_, *next, &*next))) return {};
    }
    return next < kEndOfTime ? next : NextTime();
  }

 private:
  // Whether only times count that the conditions allow. Others are moved into a window later.
  bool SeeksWindow() const { return has_conditions_ && !catches_up_; }

  bool IsTooEarly(datetime_t time) const {
    return has_conditions_ && time < conditions_.scheduleFrom;
  }

  NextTime FindCandidate(const ScheduleBase&) const { return {}; }

  NextTime FindCandidate(const SecondsSchedule& schedule) const {
    if (schedule.periodInSeconds == 0) return {};
    const std::uint64_t period = std::uint64_t{schedule.periodInSeconds} * datetime::kSecond;
    // Gives the first point of the grid strictly after `ticks`. With base 100 s and period 60 s,
    // 219 s gives 220 s and 220 s gives 280 s; a time before the base gives 160 s, not the base
    // itself.
    const auto first_after = [&](std::uint64_t ticks) {
      const std::uint64_t passed = ticks < base_.ticks ? 0 : (ticks - base_.ticks) / period;
      return datetime_t{base_.ticks + (passed + 1) * period};
    };
    datetime_t next = first_after(reference_.ticks);
    if (!has_conditions_ && reference_ > base_) {
      next.ticks += (reference_.ticks - base_.ticks) % datetime::kSecond;
    }
    if (!SeeksWindow()) return next;
    for (int windows = 0; windows < kMostDays; ++windows) {
      const seconds_t moment = ToSeconds(next);
      if (IsInWindow(conditions_, clock_.At(moment))) return next;
      const auto begin = FindNextWindow(conditions_, clock_, moment);
      if (!begin) break;
      // One tick less lets a grid point that falls exactly on the window's beginning count.
      next = first_after(FromSeconds(*begin).ticks - 1);
    }
    return {};
  }

  NextTime FindCandidate(const DailySchedule& schedule) const {
    if (schedule.periodInDays == 0) return {};
    const seconds_t period = schedule.periodInDays * kDaySeconds;
    const seconds_t first = MidnightBefore(clock_.At(ToSeconds(base_)));
    const seconds_t passed = std::max<seconds_t>(MidnightBefore(ShownBefore()) - first, 0);
    // Rounds the days passed up to a whole number of periods: with a period of 3 days, 4 passed
    // days give 6, while 3 stay 3, and FindDay decides whether today's time is already over.
    return FindDay(first + (passed + period - 1) / period * period, period, schedule.timeOfDay,
                   [](seconds_t) { return true; });
  }

  NextTime FindCandidate(const WeeklySchedule& schedule) const {
    if (has_conditions_ && (schedule.weekDays & conditions_.weekDays) == 0) return {};
    return FindDay(FirstDay(), kDaySeconds, schedule.timeOfDay, [&](seconds_t midnight) {
      return HasDay(schedule.weekDays, WeekDayOf(midnight));
    });
  }

  NextTime FindCandidate(const MonthlySchedule& schedule) const {
    if (has_conditions_ && (schedule.monthDays & conditions_.monthDays) == 0) return {};
    return FindDay(FirstDay(), kDaySeconds, schedule.timeOfDay, [&](seconds_t midnight) {
      return HasDay(schedule.monthDays, MonthDayOf(midnight));
    });
  }

  NextTime FindCandidate(const ExactTimeSchedule& schedule) const {
    const datetime_t time = schedule.exactTime;
    if (delivered_ && history_.last_delivery >= time) return {};
    // Without catching up, a time that is past or outside the conditions is lost, as there is no
    // other occurrence to try. Without conditions even a past time is returned as it is.
    if (SeeksWindow() && (history_.now > time || IsTooEarly(time) ||
                          !IsInWindow(conditions_, clock_.At(ToSeconds(time))))) {
      return {};
    }
    return time;
  }

  NextTime FindCandidate(const OnStartSchedule& schedule) const {
    return datetime_t{history_.start.ticks +
                      std::uint64_t{schedule.delayInSeconds} * datetime::kSecond};
  }

  // Occurrences up to what this clock has shown are over: also when it was set back since the last
  // delivery.
  seconds_t ShownBefore() const {
    const seconds_t shown = clock_.At(ToSeconds(reference_));
    // When the clock goes back from 3:00 to 2:00, a delivery at the first 2:30 keeps the second
    // 2:30 from counting, though the reference may show only 2:10.
    return delivered_ ? std::max(shown, clock_.At(ToSeconds(last_))) : shown;
  }

  seconds_t FirstDay() const {
    const seconds_t day = MidnightBefore(ShownBefore());
    if (!has_conditions_ || !IsSet(conditions_.scheduleFrom)) return day;
    return std::max(day, MidnightBefore(clock_.At(ToSeconds(base_))));
  }

  template <class Matches>
  NextTime FindDay(seconds_t midnight, seconds_t step, std::uint32_t time_of_day,
                   Matches matches) const {
    const seconds_t shown_before = ShownBefore();
    for (int days = 0; days < kMostDays && midnight < ToSeconds(kEndOfTime); ++days) {
      const seconds_t shown = midnight + time_of_day;
      if (shown > shown_before && matches(midnight) &&
          (!SeeksWindow() || IsInWindow(conditions_, shown))) {
        const auto moment = clock_.FindAfter(ToSeconds(reference_), shown);
        if (moment && !IsTooEarly(FromSeconds(*moment))) return FromSeconds(*moment);
      }
      midnight += step;
    }
    return {};
  }

  // Refers to the caller's object, as history_ does, so a Search must not outlive the call that
  // builds it.
  const ScheduleConditions& conditions_;
  const bool has_conditions_;
  const bool catches_up_;
  const WallClock clock_;
  const History& history_;
  datetime_t last_;  // delivery, or now
  const bool delivered_;
  datetime_t base_;       // on which periods are counted
  datetime_t reference_;  // after which the next time is sought
};

}  // namespace

std::optional<datetime_t> FindNextTime(const AnyRecordPointer& schedule, const History& history) {
  std::optional<datetime_t> next;
  VisitSchedule(schedule, [&](const auto& kind) { next = Search(kind, history).Find(kind); });
  return next;
}

}  // namespace oxu::scheduler
