/*
 * Runs the scheduler with a real timer, with a timer that runs nothing and with no timer, while
 * its schedules are kept in an XML text owned by the fixture. A test makes a scheduler from the
 * service locator, sets schedules for one receiver id and attaches a receiver whose lambda records
 * or checks the calls. Storage opened anew over the same text plays the part of a restart: what
 * one scheduler saved there, the next one loads. The later tests deliver concurrently, end the
 * scheduler from inside a callback and mix calls from several threads.
 */
#include <atomic>
#include <functional>
#include <latch>
#include <map>
#include <optional>
#include <random>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <oxu/services/scheduler.h>

#include <oxu/host/persistent_storage.h>
#include "oxu/runtime/time/clock.h"
#include "oxu/serialization/xml_storage/xml_storage_factory.h"
#include "oxu/services/scheduler/scheduler_facade.h"
#include "oxu/threading/timer/timer.h"
#include "platform/threads/event.h"
#include "schedules.h"
#include "support/pool_fixture.h"

namespace oxu::scheduler {
namespace {

constexpr schedule_receiver_id_t kOwnReceiver = {1};

// Hands each call to a lambda, on whichever thread delivers it, so a lambda that can run
// concurrently must synchronize what it touches. It reports sOk whatever the lambda found;
// failures show up only through the test's own checks.
class Receiver : public Implements<IScheduleReceiver> {
 public:
  explicit Receiver(std::function<void(std::uint32_t)> on_schedule)
      : on_schedule_(std::move(on_schedule)) {}
  result_t OnSchedule(std::uint32_t schedule_id) override {
    on_schedule_(schedule_id);
    return sOk;
  }

 private:
  const std::function<void(std::uint32_t)> on_schedule_;
};

// A host whose persistent storage is an XML text.
class SchedulerTest : public ThreadPoolTest {
 protected:
  // The timer and the storage are in the locator before a test can make a scheduler. Tests that
  // need another timer replace this one first.
  SchedulerTest() {
    const auto pool = NewPool1({.MinimumThreads = 1, .MaximumThreads = 4});
    services_.locator->Set(ObjectPtr<ITimer>(Object<Timer>::New(services_.tracer, pool)));
    OpenStorage();
  }
  // The storage works on stored_, which is destroyed before the services of the base class. It
  // therefore has to leave the locator here, while the text still exists.
  ~SchedulerTest() override {
    services_.locator->Set(ITimer::Id, 0, nullptr);
    services_.locator->Set(IPersistentStorage::Id, 0, nullptr);
  }

  void OpenStorage() {
    // The locator drops the old storage before the text is parsed again, so that anything written
    // on its release is already in stored_.
    services_.locator->Set(IPersistentStorage::Id, 0, nullptr);
    ObjectPtr<IStorage> root;
    const auto factory = MakeObject<XmlStorageFactory>(services_.locator.get());
    ASSERT_EQ(factory->CreateFromWideString(&stored_, false, root.Ref()), sOk);
    services_.locator->Set(
        ObjectPtr<IPersistentStorage>(MakeObject<host::PersistentStorage>(std::move(root))));
  }

  // Returns the bare result for tests that expect creation to fail; NewScheduler is for those that
  // expect it to succeed.
  result_t Create(ObjectPtr<SchedulerFacade>& scheduler) {
    return Object<SchedulerFacade>::CreateInstance(services_.locator.get(), scheduler);
  }
  ObjectPtr<SchedulerFacade> NewScheduler() {
    ObjectPtr<SchedulerFacade> scheduler;
    EXPECT_EQ(Create(scheduler), sOk);
    return scheduler;
  }
  ObjectPtr<SchedulerFacade> Restart(ObjectPtr<SchedulerFacade> scheduler) {
    // The shutdown has to come before OpenStorage, which parses the text as it stands at that
    // moment. Schedules saved later would be missing from the new scheduler.
    EXPECT_EQ(scheduler->Shutdown(), sOk);
    OpenStorage();
    return NewScheduler();
  }

  std::string stored() const { return text::ToUtf8(stored_).c_str(); }
  // Replaces only the first occurrence, and fails the test if there is none, so that a changed
  // format cannot turn an edit into a no-op. Shut the scheduler down first; the reopened storage
  // then serves the edited text to the next one.
  void ReplaceStored(const std::string& old, const std::string& by) {
    std::string text = stored();
    const std::size_t place = text.find(old);
    ASSERT_NE(place, text.npos) << text;
    stored_ = text::ToWideLossy(text.replace(place, old.size(), by));
    OpenStorage();
  }

  static datetime_t Now() { return datetime::Current(); }
  // It is due at once, whenever that is.
  static ExactTimeSchedule AtOnce() { return With(kScheduleCatchUp, Exact(Now())); }

  // Outlives each scheduler of a test and carries the schedules from one to the next. The storage
  // is given its address, so it must stay in place while a storage is open.
  wstring_t stored_;
};

TEST_F(SchedulerTest, CallsReceiversInTime) {
  const auto scheduler = NewScheduler();
  platform::Event called(platform::Event::kAutoReset);
  const datetime_t time{Now().ticks + 200 * datetime::kMillisecond};
  const auto receiver = MakeObject<Receiver>([&](std::uint32_t schedule) {
    EXPECT_EQ(schedule, 7u);
    EXPECT_GE(Now(), time);
    called.Set();
  });
  EXPECT_EQ(scheduler->StartScheduling(), sOk);
  // The receiver is attached only afterwards. The catch-up flag keeps the schedule deliverable
  // even if this thread is held up for more than the 200 ms in between.
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 7, With(kScheduleCatchUp, Exact(time))), sOk);
  EXPECT_EQ(scheduler->AttachReceiver(kOwnReceiver, receiver.get()), sOk);
  called.Wait();

  ObjectPtr<IScheduleReceiver> found;
  EXPECT_EQ(scheduler->GetReceiver(kOwnReceiver, found.Ref()), sOk);
  EXPECT_EQ(found, receiver);
  EXPECT_EQ(scheduler->DetachReceiver(kOwnReceiver), sOk);
  // A second detach finds nothing to remove and says so, which also proves that the first one took
  // effect.
  EXPECT_EQ(scheduler->DetachReceiver(kOwnReceiver), eNotFound);
  EXPECT_EQ(scheduler->GetReceiver(kOwnReceiver, found.Ref()), eNotFound);
}

// Runs nothing by itself.
class IdleTimer : public Implements<ITimer> {
 public:
  // Keeps one delay for each task; arming a task again replaces the delay, as with a one-shot
  // timer.
  result_t Set(IRunnable* task, duration_t delay) override {
    delays[task] = delay;
    return sOk;
  }
  result_t SetRepeating(IRunnable*, duration_t, duration_t) override { return eNotImplemented; }
  result_t SetPeriodic(IRunnable*, duration_t) override { return eNotImplemented; }
  // Tells by sFalse that the task was not armed.
  result_t Cancel(IRunnable* task) override { return delays.erase(task) ? sOk : sFalse; }
  result_t CancelAndWait(IRunnable* task) override { return Cancel(task); }

  std::map<IRunnable*, duration_t> delays;
};

// The clock may be set at any time, and nobody tells.
TEST_F(SchedulerTest, LooksAtTheClockOnceAMinute) {
  // Has to replace the fixture's timer before the scheduler is made, or the scheduler might
  // already be using the real one.
  const auto timer = MakeObject<IdleTimer>();
  services_.locator->Set(ObjectPtr<ITimer>(timer));
  const auto scheduler = NewScheduler();
  EXPECT_EQ(scheduler->StartScheduling(), sOk);
  const datetime_t tomorrow{Now().ticks + 86'400 * datetime::kSecond};
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 1, Exact(tomorrow)), sOk);
  for (int minute = 0; minute < 3; ++minute) {
    // Takes the armed tasks and leaves the map empty. Run may arm a task again and so change the
    // map, which must not happen to the one being iterated. If a round arms nothing, the next one
    // fails on the empty map.
    const auto armed = std::exchange(timer->delays, {});
    ASSERT_THAT(armed, testing::Not(testing::IsEmpty()));
    for (const auto& [task, delay] : armed) {
      // The schedule is 86,400 seconds away, yet the wait may not exceed 60,000 ms. A clock that
      // is set forward is thus noticed within a minute.
      EXPECT_LE(delay, 60'000u);
      task->Run(nullptr);
    }
  }
}

TEST_F(SchedulerTest, DeliversWithoutTheTimerWhenSomethingChanges) {
  // With no timer, deliveries happen inside the calls that change something, on this thread. That
  // is why a plain vector will do and is complete once AttachReceiver returns.
  services_.locator->Set(ITimer::Id, 0, nullptr);
  const auto scheduler = NewScheduler();
  std::vector<std::uint32_t> called;
  const auto receiver = MakeObject<Receiver>([&](std::uint32_t schedule) {
    called.push_back(schedule);
    // Due, too: another round delivers it, not one within this.
    if (schedule < 3) scheduler->SetSchedule(kOwnReceiver, schedule + 1, AtOnce());
    // Were schedule 2 delivered inside the SetSchedule call made for schedule 1, the last entry
    // here would no longer be 1.
    EXPECT_EQ(called.back(), schedule);
  });
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 1, AtOnce()), sOk);
  EXPECT_THAT(called, testing::IsEmpty());  // it waits for its receiver
  EXPECT_EQ(scheduler->AttachReceiver(kOwnReceiver, receiver.get()), sOk);
  EXPECT_THAT(called, testing::ElementsAre(1, 2, 3));
}

TEST_F(SchedulerTest, GoesOnAfterARestart) {
  auto scheduler = NewScheduler();
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 1, OnStart(0)), sOk);
  // The mask 0x41 has bits 0 and 6 set, and 36,000 seconds are 10:00. Both values must come back
  // unchanged after the restart.
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 2, Weekly(0x41, 36'000)), sOk);
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 3, Seconds(5)), sOk);
  // The removal has to be saved as well: three schedules were set, and two are expected after the
  // restart.
  EXPECT_EQ(scheduler->RemoveSchedule(kOwnReceiver, 3), sOk);

  scheduler = Restart(std::move(scheduler));
  vector_t<ScheduleDescriptor> schedules;
  EXPECT_EQ(scheduler->GetSchedules(kOwnReceiver, &schedules), sOk);
  EXPECT_EQ(schedules.size(), 2u);
  anyptr_t weekly;
  EXPECT_EQ(scheduler->GetSchedule(kOwnReceiver, 2, &weekly), sOk);
  EXPECT_EQ(weekly.get<WeeklySchedule>().weekDays, 0x41);
  EXPECT_EQ(weekly.get<WeeklySchedule>().timeOfDay, 36'000u);

  std::vector<std::uint32_t> called;
  const auto receiver =
      MakeObject<Receiver>([&](std::uint32_t schedule) { called.push_back(schedule); });
  EXPECT_EQ(scheduler->AttachReceiver(kOwnReceiver, receiver.get()), sOk);
  // Scheduling was not started here, so the pump makes the delivery. The new scheduler counts as a
  // start, which makes schedule 1 due.
  EXPECT_EQ(scheduler->PumpScheduleEvents(), sOk);
  EXPECT_THAT(called, testing::ElementsAre(1));
}

TEST_F(SchedulerTest, KeepsWhatItCannotRead) {
  auto scheduler = NewScheduler();
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 1, Seconds(11)), sOk);
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 2, Seconds(22)), sOk);
  EXPECT_EQ(scheduler->Shutdown(), sOk);

  // As a later version might have written it.
  const std::string id = std::to_string(DescriptorOf<SecondsSchedule>->serid);
  // Only the first of the two entries gets the unknown type. The other still loads, which leaves
  // one schedule in the list below.
  ReplaceStored(id, "305419896");
  scheduler = NewScheduler();
  EXPECT_TRUE(services_.tracer->Contains("sched\tUnknown schedule type SerId="));
  vector_t<ScheduleDescriptor> schedules;
  EXPECT_EQ(scheduler->GetSchedules(kOwnReceiver, &schedules), sOk);
  EXPECT_EQ(schedules.size(), 1u);
  // Gives the scheduler something new to save, so that its writing could lose the entry it did not
  // understand.
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 3, Seconds(33)), sOk);
  EXPECT_EQ(scheduler->Shutdown(), sOk);

  ReplaceStored("305419896", id);
  scheduler = NewScheduler();
  EXPECT_EQ(scheduler->GetSchedules(kOwnReceiver, &schedules), sOk);
  // The schedules of 11, 22 and 33 seconds are all there once the type is readable again. The
  // vector still held one descriptor from before, so a call that appended would give four.
  EXPECT_EQ(schedules.size(), 3u);
}

TEST_F(SchedulerTest, IsNotMadeWithoutItsSchedules) {
  auto scheduler = NewScheduler();
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 1, Seconds(11)), sOk);
  EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 2, Seconds(22)), sOk);
  EXPECT_EQ(scheduler->Shutdown(), sOk);
  scheduler.reset();

  // Unlike an unknown type, an id that is no number makes the creation fail; the entry is not
  // passed over.
  ReplaceStored("scheduleId=\"2\"", "scheduleId=\"two\"");
  const std::string before = stored();
  EXPECT_TRUE(Failed(Create(scheduler)));
  EXPECT_TRUE(services_.tracer->Contains("sched\tCannot load schedule descriptor. code=0x"));
  services_.locator->Set(IPersistentStorage::Id, 0, nullptr);
  // The storage has been released by now, so a late write would show. A failed load must leave the
  // text as it was.
  EXPECT_EQ(stored(), before);
  EXPECT_EQ(Create(scheduler), eNoInterface);

  OpenStorage();
  // Now both entries have id 1. The duplicate is traced, but the scheduler is made all the same.
  ReplaceStored("scheduleId=\"two\"", "scheduleId=\"1\"");
  scheduler = NewScheduler();
  EXPECT_TRUE(services_.tracer->Contains("sched\tDuplicated schedule entry found: r_01000000-"));
}

TEST_F(SchedulerTest, CallsReceiversConcurrently) {
  constexpr int kThreads = 64;
  constexpr int kSchedules = kThreads + 6;

  const auto scheduler = NewScheduler();
  const SchedulerSettings concurrent{.asyncConcurrentSchedulesProcessing = true};
  EXPECT_EQ(scheduler->Construct(&concurrent), sOk);
  std::latch all_threads(kThreads);
  std::latch all_schedules(kSchedules);
  std::atomic<bool> open = false;
  const auto receiver = MakeObject<Receiver>([&](std::uint32_t) {
    // Until the gate opens, each callback holds its thread. The latch allows for exactly 64 of
    // them, so the test relies on no more than 64 running at once; the other 6 of the 70 schedules
    // find no thread.
    if (!open) {
      all_threads.count_down();
      open.wait(false);
    }
    all_schedules.count_down();
  });
  for (int schedule = 0; schedule < kSchedules; ++schedule) {
    EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, schedule, AtOnce()), sOk);
  }
  EXPECT_EQ(scheduler->AttachReceiver(kOwnReceiver, receiver.get()), sOk);
  scheduler->PumpScheduleEvents();
  all_threads.wait();

  // Schedules that the pool drops now are delivered later.
  std::jthread stop([&] { scheduler->StopScheduling(); });
  while (!services_.tracer->Contains("schedule failed: ")) platform::YieldThread();
  // Opened only after a failed schedule has been traced. Earlier, the freed threads could take up
  // the remaining schedules, and none would be dropped.
  open = true;
  open.notify_all();
  stop.join();
  EXPECT_EQ(scheduler->StartScheduling(), sOk);
  // Returns only when 70 callbacks have been counted, so the schedules dropped by the stop must
  // have been kept and delivered after the new start.
  all_schedules.wait();
}

TEST_F(SchedulerTest, AnswersNothingAfterItsShutdown) {
  const auto scheduler = NewScheduler();
  EXPECT_EQ(scheduler->Shutdown(), sOk);
  // Shutting down twice is harmless, and sFalse tells that there was nothing left to do.
  EXPECT_EQ(scheduler->Shutdown(), sFalse);
  const ScheduleConditions conditions;
  datetime_t next;
  EXPECT_EQ(scheduler->GetNextFireTime(Now(), &conditions, &next), eInvalidState);
  EXPECT_EQ(scheduler->StartScheduling(), eInvalidState);
}

TEST_F(SchedulerTest, CanBeEndedByItsReceivers) {
  for (const bool concurrent : {false, true}) {
    for (const bool shut_down : {false, true}) {
      auto scheduler = NewScheduler();
      const SchedulerSettings settings{.asyncConcurrentSchedulesProcessing = concurrent};
      EXPECT_EQ(scheduler->Construct(&settings), sOk);
      std::latch unused(1);
      std::latch done(1);
      const auto receiver = MakeObject<Receiver>([&](std::uint32_t) {
        // Holds the callback back until the test thread has made its last use of the scheduler
        // pointer, which is reset below. It relies on the delivery coming from another thread;
        // inside SetSchedule it would wait forever.
        unused.wait();
        // Without the shutdown, dropping the last reference from inside the callback has to be
        // enough to end the scheduler.
        EXPECT_EQ(shut_down ? scheduler->Shutdown() : sOk, sOk);
        scheduler.reset();
        done.count_down();
      });
      EXPECT_EQ(scheduler->AttachReceiver(kOwnReceiver, receiver.get()), sOk);
      EXPECT_EQ(scheduler->StartScheduling(), sOk);
      EXPECT_EQ(scheduler->SetSchedule(kOwnReceiver, 1, AtOnce()), sOk);
      unused.count_down();
      done.wait();
      WaitForTeardowns();  // it saves its schedules where the next one reads them
    }
  }
}

// Everything at once, while the timer delivers; nobody is called after the end.
TEST_F(SchedulerTest, Stress) {
  for (unsigned round = 0; round < 10; ++round) {
    auto scheduler = NewScheduler();
    const SchedulerSettings settings{.asyncConcurrentSchedulesProcessing = round % 2 == 1};
    scheduler->Construct(&settings);
    scheduler->StartScheduling();
    std::atomic<bool> ended = false;
    const auto receiver = MakeObject<Receiver>([&](std::uint32_t) { EXPECT_FALSE(ended.load()); });
    {
      std::vector<std::jthread> threads;
      for (unsigned thread = 0; thread < 4; ++thread) {
        // Each thread has its own seed, such as 2 * 4 + 3 = 11 for thread 3 of round 2, so the
        // sequences of calls repeat from run to run, though their interleaving does not.
        threads.emplace_back([&, random = std::minstd_rand(round * 4 + thread)]() mutable {
          for (int i = 0; i < 200; ++i) {
            const std::uint32_t schedule = random() % 8;
            switch (random() % 8) {
              case 0:
                // Results are ignored in this loop, since they depend on what the other threads
                // have just done.
                scheduler->AttachReceiver(kOwnReceiver, receiver.get());
                break;
              case 1:
                scheduler->DetachReceiver(kOwnReceiver);
                break;
              case 2:
                scheduler->RemoveSchedule(kOwnReceiver, schedule);
                break;
              case 3:
                scheduler->PumpScheduleEvents();
                break;
              case 4:
                scheduler->StopScheduling();
                break;
              case 5:
                scheduler->StartScheduling();
                break;
              // Covers 6 and 7, so about a quarter of the calls set a schedule that is due at
              // once.
              default:
                scheduler->SetSchedule(kOwnReceiver, schedule, AtOnce());
            }
          }
        });
      }
    }
    // The block above has joined the four threads, so no caller is left. From the return of this
    // call on, a callback is an error.
    scheduler->Shutdown();
    ended = true;
  }
}

}  // namespace
}  // namespace oxu::scheduler
