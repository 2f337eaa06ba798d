#include "oxu/runtime/time/calendar.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>

#include "oxu/runtime/trace/trace_stream.h"
#include "support/collecting_tracer.h"

namespace oxu::datetime {
namespace {

static_assert(JoinTime({.year = 1601, .month = 1, .day = 1}) == datetime_t{0});
static_assert(JoinTime({.year = 1970, .month = 1, .day = 1}) == datetime_t{116444736000000000});
static_assert(IsLeapYear(2000) && !IsLeapYear(1900));
static_assert(DaysBeforeMonth(2, 2024) == 60 && DaysBeforeMonth(12, 2024) == 0);
static_assert(DaysInMonth(1, 2024) == 29 && DaysInMonth(11, 2024) == 31 && DaysInMonth(12, 1) == 0);
static_assert(MakeDuration(1, -2, 30) == 22 * kHour + 30 * kMinute);

TEST(CalendarTest, AgreesWithTheStandardLibraryOnEachDay) {
  using namespace std::chrono;
  constexpr sys_days kFirst = 1601y / January / 1;
  constexpr std::uint64_t kDays = (sys_days(30827y / December / 31) - kFirst).count();
  constexpr std::uint64_t kCycle = 146'097;
  // The first 400 years whole, then a stride that meets every day of the year.
  for (std::uint64_t day = 0; day <= kDays; day += day < kCycle ? 1 : 97) {
    const datetime_t time{day * kDay + 86'399'999 * kMillisecond};
    const year_month_day date = kFirst + days(day);
    const std::optional<SystemTime> fields = SplitTime(time);
    ASSERT_TRUE(fields);
    ASSERT_EQ(fields->year, int(date.year())) << day;
    ASSERT_EQ(fields->month, unsigned(date.month())) << day;
    ASSERT_EQ(fields->day, unsigned(date.day())) << day;
    ASSERT_EQ(fields->day_of_week, weekday(date).c_encoding()) << day;
    ASSERT_EQ(JoinTime(*fields), time) << day;
  }
}

TEST(CalendarTest, RefusesFieldsOutOfTheirRange) {
  const SystemTime kFields[] = {
      {.year = 1600, .month = 12, .day = 31},
      {.year = 30828, .month = 1, .day = 1},
      {.year = 2024, .month = 0, .day = 1},
      {.year = 2024, .month = 13, .day = 1},
      {.year = 2024, .month = 1, .day = 0},
      {.year = 2023, .month = 2, .day = 29},
      {.year = 2024, .month = 1, .day = 1, .hour = 24},
      {.year = 2024, .month = 1, .day = 1, .minute = 60},
      {.year = 2024, .month = 1, .day = 1, .second = 60},
      {.year = 2024, .month = 1, .day = 1, .millisecond = 1000},
  };
  for (const SystemTime& fields : kFields) {
    EXPECT_FALSE(JoinTime(fields)) << std::string_view(ToText(fields));
  }
}

template <class Convert>
void ExpectError(Convert convert, std::u16string_view message) {
  try {
    convert();
    ADD_FAILURE() << "did not raise";
  } catch (const SystemException& error) {
    EXPECT_EQ(error.GetResultCode(), eInvalidArgument);
    EXPECT_TRUE(error.GetDescription().starts_with(message));
    EXPECT_STREQ(error.position().file, "calendar.cpp");
  }
}

TEST(CalendarTest, RaisesWhatCannotBeConverted) {
  ExpectError([] { ToSystemTime({std::uint64_t{1} << 63}); },
              u"Cannot convert a file time to system time format: 9223372036854775808: ");
  ExpectError([] { FromCalendarFields(2023, 1, 29, 1, 2, 3, 4, 0); },
              u"Cannot convert system time to file time: 2023-02-29 01:02:03.004: ");
  ExpectError([] { FromUnixTime(922'337'203'686); }, u"Invalid timestamp: epoch: ");
  ExpectError([] { FromUnixTime(-922'337'203'686); }, u"Invalid timestamp: epoch: ");
}

TEST(CalendarTest, GivesTheDayOfTheYear) {
  const datetime_t time = FromCalendarFields(2024, 11, 31, 0, 0, 0, 7, 89);
  const CalendarFields fields = ToCalendarFields(time);
  EXPECT_EQ(fields.month, 11);
  EXPECT_EQ(fields.day, 31);
  EXPECT_EQ(fields.millisecond, 7);
  EXPECT_EQ(fields.day_of_year, 365);
  EXPECT_EQ(fields.day_of_week, 2);
  EXPECT_EQ(time.ticks % kMillisecond, 890u);
}

TEST(CalendarTest, CountsFromTheUnixEpoch) {
  EXPECT_EQ(FromUnixTime(0).ticks, 116'444'736'000'000'000);
  EXPECT_EQ(FromUnixTime(-kUnixEpochSeconds).ticks, 0u);
  EXPECT_EQ(FromUnixTime(-kUnixEpochSeconds - 1).ticks, 0 - std::uint64_t{kSecond});
}

TEST(CalendarTest, WritesTimesIntoTraceLines) {
  const datetime_t time = FromCalendarFields(2024, 0, 2, 3, 4, 5, 6, 0);
  CalendarTime east{ToCalendarFields(time), time};
  east.zone_offset = MakeDuration(0, 5, 30);
  CalendarTime west = east;
  west.zone_offset = MakeDuration(0, 0, -45);

  const auto tracer = MakeObject<CollectingTracer>();
  Trace(tracer.get(), kTraceInfo) << time << ' ' << east << ' ' << west << ' '
                                  << datetime_t::Invalid() << ' ' << datetime_t{~0ull - 1};
  EXPECT_EQ(tracer->lines().at(0).text,
            "2024-01-02T03:04:05.006Z 2024-01-02T03:04:05.006+05:30 "
            "2024-01-02T03:04:05.006-00:45 InvalidDateTime 18446744073709551614");
}

}  // namespace
}  // namespace oxu::datetime
