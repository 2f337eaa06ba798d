/*
 * Tests where objects that own threads are destroyed when their last reference goes. On a thread
 * of the host this happens at once. On a thread of the module the destructor might wait for the
 * very thread it runs on, so the object is handed over to be destroyed elsewhere, and
 * WaitForTeardowns waits for that. The later tests do the same while the process ends, after a
 * fork, and when no thread can be started.
 */
#include "oxu/runtime/sync/teardown.h"

#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <functional>
#include <memory>
#include <optional>
#include <thread>
#include <vector>

#include <gtest/gtest.h>
#include <oxu/runtime/implements.h>

#include "oxu/runtime/process/live_objects.h"
#include "oxu/runtime/sync/thread.h"
#include "platform/threads/event.h"
#include "support/threads.h"
#include "support/wait_for.h"

namespace oxu {
namespace {

struct IWorker : Interface<0x0D1EF00D> {
  virtual void Do(std::function<void()> task) = 0;
};

// Has one thread, which does one task, and waits for it when it dies.
class Worker : public Implements<IWorker>, public ThreadOwner {
 public:
  explicit Worker(std::atomic<std::uint32_t>& died_on) : died_on_(died_on) {}
  ~Worker() {
    // Wakes the thread even if no task ever came; it then finds task_ empty and ends.
    assigned_.Set();
    thread_.Join();
    // Written after the join, so a value other than 0 also says that the thread has ended.
    died_on_ = platform::CurrentThreadId();
  }

  void Do(std::function<void()> task) override {
    task_ = std::move(task);
    assigned_.Set();
  }

 private:
  std::atomic<std::uint32_t>& died_on_;
  std::function<void()> task_;
  platform::Event assigned_{platform::Event::kManualReset};
  // Declared last, because the thread starts at once and uses the members above. It reads task_
  // after the event is set, and Do writes it before.
  Thread thread_{[this] {
    assigned_.Wait();
    if (task_) task_();
  }};
};

ObjectPtr<Worker> NewWorker(std::atomic<std::uint32_t>& died_on) {
  return ObjectPtr<Worker>::Adopt(Counted<Worker, LiveObject>::New(Allocator(), died_on));
}

TEST(Teardown, HappensAtOnceOnAThreadOfTheHost) {
  std::atomic<std::uint32_t> died_on = 0;
  NewWorker(died_on).reset();
  EXPECT_EQ(died_on, platform::CurrentThreadId());
}

TEST(Teardown, LastReleaseOnOwnThreadReturnsAndAnotherThreadDestroys) {
  // A baseline, as other objects may be alive already.
  const std::int32_t living = ModuleObjectCounter;
  std::atomic<std::uint32_t> died_on = 0;
  std::atomic<std::uint32_t> released_on = 0;
  ObjectPtr<Worker> worker = NewWorker(died_on);
  // The task takes over the only reference, so the call has to go through a plain pointer. Worker
  // and task then keep each other alive until the task lets go.
  Worker* const unheld = worker.get();
  unheld->Do([&, own = std::move(worker)]() mutable {
    own.reset();
    EXPECT_EQ(died_on, 0u);  // it waits for this very task
    EXPECT_GT(ModuleObjectCounter, living);
    released_on = platform::CurrentThreadId();
  });
  WaitFor([&] { return died_on != 0; });
  EXPECT_NE(died_on, released_on);
  // The destructor stores died_on before the object is entirely gone, so the counter is compared
  // after this wait.
  WaitForTeardowns();
  EXPECT_EQ(ModuleObjectCounter, living);
}

TEST(Teardown, SharedOwnerDiesOnAnotherThread) {
  struct Pool {
    explicit Pool(std::atomic<bool>& died) : died(died) {}
    ~Pool() {
      thread.Join();
      died = true;
    }
    std::atomic<bool>& died;
    Thread thread;
  };
  std::atomic<bool> died = false;
  platform::Event go_on(platform::Event::kManualReset);
  {
    std::shared_ptr<Pool> pool = MakeThreadOwner<Pool>(died);
    Pool& unheld = *pool;
    // The thread gets a reference of its own, which is the last one when the block ends.
    unheld.thread = Thread([&go_on, pool]() mutable {
      go_on.Wait();
      pool.reset();
    });
  }
  EXPECT_FALSE(died);
  // Comes after the assignment to unheld.thread is complete. If the thread could release the pool
  // earlier, the pool might be destroyed while its member was still being assigned.
  go_on.Set();
  WaitFor([&] { return died.load(); });
  WaitForTeardowns();
}

// Each of two owners is released for the last time on the other's thread.
TEST(Teardown, OwnersNeverWaitForEachOther) {
  std::atomic<std::uint32_t> first_died = 0;
  std::atomic<std::uint32_t> second_died = 0;
  ObjectPtr<Worker> first = NewWorker(first_died);
  ObjectPtr<Worker> second = NewWorker(second_died);
  Worker* const workers[] = {first.get(), second.get()};
  std::atomic<int> busy = 0;
  const auto release = [&busy](ObjectPtr<Worker> other) {
    return [&busy, other = std::move(other)]() mutable {
      ++busy;
      // Makes sure that both tasks are running when they let go. If each release joined the
      // other's thread on the spot, neither would end.
      WaitFor([&] { return busy == 2; });
      other.reset();
    };
  };
  workers[0]->Do(release(std::move(second)));
  workers[1]->Do(release(std::move(first)));
  WaitFor([&] { return first_died != 0 && second_died != 0; });
  WaitForTeardowns();
}

#ifndef __SANITIZE_THREAD__  // which wants all threads awaited even then
// While other threads go on handing over owners.
TEST(Teardown, AThreadOfTheModuleMayEndTheProcess) {
  // Runs the child from a fresh start of the test program instead of a mere fork.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto program = [] {
    // Static, because the threads keep writing to it while the process is ending.
    static std::atomic<std::uint32_t> died_on = 0;
    std::vector<Thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([] {
        for (;;) NewWorker(died_on).reset();
      });
    }
    // Waits for a first destruction, so that handing over is in full swing when the process ends.
    WaitFor([] { return died_on != 0; });
    const Thread last([] { std::exit(0); });
    // The main thread never returns from here; the exit comes from the other thread.
    platform::SleepFor(platform::kForever);
  };
  // Whether exit and a handover meet depends on timing, hence several runs.
  for (int i = 0; i < 5; ++i) EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}
#endif

TEST(Teardown, AForkedProcessWaitsForNoThreadOfItsParent) {
  std::atomic<std::uint32_t> died_on = 0;
  std::atomic<bool> released = false;
  platform::Event go_on(platform::Event::kManualReset);
  ObjectPtr<Worker> worker = NewWorker(died_on);
  Worker* const unheld = worker.get();
  unheld->Do([&, own = std::move(worker)]() mutable {
    own.reset();
    released = true;
    // Keeps the thread busy, so the teardown is still pending when the process forks.
    go_on.Wait();
  });
  WaitFor([&] { return released.load(); });
  const auto child = [] {
    // Ends the child by a signal if the wait below hangs. In a forked process only the thread that
    // called fork goes on, so the parent's worker thread would never end there.
    alarm(10);
    WaitForTeardowns();
    _exit(0);
  };
  EXPECT_EXIT(child(), testing::ExitedWithCode(0), "");
  // The parent's own teardown must still be able to finish after the fork.
  go_on.Set();
  WaitForTeardowns();
  EXPECT_NE(died_on, 0u);
}

#ifndef __SANITIZE_THREAD__  // which allows no new threads there
TEST(Teardown, AProcessForkedByAThreadOfTheModuleWaitsForItsOwn) {
  const auto child = [] {
    alarm(10);
    std::atomic<std::uint32_t> died_on = 0;
    std::atomic<bool> released = false;
    ObjectPtr<Worker> worker = NewWorker(died_on);
    Worker* const unheld = worker.get();
    unheld->Do([&, own = std::move(worker)]() mutable {
      own.reset();
      released = true;
      // Holds the task up after the release, so that WaitForTeardowns really has something to wait
      // for.
      platform::SleepFor(200);
    });
    WaitFor([&] { return released.load(); });
    WaitForTeardowns();
    _exit(died_on != 0 ? 0 : 1);
  };
  int status = -1;
  Thread([&] {
    const pid_t process = fork();
    // The child ends in _exit and never comes back to the test.
    if (process == 0) child();
    waitpid(process, &status, 0);
  }).Join();
  // Zero means a normal exit with code 0; a child ended by the alarm gives another status, and a
  // failed waitpid leaves -1.
  EXPECT_EQ(status, 0);
}
#endif

// The threads that there are may all be letting go of something.
TEST(Teardown, HoldsNobodyUpWhenTheSystemHasNoThread) {
  std::atomic<std::uint32_t> died_on = 0;
  std::atomic<bool> released = false;
  ObjectPtr<Worker> worker = NewWorker(died_on);
  Worker* const unheld = worker.get();
  // Made after the worker, which needs a thread of its own. From here on none can be started for
  // the teardown.
  const NoThreads none;
  unheld->Do([&, own = std::move(worker)]() mutable {
    own.reset();
    released = true;
  });
  WaitFor([&] { return released.load(); });
  // The release returned without destroying the worker, and the worker is left over until somebody
  // waits for teardowns.
  EXPECT_EQ(died_on, 0u);
  WaitForTeardowns();
  // With no other thread to do it, the waiting thread destroys the worker itself.
  EXPECT_EQ(died_on, platform::CurrentThreadId());
}

}  // namespace
}  // namespace oxu
