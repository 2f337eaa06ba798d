#include "oxu/services/scheduler/schedule_text.h"

#include <string_view>

#include <oxu/runtime/text/format.h>
#include <oxu/runtime/value/guid.h>

#include "oxu/services/scheduler/schedule_kinds.h"
#include "oxu/services/scheduler/windows.h"

namespace oxu::scheduler {
namespace {

Hex Mask(std::uint32_t bits) { return Hex(bits, 0); }

struct DateText {
  datetime_t time;
};
TraceStream& operator<<(TraceStream& stream, const DateText& date) {
  if (!IsSet(date.time)) return stream << "<not set>";
  return stream << TimeText{date.time};
}

TraceStream& operator<<(TraceStream& stream, const ScheduleConditions& conditions) {
  return stream << "{from: " << conditions.from << ", duration: " << conditions.duration
                << ", week days: 0x" << Mask(conditions.weekDays) << ", month days: 0x"
                << Mask(conditions.monthDays)
                << ", from date: " << DateText{conditions.scheduleFrom}
                << ", to date: " << DateText{conditions.scheduleTo} << "}";
}

TraceStream& Begin(TraceStream& stream, const char* kind, const ScheduleBase& schedule) {
  return stream << kind << "{flags: 0x" << Mask(schedule.flags)
                << ", count: " << schedule.executionCount << ", postpone: " << schedule.postponeTime
                << ", time type: " << schedule.timeType << ", conditions: " << schedule.conditions;
}

struct Writer {
  void operator()(const WeeklySchedule& schedule) const {
    Begin(stream, "WeeklySchedule", schedule)
        << "{week days: 0x" << Mask(schedule.weekDays) << "days, time: " << schedule.timeOfDay;
  }
  void operator()(const MonthlySchedule& schedule) const {
    Begin(stream, "MonthlySchedule", schedule)
        << "{month days: 0x" << Mask(schedule.monthDays) << "days, time: " << schedule.timeOfDay;
  }
  void operator()(const DailySchedule& schedule) const {
    Begin(stream, "DailySchedule", schedule)
        << "{period: " << schedule.periodInDays << "days, time: " << schedule.timeOfDay;
  }
  void operator()(const SecondsSchedule& schedule) const {
    Begin(stream, "SecondsSchedule", schedule)
        << "{period: " << schedule.periodInSeconds << "sec. ";
  }
  void operator()(const OnStartSchedule& schedule) const {
    Begin(stream, "OnStartSchedule", schedule) << "{delay: " << schedule.delayInSeconds << "sec. ";
  }
  void operator()(const ExactTimeSchedule& schedule) const {
    Begin(stream, "ExactTimeSchedule", schedule) << "{exact time: " << TimeText{schedule.exactTime};
  }
  void operator()(const ScheduleBase& schedule) const {
    Begin(stream, "<unknown schedule type>", schedule);
  }

  TraceStream& stream;
};

}  // namespace

TraceStream& operator<<(TraceStream& stream, const ReceiverText& receiver) {
  return stream << "r_" << std::string_view(FormatGuid({receiver.id}));
}

TraceStream& operator<<(TraceStream& stream, const ScheduleKey& key) {
  return stream << ReceiverText{key.receiver} << "." << key.schedule;
}

TraceStream& operator<<(TraceStream& stream, const TimeText& time) {
  const auto fields = datetime::SplitTime(time.time);
  if (!fields) return stream << "<not valid>";
  return stream << std::string_view(datetime::ToText(*fields)) << " GMT";
}

TraceStream& operator<<(TraceStream& stream, const ScheduleText& schedule) {
  if (!VisitSchedule(schedule.schedule, Writer{stream})) stream << "<unknown schedule type>";
  return stream;
}

}  // namespace oxu::scheduler
