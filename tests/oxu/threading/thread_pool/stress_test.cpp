// Many threads give tasks to pools that change their settings, run short of threads, and are
// stopped or released meanwhile, also by their own tasks.
#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <random>
#include <thread>
#include <vector>

#include "oxu/threading/thread_pool/thread_pool2.h"
#include "support/pool_fixture.h"

namespace oxu {
namespace {

using Random = std::minstd_rand;

// What became of the tasks of one pool.
struct Tally {
  // A task that was accepted must end up in exactly one of the two counters below, so that
  // accepted equals ran plus cancelled once the pool is done. They are atomic because submitters
  // and pool threads count at the same time.
  std::atomic<int> accepted{0};
  std::atomic<int> ran{0};
  std::atomic<int> cancelled{0};
};

// Fewer threads than the pools want.
class Stress : public ThreadPoolTest {
 protected:
  static constexpr int kSubmitters = 4;

  // The short idle timeout makes threads end and start again in the middle of a test.
  Stress() : ThreadPoolTest({.maximumThreads = 5, .idleTimeout = 1}) {}

  template <class Submit>
  static void SubmitFromManyThreads(unsigned seed, int count, Submit submit) {
    // These threads join when the vector is destroyed, so the function returns only after every
    // submission has been made.
    std::vector<std::jthread> threads;
    for (int i = 0; i < kSubmitters; ++i) {
      // Each thread has its own copy of `submit` and its own generator. The seeds are fixed, for
      // instance 8 to 11 for seed 2, so the draws repeat from run to run, though the order of the
      // threads doesn't.
      threads.emplace_back([=, random = Random(seed * kSubmitters + i)]() mutable {
        for (int task = 0; task < count; ++task) submit(random);
      });
    }
  }

  // Varies how long tasks take: 128 sleeps and yields, 8 only yields, and 3 does neither.
  static void Work(Random::result_type amount) {
    if (amount % 64 == 0) platform::SleepFor(1);
    if (amount % 8 == 0) platform::YieldThread();
  }
};

TEST_F(Stress, PrioritiesLoseNoTask) {
  static constexpr std::uint32_t kMostThreads = 3;
  for (unsigned round = 0; round < 15; ++round) {
    Random random(round);
    Tally tally;
    // Tasks in progress. The settings change all the time, but their maximum never exceeds
    // kMostThreads, so this count mustn't either.
    std::atomic<std::uint32_t> running = 0;
    const auto settings = [](Random& random) {
      // Draws a maximum from 1 to 3 and then a minimum from 0 up to that maximum, so the pair is
      // always consistent. The queue is often limited to 20, so adding may fail, and only
      // successes are counted.
      const std::uint32_t maximum = 1 + random() % kMostThreads;
      return ThreadPoolParams{.MinimumThreads = std::uint32_t(random() % (maximum + 1)),
                              .MaximumThreads = maximum,
                              .TasksQueueMaxLen = random() % 2 ? 0xFFFFFFFF : 20u,
                              .MaxIdleTimeout = duration_t(random() % 3)};
    };
    ObjectPtr<ThreadPool1> pool = NewPool1(settings(random));
    // The copy of the pool inside the lambda is gone when this statement ends, which leaves the
    // test's own reference as the last one.
    SubmitFromManyThreads(round, 200, [&, settings, pool](Random& random) {
      const auto amount = random();
      const auto task = MakeTask([&tally, &running, amount] {
        EXPECT_LE(++running, kMostThreads);
        Work(amount);
        --running;
        ++tally.ran;
      });
      // Half of the tasks get a priority from -2 to 2, the others go through AddUniqueTask.
      const result_t added = random() % 2
                                 ? pool->AddTask(task.get(), std::int32_t(random() % 5) - 2)
                                 : pool->AddUniqueTask(task.get(), 0);
      if (Succeeded(added)) ++tally.accepted;
      switch (random() % 8) {
        case 0: {
          const ThreadPoolParams changed = settings(random);
          EXPECT_EQ(pool->SetSettings(&changed), sOk);
          break;
        }
        case 1:
          // Waiting succeeds even for a task that was refused. One that was accepted has run by
          // now, so there is nothing left to cancel and the answer is sFalse.
          EXPECT_EQ(pool->WaitForTask(task.get()), sOk);
          if (Succeeded(added)) {
            EXPECT_EQ(pool->CancelTask(task.get()), sFalse);
          }
          break;
        case 2:
          // Only sOk means that the task was taken out before it ran. Counting another success as
          // well would count a task twice.
          if (Succeeded(added) && pool->CancelTask(task.get()) == sOk) ++tally.cancelled;
          break;
        case 3:
          EXPECT_EQ(pool->WaitForAllTasks(), sOk);
          break;
      }
    });
    // Releases the last reference. The tally is compared right after, so this must not return
    // while accepted tasks are still to run.
    pool.reset();
    EXPECT_EQ(tally.ran + tally.cancelled, tally.accepted);
  }
}

TEST_F(Stress, HandlesTellWhatBecameOfTheirTask) {
  for (unsigned round = 0; round < 15; ++round) {
    Random random(round);
    Tally tally;
    const ThreadPoolSettings settings{.maximumThreads = 4,
                                      .taskQueueMaxLength = 0xFFFFFFFF,
                                      .idleTimeout = duration_t(random() % 2),
                                      .asyncReservation = true};
    const ObjectPtr<IThreadPool2> pool = NewPool2(settings);
    const auto control = QueryInterfaceOrThrow<IThreadPool2Settings>(pool.get());
    SubmitFromManyThreads(round, 200, [&](Random& random) {
      const auto amount = random();
      // Shared with the task, which may run after this submission has returned and its local
      // variables are gone.
      auto ran = std::make_shared<std::atomic<bool>>(false);
      const auto task = MakeTask([&tally, ran, amount] {
        Work(amount);
        *ran = true;
        ++tally.ran;
      });
      ObjectPtr<ITaskHandle> handle;
      if (Failed(pool->AddTask(task.get(), handle.Ref()))) {
        EXPECT_FALSE(handle);
        return;
      }
      ++tally.accepted;
      // Out of 16 draws one changes the settings, one waits and two cancel. The other twelve leave
      // the task alone.
      switch (random() % 16) {
        case 0: {
          ThreadPoolSettings changed = settings;
          changed.maximumThreads = 2 + random() % 3;
          EXPECT_EQ(control->SetSettings(&changed), sOk);
          break;
        }
        case 1:
          // Wait returns only after the task has run, so the flag must be set by then.
          EXPECT_EQ(handle->Wait(), sOk);
          EXPECT_TRUE(*ran);
          break;
        case 2:
        case 3:
          // A cancelled task counts as finished: waiting for it returns, and its flag stays unset
          // because it never ran.
          if (handle->Cancel() == sOk) {
            ++tally.cancelled;
            EXPECT_EQ(handle->Wait(), sOk);
            EXPECT_FALSE(*ran);
          }
          break;
      }
    });
    // The pool is still alive here, so the tally is complete only after this wait.
    EXPECT_EQ(pool->WaitForAllTasks(), sOk);
    EXPECT_EQ(tally.ran + tally.cancelled, tally.accepted);
  }
}

TEST_F(Stress, PoolsStopWhileTasksArrive) {
  for (unsigned round = 0; round < 30; ++round) {
    Tally tally;
    // Round 5 gives a minimum of 1 and a maximum of 2. The minimum is at most 1 and the maximum at
    // least 1, so they never cross.
    auto pool = NewPool1({.MinimumThreads = round % 2, .MaximumThreads = 1 + round % 4});
    std::atomic<int> submissions = 0;
    SubmitFromManyThreads(round, 100, [&, pool](Random& random) {
      const auto task = MakeTask([&tally, amount = random()] {
        Work(amount);
        ++tally.ran;
      });
      if (Succeeded(pool->AddTask(task.get(), 0))) ++tally.accepted;
      // Of the 400 submissions the 200th stops the pool. The atomic increment gives that number to
      // just one thread, while the others are still adding.
      if (++submissions == 200) {
        EXPECT_EQ(pool->Shutdown(), sOk);
        EXPECT_EQ(pool->AddTask(task.get(), 0), eInvalidState);
      }
    });
    // The pool is still held here, so it is Shutdown and not the release that has to see the
    // accepted tasks through.
    EXPECT_EQ(tally.ran, tally.accepted);
  }
}

// Each thread makes pools of its own, and all of them want the same few threads.
TEST_F(Stress, PoolsComeAndGo) {
  Tally tally;
  SubmitFromManyThreads(1, 100, [&](Random& random) {
    const std::uint32_t minimum = random() % 4;
    const bool no_wait = random() % 2;
    ObjectPtr<IThreadPool2> pool;
    ObjectPtr<IThreadProvider> provider;
    if (random() % 2) {
      const ThreadPoolSettings settings{.minimumThreads = minimum,
                                        .maximumThreads = minimum + 1,
                                        .taskQueueMaxLength = 0xFFFFFFFF,
                                        .asyncReservation = no_wait};
      // The result isn't checked, because creation may fail when the other submitters have the
      // threads. The pointer then stays empty and the loop below is skipped.
      manager_->CreateThreadPool(&settings, nullptr, pool.Ref());
    } else {
      manager_->CreateThreadProvider(minimum, no_wait, provider.Ref());
    }
    // The limit is drawn anew in each pass, which gives between 0 and 7 tasks.
    for (unsigned i = 0; (pool || provider) && i < random() % 8; ++i) {
      const auto task = MakeTask([&tally, amount = random()] {
        Work(amount);
        ++tally.ran;
      });
      const result_t added = pool ? pool->AddTask(task.get(), nullptr) : provider->Run(task.get());
      if (Succeeded(added)) ++tally.accepted;
    }
  });
  // Each pool or provider was released at the end of its submission, and that release must have
  // waited for its tasks.
  EXPECT_EQ(tally.ran, tally.accepted);
}

TEST_F(Stress, OwnTasksReleasePoolsLast) {
  std::atomic<int> accepted = 0;
  std::atomic<int> ran = 0;
  for (unsigned round = 0; round < 50; ++round) {
    // This reference goes at the end of the round, often before the tasks have run.
    ObjectPtr<ThreadPool1> pool = NewPool1({.MaximumThreads = 3});
    for (int i = 0; i < 10; ++i) {
      // Each holds the pool, which so dies in one of them.
      const auto task = MakeTask([&ran, pool, amount = round * 10 + i]() mutable {
        Work(amount);
        ++ran;
        // The task lets go of the pool after its work. If this is the last reference, the pool is
        // destroyed on one of its own threads, which then can't wait for itself to end.
        pool.reset();
      });
      if (Succeeded(pool->AddTask(task.get(), 0))) ++accepted;
    }
  }
  // No pool is left to wait for, so the manager's shutdown is what ensures that all tasks have
  // finished before the counts are compared.
  EXPECT_EQ(manager_->Shutdown(), sOk);
  EXPECT_EQ(ran, accepted);
}

}  // namespace
}  // namespace oxu
