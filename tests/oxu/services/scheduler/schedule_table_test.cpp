#include "oxu/services/scheduler/schedule_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "oxu/services/scheduler/schedule_kinds.h"
#include "schedules.h"
#include "support/collecting_tracer.h"
#include "zone.h"

namespace oxu::scheduler {
namespace {

constexpr schedule_receiver_id_t kReceiver = {0x6B, 0x29, 0xFC, 0x40, 0xCA};
constexpr char kKeyText[] = "r_6B29FC40-CA00-0000-0000-000000000000.7";
constexpr ScheduleKey kKey{kReceiver, 7};

class ScheduleTableTest : public testing::Test {
 protected:
  ScheduleTableTest() { SetCentralEuropeanTime(); }

  // The one schedule that is due.
  FiredSchedule TakeOne() {
    const auto due = table_.TakeDue(now_);
    EXPECT_EQ(due.size(), 1u);
    return due.empty() ? FiredSchedule() : due[0];
  }
  void Advance(std::int64_t seconds) { now_.ticks += seconds * datetime::kSecond; }
  datetime_t After(std::uint64_t seconds) const {
    return {now_.ticks + seconds * datetime::kSecond};
  }

  datetime_t now_ = Utc(1, 6, 8);
  ObjectPtr<CollectingTracer> tracer_ = MakeObject<CollectingTracer>();
  ScheduleTable table_{tracer_, now_};
};

TEST_F(ScheduleTableTest, RefusesWhatNeverFires) {
  for (const anyptr_t& schedule :
       {anyptr_t(), anyptr_t(Seconds(0)), anyptr_t(Daily(0, 0)), anyptr_t(Weekly(0x80, 0)),
        anyptr_t(Weekly(1, 86400)), anyptr_t(Monthly(0, 0)), anyptr_t(SchedulerSettings())}) {
    EXPECT_EQ(table_.Set(kKey, schedule, now_), eInvalidArgument);
  }
  anyptr_t found;
  EXPECT_EQ(table_.Get(kKey, &found), eNotFound);
  EXPECT_EQ(table_.Remove(kKey), eNotFound);
}

TEST_F(ScheduleTableTest, FillsInWhenAScheduleBegins) {
  const auto conditions = [&] {
    anyptr_t found;
    EXPECT_EQ(table_.Get(kKey, &found), sOk);
    return BaseOf(found)->conditions;
  };
  EXPECT_EQ(table_.Set(kKey, Seconds(10), now_), sOk);
  EXPECT_EQ(conditions().scheduleFrom, now_);
  EXPECT_EQ(conditions().duration, 86'399u);

  const datetime_t begin = now_;
  Advance(60);
  SecondsSchedule own = Seconds(10);
  own.conditions.scheduleFrom = now_;
  EXPECT_EQ(table_.Set({kReceiver, 8}, own, now_), sOk);
  EXPECT_EQ(table_.Set(kKey, Seconds(20), now_), sOk);
  EXPECT_EQ(conditions().scheduleFrom, begin);
  EXPECT_EQ(conditions().duration, 86'399u);
  EXPECT_EQ(table_.Set(kKey, own, now_), sOk);
  EXPECT_EQ(conditions().scheduleFrom, now_);
  EXPECT_EQ(conditions().duration, 0u);

  vector_t<ScheduleDescriptor> all;
  table_.GetAllOf(kReceiver, &all);
  EXPECT_EQ(all.size(), 2u);
  table_.GetAllOf({}, &all);
  EXPECT_EQ(all.size(), 0u);
}

TEST_F(ScheduleTableTest, DeliversAsOftenAsAllowed) {
  for (const std::uint32_t flags : {0u, std::uint32_t{kScheduleDeleteWhenDone}}) {
    SecondsSchedule twice = With(flags, Seconds(10));
    twice.executionCount = 2;
    EXPECT_EQ(table_.Set(kKey, twice, now_), sOk);
    for (int delivery = 0; delivery < 2; ++delivery) {
      EXPECT_EQ(table_.GetNearestTime(), After(10));
      Advance(10);
      const FiredSchedule fired = TakeOne();
      EXPECT_FALSE(table_.GetNearestTime().IsValid());  // until it has been delivered
      EXPECT_TRUE(table_.IsAllowed(fired, now_));
      EXPECT_TRUE(table_.OnDelivery(fired, now_));
    }
    EXPECT_FALSE(table_.GetNearestTime().IsValid());
    anyptr_t found;
    EXPECT_EQ(table_.Get(kKey, &found), flags == 0 ? sOk : eNotFound);
  }
  EXPECT_TRUE(tracer_->Contains("schedule count exceeded: disabled"));
  EXPECT_TRUE(tracer_->Contains("schedule count exceeded: marked for deletion"));
}

TEST_F(ScheduleTableTest, IgnoresDeliveriesOfFormerSchedules) {
  table_.Set(kKey, Seconds(10), now_);
  Advance(10);
  const FiredSchedule fired = TakeOne();
  SecondsSchedule once = Seconds(30);
  once.executionCount = 1;
  table_.Set(kKey, once, now_);
  EXPECT_FALSE(table_.IsAllowed(fired, now_));
  EXPECT_FALSE(table_.OnDelivery(fired, now_));
  table_.OnFailure(fired, true, now_);
  EXPECT_EQ(table_.GetNearestTime(), After(20));
}

TEST_F(ScheduleTableTest, WaitsForItsReceiver) {
  table_.Set(kKey, Seconds(10), now_);
  Advance(10);
  table_.OnFailure(TakeOne(), false, now_);
  EXPECT_FALSE(table_.GetNearestTime().IsValid());
  table_.OnReceiverAttached({}, now_);
  EXPECT_FALSE(table_.GetNearestTime().IsValid());
  Advance(3);
  table_.OnReceiverAttached(kReceiver, now_);
  EXPECT_EQ(table_.GetNearestTime(), After(7));
  EXPECT_TRUE(tracer_->Contains(std::string("schedule re-enabled: ") + kKeyText));
}

TEST_F(ScheduleTableTest, CountsFailuresUnlessItCatchesUp) {
  for (const std::uint32_t flags : {0u, std::uint32_t{kScheduleCatchUp}}) {
    SecondsSchedule once = With(flags, Seconds(10));
    once.executionCount = 1;
    table_.Set(kKey, once, now_);
    Advance(10);
    table_.OnFailure(TakeOne(), true, now_);
    EXPECT_EQ(table_.GetNearestTime().IsValid(), flags != 0);
  }
}

TEST_F(ScheduleTableTest, PostponesByUpToTheGivenTime) {
  SecondsSchedule late = Seconds(10);
  late.postponeTime = 5'000;
  table_.Set(kKey, late, now_);
  EXPECT_EQ(table_.GetNearestTime(), After(15));
  for (int i = 0; i < 100; ++i) {
    table_.Set(kKey, With(kSchedulePostponeRandomly, late), now_);
    EXPECT_GE(table_.GetNearestTime(), After(10));
    EXPECT_LT(table_.GetNearestTime(), After(15));
  }
}

// A new table stands for a restart.
TEST_F(ScheduleTableTest, KeepsItsStateInWhatIsStored) {
  table_.Set(kKey, Seconds(10), now_);
  table_.Set({kReceiver, 1}, OnStart(5), now_);
  table_.Set({kReceiver, 2}, Exact(After(10)), now_);
  table_.Set({kReceiver, 3}, With(kScheduleDisabled, Seconds(1)), now_);
  Advance(10);
  for (const FiredSchedule& fired : table_.TakeDue(now_)) {
    EXPECT_NE(fired.key.schedule, 1u);
    EXPECT_TRUE(table_.OnDelivery(fired, now_));
  }
  auto stored = table_.TakeChanged();
  ASSERT_TRUE(stored);
  EXPECT_FALSE(table_.TakeChanged());
  table_.MarkChanged();
  EXPECT_TRUE(table_.TakeChanged());

  Advance(1);
  ScheduleTable restarted(tracer_, now_);
  restarted.Restore(*std::move(stored), now_);
  EXPECT_EQ(restarted.GetNearestTime(), After(5));
  Advance(5);
  const auto due = restarted.TakeDue(now_);
  ASSERT_EQ(due.size(), 1u);
  EXPECT_EQ(due[0].key.schedule, 1u);
  EXPECT_TRUE(restarted.OnDelivery(due[0], now_));
  EXPECT_EQ(restarted.GetNearestTime(), After(4));
}

TEST_F(ScheduleTableTest, FollowsTheClocks) {
  table_.Set(kKey, Daily(1, TimeOfDay(12)), now_);
  EXPECT_EQ(table_.GetNearestTime(), Utc(1, 6, 11));
  SetZone("EST5EDT,M3.2.0,M11.1.0");
  EXPECT_TRUE(table_.TakeDue(now_).empty());
  EXPECT_EQ(table_.GetNearestTime(), Utc(1, 6, 17));
  EXPECT_TRUE(tracer_->Contains("local time has shifted: 3600 -> -18000"));

  now_ = Utc(1, 2);
  EXPECT_TRUE(table_.TakeDue(now_).empty());
  EXPECT_TRUE(tracer_->Contains(
      "global time has shifted back: 2025-01-06 08:00:00.000 GMT -> 2025-01-02 00:00:00.000 GMT"));
}

// Whether the process runs on or is started anew.
TEST_F(ScheduleTableTest, GoesOnAfterAnyStepOfTheClock) {
  constexpr std::int64_t kYear = 365 * kDaySeconds;
  for (const bool restarts : {false, true}) {
    std::optional<ScheduleTable> table(std::in_place, tracer_, now_);
    ASSERT_EQ(table->Set(kKey, Seconds(10), now_), sOk);
    for (const std::int64_t step : {-3600l, 0l, -5l, 3600l, 20 * kYear, -30 * kYear, kDaySeconds,
                                    -7l, -kDaySeconds, kYear, -2 * kYear}) {
      Advance(step);
      if (restarts) {
        auto stored = *table->TakeChanged();
        table.emplace(tracer_, now_);
        table->Restore(std::move(stored), now_);
      }
      for (int delivery = 0; delivery < 3; ++delivery) {
        table->HasDue(now_);
        EXPECT_LE(table->GetNearestTime(), After(15)) << "after a step of " << step;
        Advance(15);
        const auto due = table->TakeDue(now_);
        ASSERT_EQ(due.size(), 1u) << "after a step of " << step;
        EXPECT_TRUE(table->OnDelivery(due[0], now_));
      }
    }
  }
}

TEST_F(ScheduleTableTest, RunsOnceThoughTheClockIsSetBackMeanwhile) {
  SecondsSchedule postponed = Seconds(3600);
  postponed.postponeTime = 600'000;
  table_.Set(kKey, postponed, now_);
  Advance(3660);
  EXPECT_FALSE(table_.HasDue(now_));
  Advance(-120);  // to before its time, but it was only to wait for nine minutes more
  EXPECT_FALSE(table_.HasDue(now_));
  EXPECT_EQ(table_.GetNearestTime(), After(540));
  table_.Remove(kKey);

  table_.Set(kKey, OnStart(60), now_);
  table_.Set({kReceiver, 8}, Exact(After(60)), now_);
  ScheduleTable restarted(tracer_, now_);
  restarted.Restore(*table_.TakeChanged(), now_);
  Advance(60);
  const auto due = restarted.TakeDue(now_);
  EXPECT_EQ(due.size(), 2u);
  Advance(-kDaySeconds);
  for (const FiredSchedule& fired : due) EXPECT_TRUE(restarted.OnDelivery(fired, now_));
  EXPECT_FALSE(restarted.HasDue(now_));
  EXPECT_FALSE(restarted.GetNearestTime().IsValid());
}

TEST_F(ScheduleTableTest, TracesSchedules) {
  WeeklySchedule weekly = Weekly(0x41, 36'000);
  weekly.conditions.scheduleFrom = now_;
  table_.Set(kKey, weekly, now_);
  EXPECT_TRUE(tracer_->Contains(
      std::string("set schedule: ") + kKeyText +
      " = WeeklySchedule{flags: 0x0, count: 0, postpone: 0, time type: 0, conditions: {from: 0, "
      "duration: 0, week days: 0x7f, month days: 0x7fffffff, from date: 2025-01-06 08:00:00.000 "
      "GMT, to date: <not set>}{week days: 0x41days, time: 36000"));
}

}  // namespace
}  // namespace oxu::scheduler
