// When the scheduler calls whom, as it is handed over and stored.
//
// Masks of week days begin with Monday in bit 0, masks of month days with the first in bit 0. Times
// of day are seconds after midnight.
#pragma once

#include <array>
#include <cstdint>

#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/record.h>

namespace oxu {

// Days and times outside of which a schedule does not fire.
struct ScheduleConditions {
  std::uint32_t from = 0;      // time of day
  std::uint32_t duration = 0;  // in seconds; 0: there are no conditions
  std::uint8_t weekDays = 0x7F;
  std::uint32_t monthDays = 0x7FFFFFFF;
  datetime_t scheduleFrom;  // 0 is not set
  datetime_t scheduleTo;
};
OXU_RECORD(ScheduleConditions, 0xE3E842C7, from, duration, weekDays, monthDays, scheduleFrom,
           scheduleTo);

enum ScheduleFlags : std::uint32_t {
  // Next times are counted from the last delivery. Without it, what fell due while the program was
  // down is left out.
  kScheduleCatchUp = 0x1,
  kSchedulePostponeRandomly = 0x2,
  kScheduleDisabled = 0x4,
  kScheduleDeleteWhenDone = 0x8,  // else it is disabled
};

// What all kinds begin with. By itself it never fires.
struct ScheduleBase {
  std::uint32_t flags = 0;
  std::uint32_t executionCount = 0;  // deliveries left; 0: no limit
  duration_t postponeTime = 0;
  ScheduleConditions conditions;
  std::uint32_t timeType = 0;  // 0: local time, else UTC
};
OXU_RECORD(ScheduleBase, 0xA27CC0F9, flags, executionCount, postponeTime, conditions, timeType);

struct DailySchedule : ScheduleBase {
  std::uint32_t periodInDays = 0;
  std::uint32_t timeOfDay = 0;
};
OXU_RECORD(DailySchedule, 0x8AFDEF28, periodInDays, timeOfDay);

struct ExactTimeSchedule : ScheduleBase {
  datetime_t exactTime;  // one that is past comes only with kScheduleCatchUp
};
OXU_RECORD(ExactTimeSchedule, 0x5AAF69C8, exactTime);

struct MonthlySchedule : ScheduleBase {
  std::uint32_t monthDays = 0;
  std::uint32_t timeOfDay = 0;
};
OXU_RECORD(MonthlySchedule, 0xA8860BAE, monthDays, timeOfDay);

// After each start of the program from the next one on.
struct OnStartSchedule : ScheduleBase {
  std::uint32_t delayInSeconds = 0;
};
OXU_RECORD(OnStartSchedule, 0x6E3FBE91, delayInSeconds);

struct SecondsSchedule : ScheduleBase {
  std::uint32_t periodInSeconds = 0;
};
OXU_RECORD(SecondsSchedule, 0x874A7FAA, periodInSeconds);

struct WeeklySchedule : ScheduleBase {
  std::uint8_t weekDays = 0;
  std::uint32_t timeOfDay = 0;
};
OXU_RECORD(WeeklySchedule, 0xD6426858, weekDays, timeOfDay);

struct ScheduleDescriptor {
  std::array<std::uint8_t, 16> scheduleReceiverId = {};
  std::uint32_t scheduleId = 0;
  any_record_t<ScheduleBase> schedule;
};
OXU_RECORD(ScheduleDescriptor, 0x141C3D6C, scheduleReceiverId, scheduleId, schedule);

struct ScheduleEntry {
  ScheduleDescriptor schedule;
  datetime_t lastDeliveryTimeForStorage = datetime_t::Invalid();
  bool isDisabled = false;
};
OXU_RECORD(ScheduleEntry, 0xD5974E38, schedule, lastDeliveryTimeForStorage, isDisabled);

struct SchedulerSettings {
  bool asyncConcurrentSchedulesProcessing = false;
};
OXU_RECORD(SchedulerSettings, 0xFA494D3A, asyncConcurrentSchedulesProcessing);

}  // namespace oxu
