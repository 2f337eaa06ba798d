/*
 * These tests check how the thread manager and the providers built on it start, reuse, limit and
 * end threads. Tasks that wait at a Gate keep threads busy, so that the number in use is known
 * when the next Run is accepted or refused. Thread ids and the process's thread count show whether
 * a thread was reused or has ended. Run, WaitFor and Shutdown come in a fixed order, because a
 * thread becomes free only some time after its task is done.
 */
#include "oxu/threading/thread_pool/thread_manager.h"

#include <atomic>
#include <functional>
#include <utility>

#include <oxu/runtime/get_interface.h>

#include "oxu/threading/thread_pool/thread_provider.h"
#include "support/pool_fixture.h"
#include "support/threads.h"

namespace oxu {
namespace {

// Runs a task to its end and answers the thread it ran on.
std::uint32_t RunOne(IThreadProvider& threads) {
  // Zero stands for "hasn't run yet". The task refers to this local variable, so the function may
  // not return before the id has been stored.
  std::atomic<std::uint32_t> thread = 0;
  EXPECT_EQ(threads.Run(MakeTask([&thread] { thread = platform::CurrentThreadId(); }).get()), sOk);
  WaitFor([&thread] { return thread != 0; });
  return thread;
}

class ThreadManagerTest : public ThreadPoolTest {};

TEST_F(ThreadManagerTest, AnswersAllItsInterfaces) {
  for (const iid_t id :
       {0u, 0x58FA01BFu, 0x7E948C48u, 0xFE5341D4u, 0x9375D75Au, 0xFE614BF3u, 0x0BC03402u}) {
    void* out = nullptr;
    EXPECT_EQ(manager_->QueryInterface(id, &out), sOk);
    // Each successful query added a reference, which has to be given back.
    manager_->Release();
  }
  // A value that the call has to overwrite, so that an untouched variable can't pass.
  std::uint8_t option = 99;
  EXPECT_EQ(manager_->GetRedirectionOption(&option), sOk);
  EXPECT_EQ(option, 1);
}

TEST_F(ThreadManagerTest, ReusesAThreadThatIsDone) {
  const std::uint32_t thread = RunOne(*manager_);
  for (int i = 0; i < 20; ++i) {
    // The id is stored before the task has quite ended. Without this wait the thread could still
    // be busy, and the manager would start another.
    WaitUntilAsleep(thread);
    EXPECT_EQ(RunOne(*manager_), thread);
  }
}

TEST_F(ThreadManagerTest, ShutdownLeavesNoThread) {
  const std::ptrdiff_t before = CountThreads();
  Gate gate;
  for (int i = 0; i < 20; ++i) EXPECT_EQ(manager_->Run(gate.MakeTask().get()), sOk);
  // All 20 tasks are held at once, so none can reuse the thread of another and there must be 20
  // threads.
  gate.AwaitRunning(20);
  // Comes before Shutdown, which waits for running tasks and would never return with the gate
  // closed.
  gate.Open();
  EXPECT_EQ(manager_->Shutdown(), sOk);
  EXPECT_EQ(CountThreads(), before);
  EXPECT_EQ(manager_->Run(gate.MakeTask().get()), eInvalidState);
}

TEST_F(ThreadManagerTest, TellsWhyThereIsNoThread) {
  Gate gate;
  EXPECT_EQ(manager_->Run(gate.MakeTask().get()), sOk);
  gate.AwaitRunning(1);
  const std::int32_t living = ModuleObjectCounter;
  // From here to the end of the test no thread can be started. The first task had to be running
  // before that.
  const NoThreads none;
  EXPECT_EQ(manager_->Run(MakeTask([] { FAIL(); }).get()), eInsufficientResources);
  EXPECT_EQ(ModuleObjectCounter, living);  // nothing waits for the busy thread to drop it
}

// Has another task come and run before it refuses the first thread.
struct RefusesTheFirst : Implements<IThreadProvider> {
  result_t Run(IRunnable* worker) override {
    if (!meanwhile) return threads->Run(worker);
    // The function is taken out before it is called, so a Run made from inside it goes straight to
    // the real provider instead of coming back here.
    std::exchange(meanwhile, nullptr)();
    return eOutOfMemory;
  }

  ObjectPtr<IThreadProvider> threads;
  std::function<void()> meanwhile;
};

TEST_F(ThreadManagerTest, EachThreadBeginsWithTheTaskItWasStartedFor) {
  const auto threads = MakeObject<RefusesTheFirst>();
  threads->threads = manager_;
  ObjectPtr<ThreadProvider> provider;
  ASSERT_EQ(Object<ThreadProvider>::CreateInstance(services_.locator.get(), provider), sOk);
  // Reserves no threads, and comes before `meanwhile` is set, so the refusal is kept for the first
  // task.
  ASSERT_EQ(provider->Init(threads, 0, false), sOk);
  Gate gate;
  threads->meanwhile = [&] {
    EXPECT_EQ(provider->Run(gate.MakeTask().get()), sOk);
    gate.AwaitRunning(1);
  };
  // While this task asks for its thread, the gate's task gets one through the same provider, and
  // only then is this one refused. The other thread must not pick it up: the caller is told that
  // it failed, so it may never run.
  EXPECT_EQ(provider->Run(MakeTask([] { FAIL(); }).get()), eOutOfMemory);
}

TEST_F(ThreadManagerTest, WorksOnlyWithGoodSettings) {
  ObjectPtr<ThreadManager> manager;
  ASSERT_EQ(Object<ThreadManager>::CreateInstance(services_.locator.get(), manager), sOk);
  EXPECT_EQ(manager->Run(MakeTask([] {}).get()), eNotInitialized);
  // One more than the largest number accepted. The failed Init leaves the manager as it was, so
  // the next one succeeds, and after that a further one is refused.
  ThreadManagerSettings settings{.maximumThreads = 0x1000001};
  EXPECT_EQ(manager->Init(&settings), eInsufficientResources);
  settings.maximumThreads = 0x1000000;
  EXPECT_EQ(manager->Init(&settings), sOk);
  EXPECT_EQ(manager->Init(&settings), eInvalidState);
  EXPECT_EQ(manager->Run(nullptr), eInvalidArgument);
}

class FewThreads : public ThreadPoolTest {
 protected:
  FewThreads() : ThreadPoolTest({.maximumThreads = 3, .idleTimeout = 1}) {}
};

TEST_F(FewThreads, IdleOnesEnd) {
  const std::ptrdiff_t before = CountThreads();
  const std::uint32_t thread = RunOne(*manager_);
  WaitFor([&] { return CountThreads() == before; });
  // The first thread has ended, so this task needs a new one with another id.
  EXPECT_NE(RunOne(*manager_), thread);
}

// What the provider doesn't hold is free for others.
TEST_F(FewThreads, ProvidersKeepTheirNumber) {
  ObjectPtr<IThreadProvider> provider;
  // Keeps two of the three threads for the provider. Its third task takes the one that is free for
  // all, and a fourth finds none.
  ASSERT_EQ(manager_->CreateThreadProvider(2, false, provider.Ref()), sOk);
  Gate gate;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(provider->Run(gate.MakeTask().get()), sOk);
  gate.AwaitRunning(3);
  EXPECT_EQ(provider->Run(gate.MakeTask().get()), eInsufficientResources);
  gate.Open();

  Gate other;
  // Retried until the shared thread is free again. The next task is refused although two threads
  // are idle, as those stay with the provider.
  WaitFor([&] { return Succeeded(manager_->Run(other.MakeTask().get())); });
  EXPECT_EQ(manager_->Run(other.MakeTask().get()), eInsufficientResources);
  EXPECT_EQ(QueryInterfaceOrThrow<IShutdown>(provider.get())->Shutdown(), sOk);
  EXPECT_EQ(provider->Run(gate.MakeTask().get()), eInvalidState);
  // The provider's shutdown has given its two threads back, so a second task finds room.
  WaitFor([&] { return Succeeded(manager_->Run(other.MakeTask().get())); });
}

TEST_F(FewThreads, ProvidersWithoutThreadsOfTheirOwnStartThemOnDemand) {
  const std::ptrdiff_t before = CountThreads();
  ObjectPtr<IThreadProvider> provider;
  ASSERT_EQ(manager_->CreateThreadProvider(0, false, provider.Ref()), sOk);
  EXPECT_EQ(CountThreads(), before);
  RunOne(*provider);
  // Four is more than the manager's three threads. The failed call comes after the provider's own
  // use, so nothing else depends on it.
  EXPECT_EQ(manager_->CreateThreadProvider(4, false, provider.Ref()), eInsufficientResources);
  EXPECT_EQ(manager_->CreateThreadProvider(0x1000001, true, provider.Ref()),
            eInsufficientResources);
}

}  // namespace
}  // namespace oxu
