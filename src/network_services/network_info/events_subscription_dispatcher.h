// Relays events to listeners, of which none is called after its removal is complete. No lock is
// held while one runs, so it may subscribe and unsubscribe, also itself.
#pragma once

#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include <oxu/runtime/object.h>

#include "oxu/runtime/trace/boundary.h"
#include "platform/threads/event.h"

namespace network_services {

template <class Listener>
class EventsSubscriptionDispatcher {
 public:
  oxu::result_t Subscribe(Listener* listener) {
    if (!listener) return oxu::eInvalidArgument;
    return oxu::Guarded([&] {
      const std::lock_guard lock(mutex_);
      std::size_t index = 0;
      while (index < entries_.size() && entries_[index].listener) ++index;
      if (index == entries_.size()) entries_.emplace_back();
      entries_[index].listener = oxu::ObjectPtr(listener);
    });
  }

  // sFalse when a notification is using the listener, and will release it.
  oxu::result_t Unsubscribe(Listener* listener) {
    Entry removed;  // released outside the lock
    const std::lock_guard lock(mutex_);
    Entry* const entry = Remove(listener, removed);
    return !entry ? oxu::eNotFound : entry->leaving ? oxu::sFalse : oxu::sOk;
  }

  // Not from within the listener's own notification.
  oxu::result_t UnsubscribeAndWait(Listener* listener) {
    return oxu::Guarded([&] {
      Entry removed;
      std::unique_lock lock(mutex_);
      Entry* const entry = Remove(listener, removed);
      if (!entry) return oxu::eNotFound;
      if (!entry->leaving) return oxu::sOk;
      if (!entry->gone) entry->gone = std::make_shared<Event>(Event::kManualReset);
      const std::shared_ptr<Event> gone = entry->gone;
      lock.unlock();
      gone->Wait();
      return oxu::sOk;
    });
  }

  // Runs `call(listener)` for one after the other; what they answer or raise is ignored. Entries
  // that are appended meanwhile are left out.
  template <class Call>
  void Notify(Call call) {
    for (std::size_t index = 0, count = Count(); index < count; ++index) {
      Listener* const listener = Enter(index);
      if (!listener) continue;
      oxu::Guarded([&] { call(*listener); });
      Leave(index);
    }
  }

 private:
  using Event = oxu::platform::Event;

  // Never removed, so that notifications can go by index; one without a listener is free.
  struct Entry {
    oxu::ObjectPtr<Listener> listener;
    std::int32_t busy_count = 0;  // the notifications that are calling it
    bool leaving = false;         // the last of them removes it
    std::shared_ptr<Event> gone;  // shared by all who wait for that
  };

  // With the lock. Answers the entry that the listener had, or null.
  Entry* Remove(Listener* listener, Entry& removed) {
    for (Entry& entry : entries_) {
      if (!listener || entry.listener.get() != listener) continue;
      entry.leaving = true;
      if (entry.busy_count == 0) removed = std::exchange(entry, {});
      return &entry;
    }
    return nullptr;
  }

  std::size_t Count() {
    const std::lock_guard lock(mutex_);
    return entries_.size();
  }

  Listener* Enter(std::size_t index) {
    const std::lock_guard lock(mutex_);
    Entry& entry = entries_[index];
    if (!entry.listener || entry.leaving) return nullptr;
    ++entry.busy_count;
    return entry.listener.get();
  }

  void Leave(std::size_t index) {
    Entry removed;
    {
      const std::lock_guard lock(mutex_);
      Entry& entry = entries_[index];
      if (--entry.busy_count == 0 && entry.leaving) removed = std::exchange(entry, {});
    }
    removed.listener.reset();
    if (removed.gone) removed.gone->Set();
  }

  std::mutex mutex_;
  std::vector<Entry> entries_;
};

}  // namespace network_services
