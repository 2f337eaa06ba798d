/*
 * Keeps waiting tasks in one queue per priority and hands out the oldest task of the first level
 * that has one. Cancelling leaves a task in its place and notes its identity, so it still counts
 * in the size and still comes out of Pop, which removes the note. Find passes such tasks over.
 */
#include "oxu/thread_pool/task_queue.h"

#include <algorithm>
#include <utility>

#include "oxu/object/object.h"

namespace oxu {

// The first call moves `task` into the handle, so from then on the work is reached through
// `handle`.
const ObjectPtr<TaskHandle>& PoolTask::GetHandle() {
  if (!handle) handle = Object<TaskHandle>::New(std::move(task));
  return handle;
}

void TaskQueue::Push(std::int32_t priority, PoolTask&& task) {
  if (!levels_) levels_ = std::make_unique<Levels>();
  levels_->by_priority[priority].push_back(std::move(task));
  largest_ = std::max(largest_, ++size_);
}

bool TaskQueue::Pop(PoolTask& task) {
  if (size_ == 0) return false;
  auto& levels = levels_->by_priority;
  // With `size_` above zero some level has a task, so the loop below stops before the map runs
  // out.
  auto level = levels.begin();
  while (level->second.empty()) level = levels.erase(level);
  task = std::move(level->second.front());
  level->second.pop_front();
  // The last one stays: most pools know one priority.
  if (level->second.empty() && levels.size() > 1) levels.erase(level);
  --size_;
  if (!cancelled_.empty() && task.IsCancelled()) cancelled_.erase(task.identity);
  return true;
}

PoolTask* TaskQueue::Find(const IRunnable* identity) {
  if (size_ == 0) return nullptr;
  for (auto& [priority, tasks] : levels_->by_priority) {
    const auto found = std::find_if(tasks.begin(), tasks.end(), [identity](const PoolTask& task) {
      return task.identity == identity && !task.IsCancelled();
    });
    if (found != tasks.end()) return &*found;
  }
  return nullptr;
}

ObjectPtr<IRunnable> TaskQueue::Cancel(PoolTask& task) {
  cancelled_.insert(task.identity);
  return task.Cancel();
}

}  // namespace oxu
