// How the trace shows schedules and what belongs to them.
#pragma once

#include <oxu/runtime/value/any.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/services/scheduler.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::scheduler {

// Names a schedule among all others.
struct ScheduleKey {
  schedule_receiver_id_t receiver{};
  std::uint32_t schedule = 0;

  bool operator==(const ScheduleKey&) const = default;
};

struct ReceiverText {
  const schedule_receiver_id_t& id;
};
struct TimeText {
  datetime_t time;
};
struct ScheduleText {
  const AnyRecordPointer& schedule;
};

TraceStream& operator<<(TraceStream& stream, const ReceiverText& receiver);
TraceStream& operator<<(TraceStream& stream, const ScheduleKey& key);
TraceStream& operator<<(TraceStream& stream, const TimeText& time);
TraceStream& operator<<(TraceStream& stream, const ScheduleText& schedule);

}  // namespace oxu::scheduler
