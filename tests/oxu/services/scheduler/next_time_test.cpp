#include "oxu/services/scheduler/next_time.h"

#include <iterator>
#include <random>
#include <string>

#include <gtest/gtest.h>

#include "oxu/services/scheduler/schedule_kinds.h"
#include "oxu/services/scheduler/windows.h"
#include "schedules.h"
#include "zone.h"

namespace oxu::scheduler {
namespace {

constexpr datetime_t kNotYet = datetime_t::Invalid();

constexpr std::uint8_t kMonday = 0x01;
constexpr std::uint8_t kTuesday = 0x02;
constexpr std::uint8_t kSunday = 0x40;
constexpr std::uint8_t kEveryDay = 0x7F;

std::string TextOf(std::optional<datetime_t> next) {
  if (!next) return "never";
  return std::string(std::string_view(datetime::ToText(*next))).substr(5, 14);
}

// With the conditions of a schedule that was set without any, at `since`.
template <class Kind>
Kind Since(datetime_t since, Kind schedule) {
  schedule.conditions.scheduleFrom = since;
  schedule.conditions.duration = 86'399;
  return schedule;
}

template <class Kind>
Kind InUtc(Kind schedule) {
  schedule.timeType = 1;
  return schedule;
}

// Within the window from 22:00 to 02:00 that begins on Mondays.
template <class Kind>
Kind OnMondayNight(Kind schedule) {
  schedule.conditions.scheduleFrom = Utc(1, 1);
  schedule.conditions.from = TimeOfDay(22);
  schedule.conditions.duration = TimeOfDay(4);
  schedule.conditions.weekDays = kMonday;
  return schedule;
}

template <class Kind>
Kind Until(datetime_t end, Kind schedule) {
  schedule.conditions.scheduleTo = end;
  return schedule;
}

class NextTimeTest : public testing::Test {
 protected:
  void SetUp() override { SetCentralEuropeanTime(); }
};

// 6 January is a Monday. Local time is one hour ahead of UTC until 30 March.
TEST_F(NextTimeTest, FollowsTheRulesOfEachKind) {
  const datetime_t monday9 = Utc(1, 6, 8);
  const datetime_t monday11 = Utc(1, 6, 10);
  const struct {
    int line;
    anyptr_t schedule;
    datetime_t now;
    datetime_t last;
    const char* next;
  } kCases[] = {
      {__LINE__, Weekly(kMonday | kSunday, TimeOfDay(10)), monday9, kNotYet, "01-06T09:00:00"},
      {__LINE__, Weekly(kMonday | kSunday, TimeOfDay(10)), monday11, kNotYet, "01-12T09:00:00"},
      {__LINE__, InUtc(Weekly(kMonday, TimeOfDay(10))), monday9, kNotYet, "01-06T10:00:00"},
      {__LINE__, Weekly(kMonday, TimeOfDay(9)), monday9, kNotYet, "01-13T08:00:00"},
      {__LINE__, Weekly(0, 0), monday9, kNotYet, "never"},
      {__LINE__, Since(Utc(1, 12, 23), Weekly(kEveryDay, 0)), monday9, kNotYet, "01-12T23:00:00"},
      {__LINE__, Monthly(1 << 30, 0), Utc(2, 1), kNotYet, "03-30T22:00:00"},

      {__LINE__, Since(monday9, Daily(1, TimeOfDay(10))), monday9, kNotYet, "01-06T09:00:00"},
      {__LINE__, Since(monday9, Daily(1, TimeOfDay(10))), monday11, kNotYet, "01-07T09:00:00"},
      {__LINE__, Since(monday9, Daily(5, TimeOfDay(10))), monday11, kNotYet, "01-11T09:00:00"},
      {__LINE__, Since(monday9, Daily(5, TimeOfDay(10))), Utc(1, 20), kNotYet, "01-21T09:00:00"},
      {__LINE__, Since(Utc(6, 10, 13), Daily(1, TimeOfDay(10))), monday9, kNotYet,
       "06-11T08:00:00"},
      {__LINE__, Since(monday11, Weekly(kMonday, TimeOfDay(10))), monday9, kNotYet,
       "01-13T09:00:00"},
      {__LINE__, Since(Utc(1, 7), Exact(monday11)), monday9, kNotYet, "never"},
      {__LINE__, Since(Utc(1, 7), OnStart(60)), monday9, kNotYet, "01-07T00:00:00"},
      {__LINE__, Since(monday9, Daily(0, 0)), monday9, kNotYet, "never"},

      {__LINE__, Since(monday9, Seconds(7)), monday9, kNotYet, "01-06T08:00:07"},
      {__LINE__, Since(monday9, Seconds(7)), Utc(1, 6, 8, 0, 7), kNotYet, "01-06T08:00:14"},
      {__LINE__, Since(Utc(1, 7), Seconds(7)), monday9, kNotYet, "01-07T00:00:07"},
      {__LINE__, Since(Utc(1, 1), Seconds(1)), Utc(12, 1), kNotYet, "12-01T00:00:01"},
      {__LINE__, Seconds(0), monday9, kNotYet, "never"},

      {__LINE__, Exact(monday11), monday9, kNotYet, "01-06T10:00:00"},
      {__LINE__, Exact(monday9), monday11, kNotYet, "01-06T08:00:00"},
      {__LINE__, Exact(monday9), monday11, monday9, "never"},
      {__LINE__, Since(monday9, Exact(monday9)), monday11, kNotYet, "never"},

      {__LINE__, OnStart(60), monday9, kNotYet, "01-01T00:01:00"},
      {__LINE__, ScheduleBase(), monday9, kNotYet, "never"},
  };
  for (const auto& expected : kCases) {
    const History history{.now = expected.now, .start = Utc(1, 1), .last_delivery = expected.last};
    EXPECT_EQ(TextOf(FindNextTime(expected.schedule, history)), expected.next)
        << "line " << expected.line;
  }
}

// A delivery that lies ahead of the clock was made before that was set back. By a little: then it
// isn't repeated. By more: then the schedule doesn't wait until the clock is there again.
TEST_F(NextTimeTest, CountsDeliveriesAheadOfTheClock) {
  const datetime_t now = Utc(1, 6, 8, 59, 55);
  const datetime_t soon = Utc(1, 6, 9);
  const datetime_t next_year{soon.ticks + 365 * datetime::kDay};
  const struct {
    int line;
    anyptr_t schedule;
    datetime_t last;
    const char* next;
  } kCases[] = {
      {__LINE__, Daily(1, TimeOfDay(10)), soon, "01-07T09:00:00"},
      {__LINE__, Daily(1, TimeOfDay(10)), next_year, "01-06T09:00:00"},
      {__LINE__, Weekly(kMonday, TimeOfDay(10)), soon, "01-13T09:00:00"},
      {__LINE__, Weekly(kMonday, TimeOfDay(10)), next_year, "01-06T09:00:00"},
      {__LINE__, Seconds(3600), soon, "01-06T10:00:00"},
      {__LINE__, Since(Utc(1, 1), Seconds(3600)), soon, "01-06T10:00:00"},
      {__LINE__, Seconds(2), soon, "01-06T08:59:56"},
      {__LINE__, With(kScheduleCatchUp, Seconds(2)), next_year, "01-06T08:59:56"},
      {__LINE__, Exact(soon), next_year, "never"},
  };
  for (const auto& expected : kCases) {
    const History history{.now = now, .start = Utc(1, 1), .last_delivery = expected.last};
    EXPECT_EQ(TextOf(FindNextTime(expected.schedule, history)), expected.next)
        << "line " << expected.line;
  }
}

TEST_F(NextTimeTest, AWindowThatBeginsInTheSkippedHourOpensWhenTheClockIsSet) {
  ScheduleConditions conditions;
  conditions.from = TimeOfDay(2, 45);
  conditions.duration = TimeOfDay(0, 30);
  datetime_t next;
  EXPECT_EQ(TestWindow(conditions, WallClock::Local(), Utc(3, 30), &next), sFalse);
  EXPECT_EQ(next, Utc(3, 30, 1));
}

TEST_F(NextTimeTest, KeepsToItsWindows) {
  const datetime_t monday9 = Utc(1, 6, 8);
  const struct {
    int line;
    anyptr_t schedule;
    const char* next;
  } kCases[] = {
      {__LINE__, OnMondayNight(Seconds(5 * 3600)), "01-07T01:00:00"},
      {__LINE__, OnMondayNight(Seconds(24 * 3600)), "01-07T00:00:00"},
      {__LINE__, OnMondayNight(InUtc(Daily(1, TimeOfDay(21)))), "never"},
      {__LINE__, OnMondayNight(Daily(1, TimeOfDay(1))), "01-07T00:00:00"},
      {__LINE__, OnMondayNight(Weekly(kTuesday, TimeOfDay(23))), "never"},
      {__LINE__, OnMondayNight(Weekly(kEveryDay, TimeOfDay(23))), "01-06T22:00:00"},
      {__LINE__, OnMondayNight(Monthly(0x7FFFFFFF, TimeOfDay(23))), "01-06T22:00:00"},
      {__LINE__, OnMondayNight(Exact(Utc(1, 6, 20, 59))), "never"},
      {__LINE__, OnMondayNight(Exact(Utc(1, 6, 21))), "01-06T21:00:00"},
      {__LINE__, OnMondayNight(OnStart(0)), "01-06T21:00:00"},
      {__LINE__, Until(Utc(1, 6, 22), OnMondayNight(Daily(1, TimeOfDay(23)))), "never"},
      {__LINE__, Until(Utc(1, 6, 23), OnMondayNight(Daily(1, TimeOfDay(23)))), "01-06T22:00:00"},
      {__LINE__, Until(Utc(1, 6), OnMondayNight(OnStart(0))), "never"},
  };
  for (const auto& expected : kCases) {
    const History history{.now = monday9, .start = Utc(1, 1)};
    EXPECT_EQ(TextOf(FindNextTime(expected.schedule, history)), expected.next)
        << "line " << expected.line;
  }
}

// What was missed while nothing ran comes once, at once, or when its window opens.
TEST_F(NextTimeTest, CatchesUp) {
  const datetime_t now = Utc(1, 9, 12);
  const datetime_t last = Utc(1, 1, 9);
  const struct {
    int line;
    anyptr_t schedule;
    const char* next;
  } kCases[] = {
      {__LINE__, Weekly(kEveryDay, TimeOfDay(10)), "01-10T09:00:00"},
      {__LINE__, With(kScheduleCatchUp, Weekly(kEveryDay, TimeOfDay(10))), "01-02T09:00:00"},
      {__LINE__, With(kScheduleCatchUp, Since(last, Weekly(kEveryDay, TimeOfDay(10)))),
       "01-09T12:00:00"},
      {__LINE__, With(kScheduleCatchUp, Since(last, Seconds(3600))), "01-09T12:00:00"},
      {__LINE__, With(kScheduleCatchUp, Since(last, Seconds(3600 * 24 * 10))), "01-11T09:00:00"},
      {__LINE__, With(kScheduleCatchUp, OnMondayNight(Daily(1, TimeOfDay(10)))), "01-13T21:00:00"},
      {__LINE__, With(kScheduleCatchUp, Since(last, Exact(Utc(1, 5)))), "01-09T12:00:00"},
  };
  for (const auto& expected : kCases) {
    const History history{.now = now, .start = now, .last_delivery = last};
    EXPECT_EQ(TextOf(FindNextTime(expected.schedule, history)), expected.next)
        << "line " << expected.line;
  }
}

TEST_F(NextTimeTest, KeepsToTheWallClockWhenThatIsSet) {
  const anyptr_t at_half_past_two = Daily(1, TimeOfDay(2, 30));
  const struct {
    int line;
    anyptr_t schedule;
    datetime_t now;
    datetime_t last;
    const char* next;
  } kCases[] = {
      {__LINE__, Daily(1, TimeOfDay(10)), Utc(3, 29, 12), kNotYet, "03-30T08:00:00"},
      {__LINE__, Daily(1, TimeOfDay(10)), Utc(10, 25, 12), kNotYet, "10-26T09:00:00"},
      // On 30 March there is no 02:30.
      {__LINE__, at_half_past_two, Utc(3, 29, 12), kNotYet, "03-31T00:30:00"},
      // On 26 October it comes twice, and whoever had the first is done.
      {__LINE__, at_half_past_two, Utc(10, 25, 12), kNotYet, "10-26T00:30:00"},
      {__LINE__, at_half_past_two, Utc(10, 26, 1, 10), kNotYet, "10-26T01:30:00"},
      {__LINE__, at_half_past_two, Utc(10, 26, 1, 10), Utc(10, 26, 0, 30), "10-27T01:30:00"},
      // Periods of seconds know no clock.
      {__LINE__, Since(Utc(10, 26), Seconds(3600)), Utc(10, 26, 0, 59), kNotYet, "10-26T01:00:00"},
      {__LINE__, Since(Utc(10, 26), Seconds(3600)), Utc(10, 26, 1, 59), kNotYet, "10-26T02:00:00"},
  };
  for (const auto& expected : kCases) {
    const History history{.now = expected.now, .start = Utc(1, 1), .last_delivery = expected.last};
    EXPECT_EQ(TextOf(FindNextTime(expected.schedule, history)), expected.next)
        << "line " << expected.line;
  }
}

// On 26 October, 02:45 is shown at 00:45 and at 01:45 UTC, and in between the window is closed
// again.
TEST_F(NextTimeTest, AWindowThatBeginsInTheRepeatedHourOpensTwice) {
  SecondsSchedule schedule = Seconds(90 * 60);
  schedule.conditions = {.from = TimeOfDay(2, 45),
                         .duration = TimeOfDay(4),
                         .weekDays = kSunday,
                         .scheduleFrom = Utc(10, 25, 23, 52),
                         .scheduleTo = {}};
  const History history{.now = Utc(10, 26), .start = Utc(1, 1)};
  EXPECT_EQ(TextOf(FindNextTime(anyptr_t(schedule), history)), "10-26T02:52:00");
}

// Stored schedules may hold any numbers.
TEST_F(NextTimeTest, TakesAnyNumbers) {
  std::minstd_rand random(1);
  const auto number = [&] {
    constexpr std::uint32_t kNumbers[] = {0, 1, 86'399, 0x7FFFFFFF, 0xFFFFFFFF};
    return kNumbers[random() % std::size(kNumbers)];
  };
  const auto time = [&] {
    const datetime_t kTimes[] = {{0}, {1}, Utc(1, 6), {~std::uint64_t{0} >> 1}, kNotYet};
    return kTimes[random() % std::size(kTimes)];
  };
  for (int i = 0; i < 5'000; ++i) {
    const anyptr_t schedules[] = {
        Daily(number(), number()), Weekly(0x7F, number()), Monthly(1, number()),
        Seconds(number()),         Exact(time()),          OnStart(number())};
    for (const anyptr_t& schedule : schedules) {
      ScheduleBase& base = *BaseOf(schedule);
      base.flags = number();
      base.conditions.from = number();
      base.conditions.duration = number();
      base.conditions.scheduleFrom = time();
      base.conditions.scheduleTo = time();
      const History history{.now = Utc(1, 7), .start = Utc(1, 7), .last_delivery = time()};
      const std::optional<datetime_t> next = FindNextTime(schedule, history);
      EXPECT_TRUE(!next || datetime::SplitTime(*next));
    }
  }
}

TEST_F(NextTimeTest, TestsWindows) {
  ScheduleConditions night;
  night.from = TimeOfDay(22);
  night.duration = TimeOfDay(4);
  night.weekDays = kMonday;
  night.scheduleTo = Utc(1, 20);
  const struct {
    int line;
    datetime_t time;
    result_t result;
    datetime_t next;
  } kCases[] = {
      {__LINE__, Utc(1, 6, 21, 59, 59), sFalse, Utc(1, 6, 22)},
      {__LINE__, Utc(1, 6, 22), sOk, Utc(1, 6, 22)},
      {__LINE__, Utc(1, 7, 2), sOk, Utc(1, 7, 2)},
      {__LINE__, Utc(1, 7, 2, 0, 1), sFalse, Utc(1, 13, 22)},
      {__LINE__, Utc(1, 14, 3), eNotMatched, Utc(1, 14, 3)},  // the next one would be too late
      {__LINE__, Utc(1, 20), eNotMatched, Utc(1, 20)},
  };
  for (const auto& expected : kCases) {
    datetime_t next;
    EXPECT_EQ(TestWindow(night, WallClock::Utc(), expected.time, &next), expected.result)
        << "line " << expected.line;
    EXPECT_EQ(next, expected.next) << "line " << expected.line;
  }
  datetime_t next;
  night.duration = 0;  // then nothing else counts
  EXPECT_EQ(TestWindow(night, WallClock::Utc(), Utc(1, 20), &next), sOk);
}

}  // namespace
}  // namespace oxu::scheduler
