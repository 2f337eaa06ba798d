// The tasks that wait for their time, and when that comes. It has no clock: times are milliseconds
// on whatever clock the caller reads.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include <oxu/runtime/object.h>
#include <oxu/threading/thread_pool.h>

namespace oxu {

class ArmedTasks {
 public:
  static constexpr std::uint64_t kNever = ~std::uint64_t{0};

  struct Plan {
    std::uint64_t due = 0;
    std::uint64_t interval = 0;  // from the moment when the task was taken
    // A firing that is planned for this moment or a later one is the last. Late firings shift those
    // that follow, but don't change their number.
    std::uint64_t end = 0;
  };

  // Replaces the task's former plan. Raises std::bad_alloc, and has then done nothing.
  void Arm(IRunnable* task, const Plan& plan);

  // Answers the task, whose last reference this may be, or null when it isn't armed.
  [[nodiscard]] ObjectPtr<IRunnable> Disarm(IRunnable* task);

  struct Firing {
    ObjectPtr<IRunnable> task;
    bool last;  // the task is no longer armed
  };
  // The earliest one that is due, if any. Of several due at one time, that with the lowest address.
  std::optional<Firing> Take(std::uint64_t now);

  // When the earliest is due; kNever without any.
  std::uint64_t NextDue() const { return queue_.empty() ? kNever : queue_.front()->due; }
  std::size_t size() const { return queue_.size(); }

 private:
  struct Entry {
    ObjectPtr<IRunnable> task;
    std::uint64_t due = 0;
    std::uint64_t nominal = 0;  // when it would be due if none of its firings had been late
    std::uint64_t interval = 0;
    std::uint64_t end = 0;
    std::size_t place = 0;  // in the queue

    bool IsBefore(const Entry& other) const {
      return due != other.due ? due < other.due : task.get() < other.task.get();
    }
  };

  void Put(Entry* entry, std::size_t place);
  void Settle(Entry* entry);
  ObjectPtr<IRunnable> Remove(Entry* entry);

  std::unordered_map<const IRunnable*, Entry> entries_;
  std::vector<Entry*> queue_;  // a heap: nobody is before the one at half his place
};

}  // namespace oxu
