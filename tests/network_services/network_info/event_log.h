// What has happened on other threads, in its order.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>

template <class Event>
class EventLog {
 public:
  void Add(Event event) {
    const std::lock_guard lock(mutex_);
    events_.push_back(std::move(event));
    added_.notify_all();
  }

  // Waits for one, if need be.
  Event Next() {
    std::unique_lock lock(mutex_);
    added_.wait(lock, [this] { return !events_.empty(); });
    Event event = std::move(events_.front());
    events_.pop_front();
    return event;
  }

  bool empty() {
    const std::lock_guard lock(mutex_);
    return events_.empty();
  }

 private:
  std::mutex mutex_;
  std::condition_variable added_;
  std::deque<Event> events_;
};
