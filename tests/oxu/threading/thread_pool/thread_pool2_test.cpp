/*
 * Checks the pools behind IThreadPool2: the order of tasks, the handles that let a caller wait for
 * or cancel a single task, the minimum of threads, and settings changed while tasks run. Gates
 * keep threads busy, so that tasks can be examined while they run or wait. Where the number of
 * threads matters, a ContextGenerator is given to the pool and its count of living contexts is
 * read.
 */
#include "oxu/threading/thread_pool/thread_pool2.h"

#include <atomic>
#include <vector>

#include <gmock/gmock.h>
#include <oxu/runtime/get_interface.h>

#include "support/pool_fixture.h"
#include "support/threads.h"

namespace oxu {
namespace {

constexpr std::uint32_t kNoLimit = 0xFFFFFFFF;

class ThreadPool2Test : public ThreadPoolTest {
 protected:
  static ObjectPtr<ITaskHandle> Add(IThreadPool2& pool, const ObjectPtr<IRunnable>& task) {
    ObjectPtr<ITaskHandle> handle;
    EXPECT_EQ(pool.AddTask(task.get(), handle.Ref()), sOk);
    return handle;
  }
};

// ContextGenerator count the threads of a pool.
struct ContextGenerator : Implements<IThreadContextGenerator> {
  // Raises living even if result is a failure, so the count tells the number of threads only while
  // result is sOk.
  result_t CreateContext(void** context) override {
    *context = &living;
    ++living;
    return result;
  }
  result_t DestroyContext(void* context) override {
    EXPECT_EQ(context, &living);
    --living;
    return sOk;
  }

  std::atomic<result_t> result{sOk};
  std::atomic<int> living{0};
};

TEST_F(ThreadPool2Test, RunsTasksInTheirOrder) {
  const auto pool = NewPool2({.maximumThreads = 1, .taskQueueMaxLength = kNoLimit});
  std::vector<int> order;
  for (int i = 0; i < 5; ++i) {
    // The handle is optional; without one the task can still be awaited through the pool as a
    // whole.
    EXPECT_EQ(pool->AddTask(MakeTask([&order, i] { order.push_back(i); }).get(), nullptr), sOk);
  }
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  EXPECT_THAT(order, testing::ElementsAre(0, 1, 2, 3, 4));
}

TEST_F(ThreadPool2Test, HandlesWaitAndCancel) {
  auto pool = NewPool2({.maximumThreads = 1, .taskQueueMaxLength = kNoLimit});
  Gate gate;
  const auto running = Add(*pool, gate.MakeTask());
  gate.AwaitRunning(1);
  const auto held = std::make_shared<int>();
  const auto cancelled = Add(*pool, MakeTask([held] { FAIL(); }));
  const auto dropped = Add(*pool, MakeTask([] { FAIL(); }));

  EXPECT_EQ(running->WaitFor(1), eTimeout);
  // Neither a running nor a finished task can be cancelled, whereas cancelling a cancelled one
  // again succeeds.
  EXPECT_EQ(running->Cancel(), eInvalidState);
  EXPECT_EQ(cancelled->Cancel(), sOk);
  EXPECT_EQ(cancelled->Cancel(), sOk);
  EXPECT_EQ(cancelled->Wait(), sOk);
  // The cancelled task is released at once, though the only thread is still held by the gate.
  EXPECT_EQ(held.use_count(), 1);
  EXPECT_EQ(pool->CancelAllTasks(), sOk);  // does not wait
  EXPECT_EQ(dropped->WaitFor(0), sOk);
  const auto last = Add(*pool, MakeTask([] {}));
  gate.Open();
  EXPECT_EQ(running->Wait(), sOk);
  EXPECT_EQ(running->Cancel(), eInvalidState);
  // Letting go of the pool has to finish the last task first, because WaitFor(0) leaves no time
  // for it. The handle itself must work without its pool.
  pool.reset();
  EXPECT_EQ(last->WaitFor(0), sOk);

  void* out = nullptr;
  EXPECT_EQ(last->QueryInterface(ITaskHandle::Id, &out), sOk);
  // Gives back the reference that the successful query added.
  last->Release();
  EXPECT_EQ(last->QueryInterface(IObject::Id, &out), eNoInterface);
}

TEST_F(ThreadPool2Test, ATaskMustNotWaitForItself) {
  const auto pool = NewPool2({.maximumThreads = 1, .taskQueueMaxLength = kNoLimit});
  ObjectPtr<ITaskHandle> handle;
  // The task may start before Add has returned. The event holds it until handle is assigned, as it
  // would otherwise read an empty or half-written pointer.
  platform::Event known(platform::Event::kManualReset);
  result_t result = sOk;
  handle = Add(*pool, MakeTask([&] {
    known.Wait();
    result = handle->Wait();
  }));
  known.Set();
  EXPECT_EQ(handle->Wait(), sOk);
  EXPECT_EQ(result, eInvalidState);
}

TEST_F(ThreadPool2Test, StartsAndKeepsTheMinimumOfThreads) {
  const auto contexts = MakeObject<ContextGenerator>();
  const auto pool = NewPool2({.minimumThreads = 5, .maximumThreads = 6}, contexts.get());
  // Read without waiting: the minimum of threads must have their contexts by the time the pool is
  // handed out.
  EXPECT_EQ(contexts->living, 5);
  Gate gate;
  for (int i = 0; i < 6; ++i) Add(*pool, gate.MakeTask());
  gate.AwaitRunning(6);
  EXPECT_EQ(contexts->living, 6);
  // All six threads are busy and the settings name no queue length, so there is no room for a
  // seventh task.
  EXPECT_EQ(pool->AddTask(gate.MakeTask().get(), nullptr), eInsufficientResources);
  gate.Open();
  // One thread more than the minimum is idle now and has to end; the other five stay.
  WaitFor([&] { return contexts->living == 5; });
}

TEST_F(ThreadPool2Test, IsNotMadeWithoutItsMinimumOfThreads) {
  const ThreadPoolSettings settings{.minimumThreads = 3, .maximumThreads = 3};
  ObjectPtr<IThreadPool2> pool;
  {
    const NoThreads none;
    EXPECT_EQ(manager_->CreateThreadPool(&settings, nullptr, pool.Ref()), eInsufficientResources);
  }
  const auto contexts = MakeObject<ContextGenerator>();
  // Threads can be started here but get no context, which must count as having no threads.
  contexts->result = eUnspecified;
  EXPECT_EQ(manager_->CreateThreadPool(&settings, contexts.get(), pool.Ref()),
            eInsufficientResources);
  EXPECT_FALSE(pool);
  EXPECT_EQ(manager_->CreateThreadPool(nullptr, nullptr, pool.Ref()), eInvalidArgument);
  EXPECT_EQ(manager_->CreateThreadPool(&settings, nullptr, nullptr), eInvalidArgument);
}

TEST_F(ThreadPool2Test, ThreadsFollowTheSettings) {
  const auto contexts = MakeObject<ContextGenerator>();
  // With this long idle timeout no thread ends merely for being idle during the test, so changes
  // of the count come from SetSettings.
  ThreadPoolSettings settings{.minimumThreads = 1,
                              .maximumThreads = 4,
                              .taskQueueMaxLength = kNoLimit,
                              .idleTimeout = 60'000};
  const auto pool = NewPool2(settings, contexts.get());
  const auto control = QueryInterfaceOrThrow<IThreadPool2Settings>(pool.get());
  Gate first, second;
  for (int i = 0; i < 4; ++i) Add(*pool, first.MakeTask());
  first.AwaitRunning(4);
  for (int i = 0; i < 4; ++i) Add(*pool, second.MakeTask());

  // Four threads are busy, two too many. They finish their tasks of first, then two of them end
  // and the others take two tasks of second.
  settings.maximumThreads = 2;
  EXPECT_EQ(control->SetSettings(&settings), sOk);
  first.Open();
  WaitFor([&] { return contexts->living == 2 && second.running() == 2; });
  // Two tasks of second still wait, so one more thread has to start at once without a new task
  // being added.
  settings.maximumThreads = 3;
  EXPECT_EQ(control->SetSettings(&settings), sOk);
  second.AwaitRunning(3);
  second.Open();
  EXPECT_EQ(pool->WaitForAllTasks(), sOk);
  EXPECT_EQ(contexts->living, 3);
  // Idle threads have to be woken for this, since no task ends that would make them look at the
  // settings.
  settings.maximumThreads = 1;
  EXPECT_EQ(control->SetSettings(&settings), sOk);  // now they are idle
  WaitFor([&] { return contexts->living == 1; });

  ThreadPoolSettings kept;
  EXPECT_EQ(control->GetSettings(&kept), sOk);
  EXPECT_EQ(kept.taskQueueMaxLength, kNoLimit);
  // Lowering the minimum from 1 to 0 is refused as unsupported. With the maximum at 0 as well the
  // answer is eInvalidArgument, so that check goes first.
  settings.minimumThreads = 0;
  EXPECT_EQ(control->SetSettings(&settings), eNotSupported);
  settings.maximumThreads = 0;
  EXPECT_EQ(control->SetSettings(&settings), eInvalidArgument);
  EXPECT_EQ(control->SetSettings(nullptr), eInvalidArgument);
}

}  // namespace
}  // namespace oxu
