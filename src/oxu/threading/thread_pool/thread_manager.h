// Owns the threads of all pools of a service locator, and makes those pools that are not made by
// class id.
#pragma once

#include <atomic>

#include <oxu/runtime/shutdown.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/threading/thread_pool/system_threads.h"
#include "oxu/threading/thread_pool/thread_pool_engine.h"

namespace oxu {

// To a pool this object is the IThreadProvider, so one engine serves direct calls and pools alike,
// and a thread that one pool has given up can go to another.
class ThreadManager : public ObjectBase,
                      public Implements<IThreadManager, IThreadPoolFactory, IThreadManagerInit,
                                        IShutdown, IThreadManagerOptions>,
                      public ThreadOwner {
 public:
  explicit ThreadManager(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t Init(const ThreadManagerSettings* settings) override;

  result_t Run(IRunnable* runnable) override;
  result_t CreateThreadProvider(std::uint32_t threads, bool no_wait,
                                IThreadProvider** provider) override;
  result_t CreateThreadPool(const ThreadPoolSettings* settings,
                            IThreadContextGenerator* context_generator,
                            IThreadPool2** pool) override;

  result_t Shutdown() override;

  result_t GetRedirectionOption(std::uint8_t* option) override;
  result_t SetRedirectionOption(std::uint8_t option) override;

 private:
  // Moves forward only. Shutdown leaves it at kReady; from then on it is the engine that refuses
  // tasks.
  enum class State { kNew, kInitialising, kReady };

  std::atomic<State> state_{State::kNew};
  // Kept as given, without a check of its range; 1 until someone sets it.
  std::atomic<std::uint8_t> redirection_{1};
  // Init gives it to engine_ as the provider. It is also kept here because Shutdown has to call
  // Join on it.
  const ObjectPtr<SystemThreads> threads_ = Object<SystemThreads>::New();
  ThreadPoolEngine engine_;
};

}  // namespace oxu
