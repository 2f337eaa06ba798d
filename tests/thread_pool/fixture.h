// A host with a thread manager, and tasks made of functions.
#pragma once

#include <functional>
#include <utility>

#include <gtest/gtest.h>
#include <oxu/implements.h>
#include <oxu/thread_pool.h>

#include "host/service_locator.h"
#include "oxu/sync/teardown.h"
#include "oxu/thread_pool/thread_manager.h"
#include "oxu/thread_pool/thread_pool1.h"

namespace oxu {

template <class Function>
class Task : public Implements<IRunnable> {
 public:
  explicit Task(Function function) : function_(std::move(function)) {}
  result_t Run(void* context) override {
    if constexpr (std::is_invocable_v<Function&, void*>) {
      function_(context);
    } else {
      function_();
    }
    return sOk;
  }

 private:
  Function function_;
};

template <class Function>
ObjectPtr<IRunnable> MakeTask(Function function) {
  return MakeObject<Task<Function>>(std::move(function));
}

class ThreadPoolTest : public testing::Test {
 protected:
  explicit ThreadPoolTest(ThreadManagerSettings settings = {ThreadPoolEngine::kMost, 60'000})
      : manager_(NewManager(services_, settings)) {
    services_.locator->Set(ObjectPtr<IThreadManager>(manager_));
  }

  // Nothing is left behind, whatever the test did.
  ~ThreadPoolTest() override {
    EXPECT_EQ(manager_->Shutdown(), sOk);
    WaitForTeardowns();
    services_.locator->Set(IThreadManager::Id, 0, nullptr);
    manager_.reset();
    EXPECT_EQ(ModuleObjectCounter, living_);
    EXPECT_EQ(services_.allocator->balance(), 0);
  }

  static ObjectPtr<ThreadManager> NewManager(host::Services& services,
                                             ThreadManagerSettings settings) {
    ObjectPtr<ThreadManager> manager;
    EXPECT_EQ(Object<ThreadManager>::CreateInstance(services.locator.get(), manager), sOk);
    EXPECT_EQ(manager->Init(&settings), sOk);
    return manager;
  }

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

  const std::int32_t living_ = ModuleObjectCounter;
  host::Services services_;
  ObjectPtr<ThreadManager> manager_;
};

}  // namespace oxu
