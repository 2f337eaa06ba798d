/*
 * A queued task goes to whoever first moves state_ on from kQueued, a worker with its thread id or
 * a canceller, and that one alone takes task_. Finish and a successful TakeBack both wake those in
 * Await.
 */
#include "oxu/threading/thread_pool/task_handle.h"

#include "platform/threads/thread.h"

namespace oxu {

ObjectPtr<IRunnable> TaskHandle::Claim(std::uint32_t thread) {
  std::uint32_t queued = kQueued;
  return state_.compare_exchange_strong(queued, thread) ? std::move(task_) : nullptr;
}

void TaskHandle::Finish() {
  state_ = kFinished;
  ended_.Set();
}

ObjectPtr<IRunnable> TaskHandle::TakeBack() {
  ObjectPtr<IRunnable> task = Claim(kCancelled);
  if (task) ended_.Set();
  return task;
}

// A second call answers sOk too; once the task runs or has finished it is eInvalidState.
result_t TaskHandle::Cancel() { return TakeBack() || IsCancelled() ? sOk : eInvalidState; }

result_t TaskHandle::Await(std::uint32_t milliseconds) {
  if (state_ == platform::CurrentThreadId()) return eInvalidState;  // it would wait for itself
  return ended_.Wait(milliseconds) ? sOk : eTimeout;
}

}  // namespace oxu
