/*
 * Keeps the waiting tasks in one deque for each priority and, once someone asks by address, an
 * index of them by identity. Push and Pop keep that index in step until the queue is empty. It
 * points into the deques, so tasks may only be added at the back and removed at the front, which
 * leaves the others where they are. Nothing here locks: callers that share a queue have to.
 */
#include "oxu/threading/thread_pool/task_queue.h"

#include <algorithm>
#include <utility>

#include "oxu/runtime/object/object.h"

namespace oxu {

const ObjectPtr<TaskHandle>& PoolTask::GetHandle() {
  if (!handle) handle = Object<TaskHandle>::New(std::move(task));
  return handle;
}

void TaskQueue::Push(std::int32_t priority, PoolTask&& task) {
  if (!levels_) levels_ = std::make_unique<Levels>();
  auto& level = levels_->by_priority[priority];
  level.push_back(std::move(task));
  // Counted after push_back, so that size_ stays right when that raises.
  largest_ = std::max(largest_, ++size_);
  if (!indexed_) return;
  try {
    // The task is queued already, so running out of memory here may cost the index but must not
    // fail the Push.
    Enter(level.back());
  } catch (const std::bad_alloc&) {
    indexed_ = false;  // the next one who needs it makes it anew
    index_.clear();
  }
}

bool TaskQueue::Pop(PoolTask& task) {
  if (size_ == 0) return false;
  auto& levels = levels_->by_priority;
  auto level = levels.begin();
  while (level->second.empty()) level = levels.erase(level);
  // Before the move: Leave needs the identity and compares the address.
  if (indexed_) Leave(level->second.front());
  task = std::move(level->second.front());
  level->second.pop_front();
  // The last one stays: most pools know one priority.
  if (level->second.empty() && levels.size() > 1) levels.erase(level);
  if (--size_ == 0 && indexed_) {
    indexed_ = false;
    index_.clear();
  }
  return true;
}

PoolTask* TaskQueue::Find(const IRunnable* identity) {
  const auto found = LookUp(identity);
  if (found == index_.end()) return nullptr;
  Namesakes& tasks = found->second;
  if (tasks.latest && !tasks.latest->IsCancelled()) return tasks.latest;
  // The only one is cancelled. With a count of 3, others may still be live, so the levels are
  // searched and the hit is remembered.
  if (tasks.latest && tasks.count == 1) return nullptr;
  for (auto& [priority, level] : levels_->by_priority) {
    for (PoolTask& task : level) {
      if (task.identity == identity && !task.IsCancelled()) return tasks.latest = &task;
    }
  }
  return nullptr;
}

bool TaskQueue::HasCancelled(const IRunnable* identity) {
  return LookUp(identity) != index_.end() && !Find(identity);
}

void TaskQueue::ForgetCancelled(const IRunnable* identity) {
  if (!indexed_) return;
  const auto found = index_.find(identity);
  if (found == index_.end()) return;
  PoolTask* const latest = found->second.latest;
  if (!latest || !latest->IsCancelled()) return;
  // Leave finds the entry by the old identity. Cleared afterwards, the cancelled task no longer
  // counts against the new one when it is popped.
  Leave(*latest);
  latest->identity = nullptr;
}

TaskQueue::Index::iterator TaskQueue::LookUp(const IRunnable* identity) {
  if (size_ == 0) return index_.end();
  if (!indexed_) {
    // An earlier attempt that ran out of memory may have left entries, as indexed_ is set only at
    // the end.
    index_.clear();
    for (auto& [priority, level] : levels_->by_priority) {
      for (PoolTask& task : level) Enter(task);
    }
    indexed_ = true;
  }
  return index_.find(identity);
}

void TaskQueue::Enter(PoolTask& task) {
  Namesakes& tasks = index_[task.identity];
  tasks.latest = &task;
  ++tasks.count;
}

void TaskQueue::Leave(const PoolTask& task) {
  const auto found = index_.find(task.identity);
  if (found == index_.end()) return;
  if (found->second.latest == &task) found->second.latest = nullptr;
  if (--found->second.count == 0) index_.erase(found);
}

}  // namespace oxu
