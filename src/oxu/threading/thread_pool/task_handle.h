// What a caller holds of a task that it has given to a pool.
#pragma once

#include <atomic>
#include <cstdint>

#include <oxu/runtime/implements.h>
#include <oxu/threading/thread_pool.h>

#include "platform/threads/event.h"

namespace oxu {

class TaskHandle : public Implements<ITaskHandle> {
 public:
  // Of a task that is queued: from now on the handle owns it.
  explicit TaskHandle(ObjectPtr<IRunnable> task) : task_(std::move(task)) {}
  // Of a task that runs on the thread with this id.
  explicit TaskHandle(std::uint32_t thread) : state_(thread) {}

  // Hands the task to the thread that will run it. Null when it was cancelled.
  ObjectPtr<IRunnable> Claim(std::uint32_t thread);
  void Finish();
  // Cancels the task and hands it back. Null when it is too late.
  ObjectPtr<IRunnable> TakeBack();
  bool IsCancelled() const { return state_ == kCancelled; }

  result_t Wait() override { return Await(platform::kForever); }
  result_t WaitFor(duration_t milliseconds) override { return Await(milliseconds); }
  result_t Cancel() override;

  // A handle isn't found as a mere IObject.
  result_t QueryInterface(iid_t id, void** out) override {
    return id == IObject::Id ? eNoInterface : Implements::QueryInterface(id, out);
  }

 private:
  static constexpr std::uint32_t kQueued = 0;
  static constexpr std::uint32_t kCancelled = 0xFFFFFFFE;
  static constexpr std::uint32_t kFinished = 0xFFFFFFFF;

  result_t Await(std::uint32_t milliseconds);

  std::atomic<std::uint32_t> state_{kQueued};  // or the id of the thread that runs it
  ObjectPtr<IRunnable> task_;                  // belongs to who moves the state on from kQueued
  platform::Event ended_{platform::Event::kManualReset};
};

}  // namespace oxu
