// The tasks that wait for a thread: higher priorities first, equal ones in the order in which they
// came.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <memory_resource>
#include <unordered_map>

#include "oxu/threading/thread_pool/task_handle.h"

namespace oxu {

// A task on its way through a pool.
struct PoolTask {
  PoolTask() = default;
  explicit PoolTask(IRunnable* task) : task(task), identity(task) {}

  ObjectPtr<IRunnable> task;            // null when it was cancelled or the handle has it
  const IRunnable* identity = nullptr;  // only to be compared: a cancelled task may be gone
  ObjectPtr<TaskHandle> handle;         // made for those who wait for this task or may cancel it

  // Makes it when there is none. Raises std::bad_alloc.
  const ObjectPtr<TaskHandle>& GetHandle();

  // Gets the task ready to run on `thread`. False when it was cancelled.
  bool Claim(std::uint32_t thread) {
    if (handle) task = handle->Claim(thread);
    return task != nullptr;
  }

  // Answers the task, now nobody's, or null when it was cancelled already.
  [[nodiscard]] ObjectPtr<IRunnable> Cancel() {
    return handle ? handle->TakeBack() : std::move(task);
  }
  bool IsCancelled() const { return handle ? handle->IsCancelled() : !task; }
};

// A cancelled task stays in its place until it is popped.
//
// Who asks for tasks by their address has an index made, which is kept up until the queue is empty.
// Others pay nothing for it.
class TaskQueue {
 public:
  std::size_t size() const { return size_; }
  // Whether it is empty, and keeps much memory that only many tasks needed.
  bool IsOutgrown() const { return size_ == 0 && largest_ > 10'000; }

  // Raises std::bad_alloc, and has then not touched the task.
  void Push(std::int32_t priority, PoolTask&& task);
  // False when there is none.
  bool Pop(PoolTask& task);

  // One that is neither cancelled nor popped, or null. Raises std::bad_alloc.
  PoolTask* Find(const IRunnable* identity);
  // Whether it was found before, but is cancelled. Raises std::bad_alloc.
  bool HasCancelled(const IRunnable* identity);
  // The address belongs to another task now.
  void ForgetCancelled(const IRunnable* identity);

 private:
  // With memory that is kept for the next tasks: many threads wait while one pushes or pops.
  struct Levels {
    std::pmr::unsynchronized_pool_resource memory;
    std::pmr::map<std::int32_t, std::pmr::deque<PoolTask>, std::greater<>> by_priority{&memory};
  };
  // All tasks with one identity.
  struct Namesakes {
    PoolTask* latest = nullptr;  // null when that one was popped before others
    std::size_t count = 0;
  };
  using Index = std::unordered_map<const IRunnable*, Namesakes>;

  Index::iterator LookUp(const IRunnable* identity);
  void Enter(PoolTask& task);
  void Leave(const PoolTask& task);

  std::unique_ptr<Levels> levels_;
  std::size_t size_ = 0;
  std::size_t largest_ = 0;
  bool indexed_ = false;
  Index index_;
};

}  // namespace oxu
