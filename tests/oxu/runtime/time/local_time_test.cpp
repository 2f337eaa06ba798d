#include "oxu/runtime/time/local_time.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

#include "oxu/runtime/time/clock.h"

namespace oxu::datetime {
namespace {

constexpr char kBerlin[] = "CET-1CEST,M3.5.0,M10.5.0/3";
constexpr char kSydney[] = "AEST-10AEDT,M10.1.0,M4.1.0/3";
constexpr char kCaracas[] = "<-0430>4:30";

class LocalTimeTest : public testing::Test {
 protected:
  static void SetZone(const char* zone) {
    setenv("TZ", zone, 1);
    tzset();
  }
  void TearDown() override {
    unsetenv("TZ");
    tzset();
  }
};

TEST_F(LocalTimeTest, AppliesTheRulesOfTheDay) {
  const struct {
    const char* zone;
    SystemTime local;
    const char* utc;
    bool daylight;
  } kCases[] = {
      {kBerlin, {.year = 2024, .month = 1, .day = 15, .hour = 12}, "2024-01-15T11", false},
      {kBerlin, {.year = 2024, .month = 7, .day = 15, .hour = 12}, "2024-07-15T10", true},
      // Set forward on 31 March, the last day of its month: 02:30 never was.
      {kBerlin, {.year = 2024, .month = 3, .day = 31, .hour = 1}, "2024-03-31T00", false},
      {kBerlin,
       {.year = 2024, .month = 3, .day = 31, .hour = 2, .minute = 30},
       "2024-03-31T00",
       true},
      {kBerlin, {.year = 2024, .month = 3, .day = 31, .hour = 3}, "2024-03-31T01", true},
      // Set back on 27 October: 02:30 was twice.
      {kBerlin,
       {.year = 2024, .month = 10, .day = 27, .hour = 2, .minute = 30},
       "2024-10-27T00",
       true},
      {kBerlin, {.year = 2024, .month = 10, .day = 27, .hour = 3}, "2024-10-27T02", false},
      {kSydney, {.year = 2024, .month = 1, .day = 15, .hour = 12}, "2024-01-15T01", true},
      {kSydney, {.year = 2024, .month = 7, .day = 15, .hour = 12}, "2024-07-15T02", false},
      {kCaracas, {.year = 2024, .month = 12, .day = 31, .hour = 20}, "2025-01-01T00", false},
      {kSydney, {.year = 1601, .month = 1, .day = 1}, "1601-01-01T00", true},
  };
  for (const auto& test : kCases) {
    SetZone(test.zone);
    const SystemTime& local = test.local;
    const datetime_t utc = FromLocalCalendarFields(local.year, local.month - 1, local.day,
                                                   local.hour, local.minute, 0, 0, 0);
    EXPECT_TRUE(std::string_view(ToText(utc)).starts_with(test.utc));
    bool daylight = true;
    GetTimeZoneBias(*JoinTime(local), ClockKind::kLocal, &daylight);
    EXPECT_EQ(daylight, test.daylight) << std::string_view(ToText(local));
  }
}

TEST_F(LocalTimeTest, GivesTheBiasOfAMoment) {
  SetZone(kBerlin);
  const datetime_t summer = *JoinTime({.year = 2024, .month = 7, .day = 1});
  bool daylight = true;
  EXPECT_EQ(GetTimeZoneBias(summer, ClockKind::kUtc, &daylight), -2 * kHour);
  EXPECT_TRUE(daylight);
  daylight = false;
  EXPECT_EQ(GetTimeZoneBias(summer, ClockKind::kUtc, &daylight), -1 * kHour);
  EXPECT_FALSE(daylight);
}

TEST(StopwatchTest, CountsMilliseconds) {
  EXPECT_EQ(Stopwatch(1000).ElapsedMilliseconds(1000 + 25'000), 2u);
  EXPECT_EQ(Stopwatch(1000).ElapsedMilliseconds(0), 0u);
}

}  // namespace
}  // namespace oxu::datetime
