/*
 * Orders tasks by due time in a binary heap of pointers to entries, which a map keyed by task
 * address owns. The map doesn't move its entries when it grows, so the pointers hold. Each entry
 * records its heap place, which lets a task be replanned or removed without a search of the heap.
 */
#include "oxu/threading/timer/armed_tasks.h"

#include <utility>

#include "oxu/runtime/sync/guards.h"

namespace oxu {

void ArmedTasks::Arm(IRunnable* task, const Plan& plan) {
  const auto [found, is_new] = entries_.try_emplace(task);
  Entry& entry = found->second;
  if (is_new) {
    // If push_back throws, the map must not keep an entry that has no place in the heap.
    ScopeGuard remove([this, task] { entries_.erase(task); });
    entry.place = queue_.size();
    queue_.push_back(&entry);
    remove.Dismiss();
    entry.task = ObjectPtr<IRunnable>(task);
  }
  entry.due = entry.nominal = plan.due;
  entry.interval = plan.interval;
  entry.end = plan.end;
  Settle(&entry);
}

ObjectPtr<IRunnable> ArmedTasks::Disarm(IRunnable* task) {
  const auto found = entries_.find(task);
  return found == entries_.end() ? nullptr : Remove(&found->second);
}

std::optional<ArmedTasks::Firing> ArmedTasks::Take(std::uint64_t now) {
  if (NextDue() > now || queue_.empty()) return std::nullopt;
  Entry* const entry = queue_.front();
  // With due 100, interval 50 and end 200, a take at 130 sets nominal 150 and due 180; one at 180
  // sets 200 and 230; the third, at 230, is the last.
  if (entry->nominal >= entry->end) return Firing{Remove(entry), true};
  entry->nominal += entry->interval;
  entry->due = now + entry->interval;
  Settle(entry);
  return Firing{entry->task, false};
}

ObjectPtr<IRunnable> ArmedTasks::Remove(Entry* entry) {
  Entry* const last = queue_.back();
  queue_.pop_back();
  // The heap's last entry fills the gap; it may come from another branch, so it can have to move
  // either way.
  if (last != entry) {
    last->place = entry->place;
    Settle(last);
  }
  ObjectPtr<IRunnable> task = std::move(entry->task);
  // The key comes from the moved pointer, since entry->task is null by now.
  entries_.erase(task.get());
  return task;
}

void ArmedTasks::Put(Entry* entry, std::size_t place) {
  queue_[place] = entry;
  entry->place = place;
}

// Moves the entry from its place to where it belongs, past those that are now on the wrong side.
void ArmedTasks::Settle(Entry* entry) {
  // The place counts as a gap until the final Put, so its old content is never compared.
  std::size_t place = entry->place;
  while (place > 0) {
    const std::size_t above = (place - 1) / 2;
    if (!entry->IsBefore(*queue_[above])) break;
    Put(queue_[above], place);
    place = above;
  }
  for (std::size_t below = 2 * place + 1; below < queue_.size(); below = 2 * place + 1) {
    if (below + 1 < queue_.size() && queue_[below + 1]->IsBefore(*queue_[below])) ++below;
    if (!queue_[below]->IsBefore(*entry)) break;
    Put(queue_[below], place);
    place = below;
  }
  Put(entry, place);
}

}  // namespace oxu
