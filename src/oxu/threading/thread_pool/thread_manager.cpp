/*
 * Runs single runnables on the engine's threads and makes pools that use this manager as their
 * thread provider. A worker of such a pool therefore arrives in Run as one long task. Init must
 * succeed before Run accepts anything. Shutdown stops the engine first and awaits the system
 * threads after that.
 */
#include "oxu/threading/thread_pool/thread_manager.h"

#include <utility>

#include "oxu/threading/thread_pool/thread_pool2.h"
#include "oxu/threading/thread_pool/thread_provider.h"

namespace oxu {
namespace {

// Makes a Pool over `threads` and hands it out when it is ready.
template <class Pool, class I, class... Settings>
result_t Create(IServiceLocator* locator, IThreadProvider* threads, I** out,
                const Settings&... settings) {
  if (!out) return eInvalidArgument;
  *out = nullptr;
  // Owns the new pool until relinquish, so a failed Init releases it and the caller keeps the null
  // in *out.
  ObjectPtr<Pool> pool;
  result_t result = Object<Pool>::CreateInstance(locator, pool);
  if (Succeeded(result)) result = pool->Init(ObjectPtr(threads), settings...);
  if (Succeeded(result)) *out = pool.relinquish();
  return result;
}

}  // namespace

result_t ThreadManager::Init(const ThreadManagerSettings* settings) {
  if (!settings) return eInvalidArgument;
  // Checked before state_ changes, so that Init can be called again after a refusal.
  if (settings->maximumThreads > ThreadPoolEngine::kMost) return eInsufficientResources;
  State expected = State::kNew;
  // Lets one caller in. kReady is set only after engine_.Init, because Run relies on it to find
  // the engine complete.
  if (!state_.compare_exchange_strong(expected, State::kInitialising)) return eInvalidState;
  engine_.Init(
      GetServiceLocator(), threads_,
      {.maximum_threads = settings->maximumThreads, .idle_timeout = settings->idleTimeout});
  state_ = State::kReady;
  return sOk;
}

result_t ThreadManager::Run(IRunnable* runnable) {
  if (!runnable) return eInvalidArgument;
  if (state_ != State::kReady) return eNotInitialized;
  // With kOwnThread the task is refused when no worker is free and no more are allowed. It doesn't
  // wait for another task to end, which may take as long as a pool lives.
  return Guarded(
      [&] { return engine_.Submit(PoolTask(runnable), ThreadPoolEngine::Demand::kOwnThread); });
}

result_t ThreadManager::CreateThreadProvider(std::uint32_t threads, bool no_wait,
                                             IThreadProvider** provider) {
  if (threads > ThreadPoolEngine::kMost) return eInsufficientResources;
  return Create<ThreadProvider>(GetServiceLocator(), this, provider, threads, !no_wait);
}

result_t ThreadManager::CreateThreadPool(const ThreadPoolSettings* settings,
                                         IThreadContextGenerator* context_generator,
                                         IThreadPool2** pool) {
  if (!settings) return eInvalidArgument;
  // state_ isn't checked here, but a pool with minimum threads asks Run for them at once and fails
  // before Init.
  return Create<ThreadPool2>(GetServiceLocator(), this, pool, *settings, context_generator);
}

result_t ThreadManager::Shutdown() {
  const result_t result = engine_.Stop();
  // The engine's count reaches zero while a thread may still be in its last instructions, which
  // Join awaits. When Stop fails, the caller is one of these threads and would wait for itself.
  if (Succeeded(result)) threads_->Join();
  return result;
}

result_t ThreadManager::GetRedirectionOption(std::uint8_t* option) {
  if (!option) return eInvalidArgument;
  *option = redirection_;
  return sOk;
}

result_t ThreadManager::SetRedirectionOption(std::uint8_t option) {
  redirection_ = option;
  return sOk;
}

}  // namespace oxu
