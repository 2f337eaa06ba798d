/*
 * Drives ThreadPool1 from outside: scheduling, task states, cancellation, settings, shutdown, and
 * threads that fail or end early. Tests that need a known moment first occupy the threads with
 * tasks of a Gate, so that what is added next stays queued while it is inspected, and then open
 * the gate and wait for the pool. Order and counts are recorded by the tasks in locals of the
 * test, which are read only after a call that waits for those tasks. The small structs in the
 * middle let the tests watch what the pool reports to telemetry and how it treats the contexts of
 * its threads.
 */
#include "oxu/threading/thread_pool/thread_pool1.h"

#include <atomic>
#include <stdexcept>
#include <vector>

#include <gmock/gmock.h>

#include "support/pool_fixture.h"
#include "support/threads.h"

namespace oxu {
namespace {

using testing::ElementsAre;

class ThreadPool1Test : public ThreadPoolTest {};

// Shows that the default settings give eight threads. One is held by first and seven by rest, so
// the eighth task of rest can begin only when first.Open() lets a thread go.
TEST_F(ThreadPool1Test, RunsAsManyTasksAtOnceAsItHasThreads) {
  const auto pool = NewPool1({});
  Gate first, rest;
  pool->AddTask(first.MakeTask().get(), 0);
  for (int i = 0; i < 8; ++i) pool->AddTask(rest.MakeTask().get(), 0);
  first.AwaitRunning(1);
  rest.AwaitRunning(7);
  first.Open();
  rest.AwaitRunning(8);
}

// Then the workers fetch each other, whether they are looking out, asleep or gone.
TEST_F(ThreadPool1Test, TasksAtTheEndOfABurstGetAllThreadsInTheirOrder) {
  const auto empty = MakeTask([] {});
  // The long idle timeout of the second pool lets its threads sleep through the gaps between
  // rounds, so that later rounds find them there instead of starting new ones.
  for (const auto& pool : {NewPool1({}), NewPool1({.MaxIdleTimeout = 60'000})}) {
    for (int round = 0; round < 200 && !HasFailure(); ++round) {
      Gate first, later;
      // Each round puts one more empty task in front, so the twelve gated ones meet the workers at
      // another point of the burst. In round 3 the queue gets 3 empty tasks, then 8 of first, then
      // 4 of later.
      std::vector<ObjectPtr<IRunnable>> tasks(round, empty);
      for (int i = 0; i < 12; ++i) tasks.push_back((i < 8 ? first : later).MakeTask());
      for (const auto& task : tasks) pool->AddTask(task.get(), 0);
      // All eight threads have to arrive in first although nothing more is added that could wake a
      // sleeping one. The check after it shows that none of the last four tasks overtook the eight
      // before them.
      first.AwaitRunning(8);
      EXPECT_EQ(later.running(), 0);
      first.Open();
      later.Open();
      EXPECT_EQ(pool->WaitForAllTasks(), sOk);
    }
  }
}

TEST_F(ThreadPool1Test, PrioritiesDecideAndThenTheOrderOfArrival) {
  // With a single thread the tasks run one after another, so order needs no lock and has only one
  // right content.
  const auto pool = NewPool1({.MaximumThreads = 1});
  Gate gate;
  std::vector<int> order;
  pool->AddTask(gate.MakeTask().get(), 0);
  // The gate must hold the only thread before the others are added. Otherwise an early one such as
  // 10 could run before the more important ones have arrived.
  gate.AwaitRunning(1);
  for (int task : {10, 50, 51, 30, -20, 11, -21, 52}) {
    // Higher priorities go first and equal ones by arrival. 50, 51 and 52 share priority 5, so 52
    // comes third although it was added last. The division truncates toward zero, which gives -20
    // and -21 the same priority, -2.
    pool->AddTask(MakeTask([&order, task] { order.push_back(task); }).get(), task / 10);
  }
  gate.Open();
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  EXPECT_THAT(order, ElementsAre(50, 51, 52, 30, 10, 11, -20, -21));
}

TEST_F(ThreadPool1Test, KnowsItsTasks) {
  const auto pool = NewPool1({.MaximumThreads = 1});
  Gate gate;
  const auto running = gate.MakeTask();
  std::atomic<int> runs = 0;
  const auto queued = MakeTask([&runs] { ++runs; });
  const auto state = [&pool](const ObjectPtr<IRunnable>& task) {
    // Starts from a value that no check expects, so a call that succeeds without writing the state
    // is noticed.
    std::uint32_t state = 99;
    EXPECT_EQ(pool->GetTaskState(task.get(), &state), sOk);
    return state;
  };

  EXPECT_EQ(pool->AddTask(running.get(), 0), sOk);
  gate.AwaitRunning(1);
  EXPECT_EQ(state(running), kTaskRunning);
  // A task that has begun cannot be taken back, and while it runs it also counts as present for
  // AddUniqueTask.
  EXPECT_EQ(pool->CancelTask(running.get()), sFalse);
  EXPECT_EQ(pool->AddUniqueTask(running.get(), 0), sFalse);

  // A task that the pool does not have is no error: cancelling it has no effect, and waiting for
  // it returns at once.
  EXPECT_EQ(state(queued), kTaskAbsent);
  EXPECT_EQ(pool->CancelTask(queued.get()), sFalse);
  EXPECT_EQ(pool->WaitForTask(queued.get()), sOk);
  EXPECT_EQ(pool->AddUniqueTask(queued.get(), 0), sOk);
  EXPECT_EQ(pool->AddUniqueTask(queued.get(), 0), sFalse);
  EXPECT_EQ(state(queued), kTaskQueued);

  // A cancelled entry stays visible in the queue while the thread is busy, so the state is still
  // queued and a second cancel succeeds as well. Waiting for it returns all the same, though the
  // gate is still closed.
  EXPECT_EQ(pool->CancelTask(queued.get()), sOk);
  EXPECT_EQ(pool->CancelTask(queued.get()), sOk);
  EXPECT_EQ(state(queued), kTaskQueued);
  EXPECT_EQ(pool->WaitForTask(queued.get()), sOk);
  EXPECT_EQ(pool->AddUniqueTask(queued.get(), 0), sOk);  // the cancelled one doesn't count

  gate.Open();
  EXPECT_EQ(pool->WaitForTask(queued.get()), sOk);
  // The task was accepted twice up to here, but the first entry was cancelled, which leaves one
  // run. The add below brings the second.
  EXPECT_EQ(runs, 1);
  EXPECT_EQ(state(queued), kTaskAbsent);
  EXPECT_EQ(pool->AddUniqueTask(queued.get(), 0), sOk);
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  EXPECT_EQ(runs, 2);
}

TEST_F(ThreadPool1Test, CancelledTasksDieAtOnceAndNeverRun) {
  const auto pool = NewPool1({.MaximumThreads = 1});
  Gate gate;
  pool->AddTask(gate.MakeTask().get(), 0);
  gate.AwaitRunning(1);
  const auto held = std::make_shared<int>();
  // Each task carries a copy of held, so the use count is one more than the number of such tasks
  // still alive. If one of them runs, the test fails.
  const auto task = [&held] { return MakeTask([held] { FAIL(); }); };
  // The test gives up its own reference after the add, which leaves the task to the pool. From
  // then on single serves only as the address to cancel by and must not be dereferenced, as the
  // task is gone once CancelTask has returned.
  IRunnable* const single = task().relinquish();
  pool->AddTask(single, 0);
  single->Release();
  EXPECT_EQ(pool->CancelTask(single), sOk);
  EXPECT_EQ(held.use_count(), 1);

  for (int i = 0; i < 5; ++i) pool->AddTask(task().get(), i);
  // The gate opens only when all five queued tasks are destroyed. If CancelAllTasks waited for the
  // running task before letting go of the queued ones, neither side could go on.
  std::thread opener([&] {
    WaitFor([&] { return held.use_count() == 1; });
    gate.Open();
  });
  EXPECT_EQ(pool->CancelAllTasks(), sOk);
  EXPECT_EQ(gate.running(), 1);
  opener.join();
}

TEST_F(ThreadPool1Test, RefusesImpossibleSettings) {
  const struct {
    ThreadPoolParams settings;
    result_t result;
    // What GetSettings reports afterwards. The thread maximum is added to the queue limit, 4 + 3 =
    // 7 and 0 + 0x1000000, while 0xFFFFFFFF comes back as 0x1000000. Refused rows leave it at 0,
    // which is not read.
    std::uint32_t kept_queue_length = 0;
  } cases[] = {
      {{}, sOk, 0x1000000},
      {{.MaximumThreads = 3, .TasksQueueMaxLen = 4}, sOk, 7},
      {{.MaximumThreads = 0x1000000, .TasksQueueMaxLen = 0}, sOk, 0x1000000},
      {{.TasksQueueMaxLen = 0xFFFFFFFF}, sOk, 0x1000000},
      {{.TasksQueueMaxLen = 0x1000001}, eInvalidArgument},
      {{.MaximumThreads = 0}, eInvalidArgument},
      {{.MaximumThreads = 0x1000001}, eInvalidArgument},
      {{.MinimumThreads = 5, .MaximumThreads = 4}, eInvalidArgument},
      {{.AllowTerminating = true}, eInvalidArgument},
  };
  // Takes the rows one after another through SetSettings, while a fresh pool takes each through
  // Init. Both ways must give the same result.
  const auto changed = NewPool1({});
  for (const auto& [settings, result, kept_queue_length] : cases) {
    SCOPED_TRACE(&settings - &cases[0].settings);
    ObjectPtr<ThreadPool1> pool;
    ASSERT_EQ(Object<ThreadPool1>::CreateInstance(services_.locator.get(), pool), sOk);
    EXPECT_EQ(pool->Init(&settings, nullptr), result);
    // Init can be tried only once, even if it failed. After a failure the pool stays
    // uninitialized, as the next call shows.
    EXPECT_EQ(pool->Init(nullptr, nullptr), eInvalidState);
    EXPECT_EQ(pool->WaitForAllTasks(), Succeeded(result) ? sOk : eNotInitialized);

    EXPECT_EQ(changed->SetSettings(&settings), result);
    if (Failed(result)) continue;
    ThreadPoolParams kept;
    EXPECT_EQ(changed->GetSettings(&kept), sOk);
    EXPECT_EQ(kept.MaximumThreads, settings.MaximumThreads);
    EXPECT_EQ(kept.TasksQueueMaxLen, kept_queue_length);
  }
}

TEST_F(ThreadPool1Test, IsOfNoUseBeforeInit) {
  ObjectPtr<ThreadPool1> pool;
  ASSERT_EQ(Object<ThreadPool1>::CreateInstance(services_.locator.get(), pool), sOk);
  const auto task = MakeTask([] {});
  ThreadPoolParams settings;
  std::uint32_t state;
  // Arguments are checked before the state: a null task or a null result pointer gives
  // eInvalidArgument even on a pool that was never initialized. Reading the settings is the one
  // call here that already succeeds.
  EXPECT_EQ(pool->AddTask(nullptr, 0), eInvalidArgument);
  EXPECT_EQ(pool->AddTask(task.get(), 0), eNotInitialized);
  EXPECT_EQ(pool->AddUniqueTask(task.get(), 0), eNotInitialized);
  EXPECT_EQ(pool->WaitForTask(task.get()), eNotInitialized);
  EXPECT_EQ(pool->CancelTask(task.get()), eNotInitialized);
  EXPECT_EQ(pool->GetTaskState(task.get(), nullptr), eInvalidArgument);
  EXPECT_EQ(pool->GetTaskState(task.get(), &state), eNotInitialized);
  EXPECT_EQ(pool->CancelAllTasks(), eNotInitialized);
  EXPECT_EQ(pool->SetSettings(&settings), eNotInitialized);
  EXPECT_EQ(pool->GetSettings(&settings), sOk);

  // Without a thread manager in the locator Construct fails, and this failed attempt uses up the
  // pool: the second one is refused for its state, not for the missing interface.
  services_.locator->Set(IThreadManager::Id, 0, nullptr);
  EXPECT_EQ(pool->Construct(&settings), eNoInterface);
  EXPECT_EQ(pool->Construct(&settings), eInvalidState);
}

TEST_F(ThreadPool1Test, TakesNoMoreTasksThanItMay) {
  // Two threads and a queue of one make room for three unfinished tasks. The limit covers running
  // and queued ones together, so the loop need not wait until the threads have taken theirs.
  const auto pool = NewPool1({.MaximumThreads = 2, .TasksQueueMaxLen = 1});
  Gate gate;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(pool->AddTask(gate.MakeTask().get(), 0), sOk);
  EXPECT_EQ(pool->AddTask(gate.MakeTask().get(), 0), eInsufficientResources);
  gate.Open();
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  // Finished tasks give their room back. The gate is open by now, so this one passes straight
  // through.
  EXPECT_EQ(pool->AddTask(gate.MakeTask().get(), 0), sOk);
}

// Shutdown returns only after the single thread has run all 100 tasks. Afterwards new tasks are
// refused, but shutting down again or waiting still succeeds, as there is nothing left to wait
// for.
TEST_F(ThreadPool1Test, FinishesWhatIsQueuedBeforeItStops) {
  const auto pool = NewPool1({.MinimumThreads = 1, .MaximumThreads = 1});
  std::atomic<int> runs = 0;
  for (int i = 0; i < 100; ++i) pool->AddTask(MakeTask([&runs] { ++runs; }).get(), 0);
  EXPECT_EQ(pool->Shutdown(), sOk);
  EXPECT_EQ(runs, 100);
  EXPECT_EQ(pool->AddTask(MakeTask([] {}).get(), 0), eInvalidState);
  EXPECT_EQ(pool->Shutdown(), sOk);
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
}

TEST_F(ThreadPool1Test, RefusesToWaitForItself) {
  const auto pool = NewPool1({.MaximumThreads = 1});
  // Declared before it is assigned, because the lambda refers to the very task that it becomes
  // part of.
  ObjectPtr<IRunnable> task;
  task = MakeTask([&] {
    // Each of these calls would wait for the task that makes it and so could never return. The
    // pool has to recognize its own thread and refuse.
    EXPECT_EQ(pool->WaitForTask(task.get()), eInvalidState);
    EXPECT_EQ(pool->WaitForAllTasks(), eInvalidState);
    EXPECT_EQ(pool->CancelAllTasks(), eInvalidState);
    EXPECT_EQ(pool->Shutdown(), eInvalidState);
    EXPECT_EQ(manager_->Shutdown(), eInvalidState);  // whose thread it is, too
  });
  EXPECT_EQ(pool->AddTask(task.get(), 0), sOk);
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  // In the second run Shutdown may already be under way on the test's thread while the task makes
  // the same calls. The answers must not change.
  EXPECT_EQ(pool->AddTask(task.get(), 0), sOk);
  pool->Shutdown();
}

// Counts the exceptions that the pool reports; the other methods just succeed. The counter is
// atomic because a worker raises it while the test holds the object.
struct Telemetry : Implements<ITelemetryClient> {
  result_t Reserved1() override { return sOk; }
  void OnTaskException() override { ++exceptions; }
  result_t Reserved3() override { return sOk; }
  result_t Reserved4() override { return sOk; }
  result_t Reserved5() override { return sOk; }
  result_t Reserved6() override { return sOk; }
  result_t Reserved7() override { return sOk; }
  result_t Reserved8() override { return sOk; }
  result_t Send(anyptr_view_t) override { return sOk; }

  std::atomic<int> exceptions{0};
};

TEST_F(ThreadPool1Test, TasksMayRaise) {
  const auto telemetry = MakeObject<Telemetry>();
  services_.locator->Set(ObjectPtr<ITelemetryClient>(telemetry));
  const auto pool = NewPool1({.MinimumThreads = 1, .MaximumThreads = 1});
  std::uint32_t raised_on = 0, next_on = 0;
  pool->AddTask(MakeTask([&raised_on] {
                  raised_on = platform::CurrentThreadId();
                  throw std::runtime_error("out of luck");
                }).get(),
                0);
  pool->AddTask(MakeTask([&next_on] { next_on = platform::CurrentThreadId(); }).get(), 0);
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  // An exception ends the task but not its thread: the pool's only thread goes on to the next
  // task, so both have seen the same id.
  EXPECT_EQ(raised_on, next_on);
  EXPECT_EQ(telemetry->exceptions, 1);
  EXPECT_TRUE(services_.tracer->Contains(
      "ThreadProcedure caught an exception from the runnable task out of luck"));
}

// Contexts are numbered threads.
struct Contexts : ThreadContextMaker {
  void* Create() override {
    // Throws before living is raised, so that only contexts really handed out are counted.
    if (fail) throw std::runtime_error("no context");
    ++living;
    // All threads get the same address, which lets Destroy and Idle check that they are given what
    // Create returned.
    return &living;
  }
  void Destroy(void* context) override {
    EXPECT_EQ(context, &living);
    --living;
  }
  void Idle(void* context) override {
    EXPECT_EQ(context, &living);
    ++idle;
  }

  std::atomic<bool> fail{false};
  std::atomic<int> living{0};
  std::atomic<int> idle{0};
};

// The C library unwinds such a thread; what it had begun counts as done, and others take its place.
TEST_F(ThreadPool1Test, TasksMayEndTheirThread) {
  const auto pool = NewPool1({.MinimumThreads = 1, .MaximumThreads = 1});
  std::atomic<int> ran = 0;
  const auto exit = [&ran] {
    // Counted before the exit, since nothing after pthread_exit runs in this lambda.
    ++ran;
    pthread_exit(nullptr);
  };
  const auto last = MakeTask(exit);
  for (int i = 0; i < 3; ++i) pool->AddTask(MakeTask(exit).get(), 0);
  pool->AddTask(last.get(), 0);
  EXPECT_EQ(pool->WaitForTask(last.get()), sOk);
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  // Four tasks ran and each took its thread along. With a maximum of one thread, each later task
  // needed a replacement, and the waits above had to notice that the ended ones were done.
  EXPECT_EQ(ran, 4);
  EXPECT_EQ(pool->Shutdown(), sOk);
}

TEST_F(ThreadPool1Test, IdleThreadsEndDownToTheMinimum) {
  Contexts contexts;
  for (const std::uint32_t minimum : {0, 1, 2}) {
    // The contexts are declared outside the loop because the pool's threads use them until the
    // pool is gone.
    const auto pool = NewPool1({.MinimumThreads = minimum, .MaxIdleTimeout = minimum}, &contexts);
    Gate gate;
    for (int i = 0; i < 4; ++i) pool->AddTask(gate.MakeTask().get(), 0);
    gate.AwaitRunning(4);
    EXPECT_EQ(contexts.living, 4);
    // Threads may have been idle before they got their tasks. Only what they report after the gate
    // opens should count.
    contexts.idle = 0;
    gate.Open();
    // Each of the four threads reports once that it is idle, and then they end until the minimum
    // is left. For a minimum of 1, three contexts are destroyed.
    WaitFor([&] { return contexts.living == int(minimum) && contexts.idle == 4; });
    // Shows that the shrunken pool still works. With a minimum of 0 no thread is left, so this one
    // needs a new thread with a new context.
    pool->AddTask(MakeTask([&](void* context) { EXPECT_EQ(context, &contexts.living); }).get(), 0);
  }
  EXPECT_EQ(contexts.living, 0);
}

TEST_F(ThreadPool1Test, ThreadsWithoutTheirContextRunNothing) {
  Contexts contexts;
  contexts.fail = true;
  const auto pool = NewPool1({}, &contexts);
  for (int i = 0; i < 20; ++i) {
    pool->AddTask(MakeTask([] { FAIL(); }).get(), 0);
  }
  // No thread gets its context, so the tasks have to be dropped unrun. If they stayed in the
  // queue, this wait would not end.
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  EXPECT_TRUE(services_.tracer->Contains(
      "ThreadProcedure cannot install new context generator for the thread"));
  EXPECT_TRUE(
      services_.tracer->Contains("Thread procedure of a new thread cannot be initialized."));

  // The failed threads must not use up the pool: as soon as contexts can be made again, it starts
  // a thread and runs tasks.
  contexts.fail = false;
  bool ran = false;
  pool->AddTask(MakeTask([&ran] { ran = true; }).get(), 0);
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  EXPECT_TRUE(ran);
}

TEST_F(ThreadPool1Test, TellsWhenItCanHaveNoThread) {
  const auto pool = NewPool1({.MaximumThreads = 2});
  const auto task = MakeTask([] {});
  {
    // While this object lives no new thread can be started. The pool has none yet, so it refuses
    // the task, and the wait after it shows that the refused task was not left in the queue.
    const NoThreads none;
    EXPECT_EQ(pool->AddTask(task.get(), 0), eInsufficientResources);
    EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  }
  Gate gate;
  EXPECT_EQ(pool->AddTask(gate.MakeTask().get(), 0), sOk);
  gate.AwaitRunning(1);
  {
    const NoThreads none;
    EXPECT_EQ(pool->AddTask(task.get(), 0), sOk);  // for the thread that it has
  }
  gate.Open();
  EXPECT_EQ(pool->WaitForTask(task.get()), sOk);
}

TEST_F(ThreadPool1Test, MoreThreadsTakeWhatIsQueuedAtOnce) {
  const auto pool = NewPool1({.MaximumThreads = 1});
  Gate gate;
  for (int i = 0; i < 3; ++i) pool->AddTask(gate.MakeTask().get(), 0);
  gate.AwaitRunning(1);
  const ThreadPoolParams more{.MaximumThreads = 3};
  // No task is added after this, so SetSettings itself has to start the two threads for the tasks
  // that already wait.
  EXPECT_EQ(pool->SetSettings(&more), sOk);
  gate.AwaitRunning(3);
}

}  // namespace
}  // namespace oxu
