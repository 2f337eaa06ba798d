// A host with a thread manager, and tasks made of functions.
#pragma once

#include <atomic>
#include <memory>
#include <type_traits>
#include <utility>

#include <gtest/gtest.h>
#include <oxu/host/task.h>
#include <oxu/runtime/implements.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/sync/teardown.h"
#include "oxu/threading/thread_pool/thread_manager.h"
#include "oxu/threading/thread_pool/thread_pool1.h"
#include "platform/threads/event.h"
#include "platform/threads/thread.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace oxu {

using host::MakeTask;

// Tasks that run until the gate opens, which it does when it dies.
class Gate {
 public:
  ~Gate() { Open(); }
  // The event is reset by hand only, so it stays open and tasks that begin later run straight
  // through.
  void Open() { state_->open.Set(); }
  int running() const { return state_->running; }  // all that have begun
  void AwaitRunning(int tasks) const {
    // The number never falls, so waiting for fewer tasks than have already begun cannot succeed.
    WaitFor([&] { return running() == tasks; });
  }
  ObjectPtr<IRunnable> MakeTask() {
    // The task shares the state, which therefore outlives the gate until the last task has left
    // Wait.
    return oxu::MakeTask([state = state_] {
      // Counted before the wait, so that AwaitRunning sees tasks that are held at the gate.
      ++state->running;
      state->open.Wait();
    });
  }

 private:
  struct State {
    std::atomic<int> running{0};
    platform::Event open{platform::Event::kManualReset};
  };
  const std::shared_ptr<State> state_ = std::make_shared<State>();
};

class ThreadPoolTest : public testing::Test {
 protected:
  explicit ThreadPoolTest(ThreadManagerSettings settings = {ThreadPoolEngine::kMost, 60'000}) {
    EXPECT_EQ(Object<ThreadManager>::CreateInstance(services_.locator.get(), manager_), sOk);
    EXPECT_EQ(manager_->Init(&settings), sOk);
    // Lets objects that are given this locator find the same manager.
    services_.locator->Set(ObjectPtr<IThreadManager>(manager_));
  }

  // Nothing is left behind, whatever the test did.
  ~ThreadPoolTest() override {
    // The order matters: the manager shuts down, pending teardowns finish, then the locator and
    // the fixture give up their references. Only after that can the number of objects be back at
    // its start and the allocator's balance be 0; a pool that a test still holds would show up
    // here.
    EXPECT_EQ(manager_->Shutdown(), sOk);
    WaitForTeardowns();
    services_.locator->Set(IThreadManager::Id, 0, nullptr);
    manager_.reset();
    EXPECT_EQ(ModuleObjectCounter, living_);
    EXPECT_EQ(services_.allocator->balance(), 0);
  }

  // Made directly from the class with the services' locator, whereas NewPool2 asks the manager for
  // its pool.
  ObjectPtr<ThreadPool1> NewPool1(const ThreadPoolParams& settings,
                                  ThreadContextMaker* contexts = nullptr) {
    ObjectPtr<ThreadPool1> pool;
    EXPECT_EQ(Object<ThreadPool1>::CreateInstance(services_.locator.get(), pool), sOk);
    EXPECT_EQ(pool->Init(&settings, contexts), sOk);
    return pool;
  }

  ObjectPtr<IThreadPool2> NewPool2(const ThreadPoolSettings& settings,
                                   IThreadContextGenerator* contexts = nullptr) {
    ObjectPtr<IThreadPool2> pool;
    EXPECT_EQ(manager_->CreateThreadPool(&settings, contexts, pool.Ref()), sOk);
    return pool;
  }

  // Declared first, so it is read before the members below create objects that would raise the
  // counter.
  const std::int32_t living_ = ModuleObjectCounter;
  TestServices services_;
  ObjectPtr<ThreadManager> manager_;
};

}  // namespace oxu
