/*
 * Checks how Timer hands due tasks to a thread pool and what cancelling means at each stage: still
 * planned, queued in the pool, or running. Tests bring a task to a certain stage with a Gate or by
 * polling, act on it from the test or another thread, and then count runs or watch for the task's
 * destruction. Others let the pool drop, refuse or throw, after which the timer must go on. The
 * last test mixes all calls from several threads and looks for overlapping runs or runs after a
 * cancellation.
 */
#include "oxu/threading/timer/timer.h"

#include <atomic>
#include <chrono>
#include <latch>
#include <memory>
#include <random>
#include <stdexcept>
#include <thread>
#include <vector>

#include "platform/threads/event.h"
#include "support/pool_fixture.h"

namespace oxu {
namespace {

using Clock = std::chrono::steady_clock;

class TimerTest : public ThreadPoolTest {
 protected:
  ObjectPtr<ThreadPool1> NewPool(std::uint32_t threads) {
    return NewPool1({.MinimumThreads = 1, .MaximumThreads = threads});
  }
  ObjectPtr<ITimer> NewTimer(ObjectPtr<IThreadPool1> pool) {
    return Object<Timer>::New(services_.tracer, std::move(pool));
  }
};

// Keeps a thread of a pool busy until it is opened.
struct Gate {
  void Await() {
    // Both events reset themselves, so each open.Set() lets one run pass and each entered.Wait()
    // accounts for one.
    entered.Set();
    open.Wait();
  }
  platform::Event entered{platform::Event::kAutoReset};
  platform::Event open{platform::Event::kAutoReset};
};

TEST_F(TimerTest, RefusesWhatCannotRun) {
  const auto timer = NewTimer(NewPool(1));
  const auto task = MakeTask([] {});
  EXPECT_EQ(timer->Set(nullptr, 1), eInvalidArgument);
  EXPECT_EQ(timer->SetPeriodic(task.get(), 0), eInvalidArgument);
  // An interval of 0 is refused if the repetition has an end after 0. With both at 0 it is
  // accepted and means a single firing, as a case further down shows.
  EXPECT_EQ(timer->SetRepeating(task.get(), 0, 1), eInvalidArgument);
  EXPECT_EQ(timer->Cancel(task.get()), sFalse);
  EXPECT_TRUE(services_.tracer->Contains("oxu_tim\tCancel: task not found count:0,0"));
}

TEST_F(TimerTest, CancelAndWaitStopsATaskThatArmsItselfAgain) {
  const auto timer = NewTimer(NewPool(2));
  Gate gate;
  ObjectPtr<IRunnable> task = MakeTask([&] {
    gate.Await();
    // Arms the task while another thread is already cancelling it. CancelAndWait has to undo this
    // plan too, or a run would be left a minute ahead.
    timer->Set(task.get(), 60'000);
  });
  ASSERT_EQ(timer->Set(task.get(), 0), sOk);
  gate.entered.Wait();
  std::thread canceller([&] { EXPECT_EQ(timer->CancelAndWait(task.get()), sFalse); });
  while (!services_.tracer->Contains("Cancel running task")) std::this_thread::yield();
  // Opened only after the trace shows that the canceller has met the running task, so the task's
  // own Set surely comes after the cancellation began.
  gate.open.Set();
  canceller.join();
  // sFalse means that nothing was armed any more.
  EXPECT_EQ(timer->Cancel(task.get()), sFalse);
}

TEST_F(TimerTest, RunsTasksNotEarlierThanPlanned) {
  const auto timer = NewTimer(NewPool(4));
  platform::Event ran(platform::Event::kAutoReset);
  const auto task = MakeTask([&] { ran.Set(); });
  for (const duration_t delay : {0, 1, 2, 3, 20}) {
    const auto start = Clock::now();
    // This far plan must be replaced by the next call. If it stayed, the Cancel at the end of the
    // turn would find it and return sOk.
    EXPECT_EQ(timer->Set(task.get(), 60'000), sOk);
    EXPECT_EQ(timer->Set(task.get(), delay), sOk);
    ran.Wait();
    EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(delay));
    EXPECT_EQ(timer->Cancel(task.get()), sFalse);
  }
}

// On a busy machine some firings may be dropped, but neither the first nor the last.
TEST_F(TimerTest, RepeatsUntilThePlannedEnd) {
  const auto timer = NewTimer(NewPool(1));
  // The interval fits into the end 5 times for 50 and 4 times for 49, where the last firing is at
  // 40. An end before the first interval still gives one firing.
  const struct {
    duration_t interval;
    duration_t until;
    int firings;
  } kCases[] = {{10, 50, 5}, {10, 49, 4}, {10, 9, 1}, {10, 0, 1}, {0, 0, 1}};
  for (const auto& repeating : kCases) {
    int runs = 0;
    platform::Event forgotten(platform::Event::kAutoReset);
    // The deleter runs when the last copy goes, even though the pointer is null. The only copy is
    // moved into the task, so the event tells that the task was destroyed.
    std::shared_ptr<void> life(nullptr, [&](void*) { forgotten.Set(); });
    auto task = MakeTask([&runs, life = std::move(life)] { ++runs; });
    const auto start = Clock::now();
    EXPECT_EQ(timer->SetRepeating(task.get(), repeating.interval, repeating.until), sOk);
    // From here on the task lives only through the timer and the pool. Its end therefore means
    // that no firing is left.
    task.reset();
    forgotten.Wait();
    // The last firing is never dropped, so even with fewer runs the whole span must have passed: 5
    // * 10 ms in the first case.
    EXPECT_GE(Clock::now() - start,
              std::chrono::milliseconds(repeating.firings * repeating.interval));
    EXPECT_GE(runs, 1);
    EXPECT_LE(runs, repeating.firings);
  }
}

TEST_F(TimerTest, MakesUpForTheLastFiringOnly) {
  const auto timer = NewTimer(NewPool(4));
  Gate gate;
  std::atomic<int> runs = 0;
  const auto task = MakeTask([&] {
    ++runs;
    gate.Await();
  });
  // What is due earlier has been fired when this returns.
  const auto await_firings = [&] {
    platform::Event passed(platform::Event::kAutoReset);
    timer->Set(MakeTask([&] { passed.Set(); }).get(), 10);
    passed.Wait();
  };
  timer->SetPeriodic(task.get(), 1);
  gate.entered.Wait();
  await_firings();
  // The period has fired several times while the first run is blocked. Cancelling removes both the
  // plan and the run that was still owed, so the count stays at 1.
  EXPECT_EQ(timer->Cancel(task.get()), sOk);
  gate.open.Set();
  EXPECT_EQ(timer->CancelAndWait(task.get()), sFalse);
  EXPECT_EQ(runs, 1);

  timer->Set(task.get(), 0);
  gate.entered.Wait();
  // Both firings come while the second run is blocked at the gate. They are made up for by a
  // single run, which gives 1 + 1 + 1 = 3 in the end.
  for (int i = 0; i < 2; ++i) {
    timer->Set(task.get(), 1);
    await_firings();
  }
  gate.open.Set();
  // Waits for the run that makes up for the missed firings, which starts only after the blocked
  // one has ended.
  gate.entered.Wait();
  gate.open.Set();
  timer->CancelAndWait(task.get());
  EXPECT_EQ(runs, 3);
}

TEST_F(TimerTest, CancelAndWaitTakesBackWhatHasNotBegun) {
  const auto pool = NewPool(1);
  const auto timer = NewTimer(pool);
  Gate gate;
  const auto busy = MakeTask([&] { gate.Await(); });
  // Takes the pool's only thread, so whatever the timer passes on afterwards stays in the queue.
  timer->Set(busy.get(), 0);
  gate.entered.Wait();

  bool ran = false;
  auto held = std::make_shared<int>();
  const std::weak_ptr<int> life = held;
  auto task = MakeTask([&, held = std::move(held)] { ran = true; });
  // Cancel succeeds as long as the timer still has the plan, in which case the task is armed
  // again. Once it returns sFalse the task sits in the pool's queue behind busy.
  timer->Set(task.get(), 0);
  while (timer->Cancel(task.get()) != sFalse) timer->Set(task.get(), 0);  // until the pool has it
  // Here the task is taken back from the pool itself, hence sOk although Cancel found nothing to
  // do. No reference may be left, as the expired pointer shows.
  EXPECT_EQ(timer->CancelAndWait(task.get()), sOk);
  task.reset();
  EXPECT_TRUE(life.expired());

  gate.open.Set();
  EXPECT_EQ(timer->CancelAndWait(busy.get()), sFalse);
  pool->WaitForAllTasks();
  EXPECT_FALSE(ran);
}

TEST_F(TimerTest, TaskCancelsItselfAndReleasesItsTimer) {
  auto timer = NewTimer(NewPool(2));
  std::atomic<result_t> cancelled = eUnexpected;
  std::latch done(1);
  // The lambda resets the smart pointer, so the call before that goes through a plain one.
  auto* const raw = timer.get();
  ObjectPtr<IRunnable> task;
  task = MakeTask([&] {
    // Waiting for itself would never end. The call must return while the task runs, and sFalse
    // says that the run was not prevented.
    cancelled = raw->CancelAndWait(task.get());
    // The last reference goes on a thread of the pool that this timer owns, in the middle of a run
    // that the timer started. The end of the test waits until that teardown is over.
    timer.reset();
    done.count_down();
  });
  timer->SetPeriodic(task.get(), 1);
  done.wait();
  EXPECT_EQ(cancelled, sFalse);
  WaitForTeardowns();
}

// The pool is everyone's: who cancels all its tasks does not stop the timer's plans.
TEST_F(TimerTest, GoesOnWhenThePoolHasDroppedARun) {
  const auto pool = NewPool(1);
  const auto timer = NewTimer(pool);
  Gate gate;
  pool->AddTask(MakeTask([&] { gate.Await(); }).get(), 0);
  gate.entered.Wait();

  platform::Event ran(platform::Event::kAutoReset);
  const auto task = MakeTask([&] { ran.Set(); });
  // Repeated until the timer has passed the run to the pool, where the blocked thread keeps it
  // queued.
  timer->Set(task.get(), 0);
  while (timer->Cancel(task.get()) != sFalse) timer->Set(task.get(), 0);
  auto held = std::make_shared<int>();
  const std::weak_ptr<int> queued = held;
  // Queued behind the timer's run. When this task is destroyed, CancelAllTasks is known to have
  // begun dropping the queue.
  pool->AddTask(MakeTask([held = std::move(held)] {}).get(), 0);
  // Needs its own thread, since the call may not return before the gate opens, and the test opens
  // it only later.
  std::jthread canceller([&] { pool->CancelAllTasks(); });
  while (!queued.expired()) platform::YieldThread();
  gate.open.Set();
  canceller.join();
  // A timer that still took the dropped run for pending would not hand the task over again, and
  // the wait below would not end.
  timer->Set(task.get(), 0);
  ran.Wait();
}

TEST_F(TimerTest, TracesWhatThePoolRefuses) {
  const auto pool = NewPool(1);
  const auto timer = NewTimer(pool);
  // A pool that was shut down refuses tasks, so each firing of the period fails and is traced.
  pool->Shutdown();
  const auto task = MakeTask([] {});
  timer->SetPeriodic(task.get(), 1);
  while (!services_.tracer->Contains("oxu_tim\tCannot start timer task (")) platform::YieldThread();
  // The refusals have not ended the period: sOk means that the plan was still armed.
  EXPECT_EQ(timer->Cancel(task.get()), sOk);
}

TEST_F(TimerTest, GoesOnWhenThePoolRaises) {
  struct FailingOnce : ThreadPool1 {
    using ThreadPool1::ThreadPool1;
    result_t AddTask(IRunnable* task, std::int32_t priority) override {
      // Throws at the first call only, as exchange returns the old value, and passes later calls
      // on.
      if (!std::exchange(has_failed, true)) throw std::runtime_error("no room");
      return ThreadPool1::AddTask(task, priority);
    }
    bool has_failed = false;
  };
  const auto pool = Object<FailingOnce>::New(services_.locator.get());
  ASSERT_EQ(pool->Construct(nullptr), sOk);
  platform::Event ran(platform::Event::kAutoReset);
  const auto task = MakeTask([&] { ran.Set(); });
  const auto timer = NewTimer(pool);
  timer->SetPeriodic(task.get(), 1);
  // The first firing is lost to the exception, so this event can only come from a later one. The
  // timer's thread must have survived.
  ran.Wait();
  timer->CancelAndWait(task.get());
  EXPECT_TRUE(services_.tracer->Contains("oxu_tim\tTimer thread exception no room"));
}

// Many threads arm and cancel the same tasks, and the timer goes while some are armed.
TEST_F(TimerTest, StressLosesNoRunAndLetsNoneOutliveItsCancellation) {
  struct Probe {
    // More than one at a time means that runs of the same task overlap.
    std::atomic<int> running = 0;
    // Set while the task's own thread knows that it is cancelled, so no run may be seen.
    std::atomic<bool> barred = false;
    std::atomic<int> faults = 0;
    ObjectPtr<IRunnable> task;
  };
  for (unsigned round = 0; round < 20; ++round) {
    std::vector<Probe> probes(16);
    for (Probe& probe : probes) {
      probe.task = MakeTask([&probe] {
        // Adds 1 if another run is in progress or the task is barred. The yield afterwards widens
        // the window in which an overlap would show.
        probe.faults += ++probe.running != 1 || probe.barred;
        platform::YieldThread();
        --probe.running;
      });
    }
    // The pools have 1 to 4 threads in turn, and the timer alone holds them.
    auto timer = NewTimer(NewPool(1 + round % 4));
    {
      std::vector<std::jthread> threads;
      for (unsigned thread = 0; thread < 4; ++thread) {
        // Each thread of each round has its own seed, round * 4 + thread, and therefore its own
        // sequence of calls.
        threads.emplace_back([&, thread, random = std::minstd_rand(round * 4 + thread)]() mutable {
          for (int i = 0; i < 500; ++i) {
            // Thread 2, for example, uses probes 2, 6, 10 and 14. As nobody else arms them, a
            // cancelled task stays cancelled until the same thread arms it again.
            Probe& probe = probes[random() % 4 * 4 + thread];  // each thread has its own
            IRunnable* const task = probe.task.get();
            switch (random() % 5) {
              case 0:
                timer->Set(task, random() % 3);
                break;
              case 1:
                timer->SetPeriodic(task, 1);
                break;
              case 2:
                timer->SetRepeating(task, 1, 3);
                break;
              case 3:
                timer->Cancel(task);
                break;
              case 4:
                timer->CancelAndWait(task);
                // Nothing can arm this task before the bar is lifted, so a run that sees it has
                // outlived CancelAndWait.
                probe.barred = true;
                platform::YieldThread();
                probe.barred = false;
            }
          }
        });
      }
    }
    // The threads were joined at the end of the block, but tasks may still be armed or running.
    // Letting go of the timer must end them all, because the probes that they use are read next
    // and then destroyed.
    timer.reset();
    for (const Probe& probe : probes) {
      EXPECT_EQ(probe.running, 0);
      EXPECT_EQ(probe.faults, 0);
    }
  }
}

}  // namespace
}  // namespace oxu
