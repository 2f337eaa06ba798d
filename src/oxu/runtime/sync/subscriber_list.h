// Subscribers that are called without a lock, while others come and go.
//
//   for (const ObjectPtr<IEvents>& subscriber : subscribers.GetSnapshot()) subscriber->OnChange();
//
// A snapshot never changes while someone holds it; a subscriber that is removed meanwhile may still
// be called through it.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <utility>
#include <vector>

#include <oxu/runtime/object.h>

#include "oxu/runtime/sync/guards.h"

namespace oxu {

template <class Subscriber>
class SubscriberList {
  struct Snapshot;

 public:
  // Holds one snapshot.
  class SnapshotPtr {
   public:
    auto begin() const { return snapshot_->elements.cbegin(); }
    auto end() const { return snapshot_->elements.cend(); }
    std::size_t size() const { return snapshot_->elements.size(); }

   private:
    friend class SubscriberList;
    explicit SnapshotPtr(ObjectPtr<Snapshot> snapshot) : snapshot_(std::move(snapshot)) {}

    ObjectPtr<Snapshot> snapshot_;
  };

  // `kept` lives as long as the list.
  explicit SubscriberList(ObjectPtr<IObject> kept = nullptr) : kept_(std::move(kept)) {}
  SubscriberList(const SubscriberList&) = delete;
  SubscriberList& operator=(const SubscriberList&) = delete;

  SnapshotPtr GetSnapshot() const {
    const CriticalSectionGuard guard(section_);
    return SnapshotPtr(current_);
  }

  // One that is added twice is called twice.
  void Add(Subscriber* subscriber) {
    ObjectPtr<Snapshot> former;  // what dies here dies outside the lock
    const CriticalSectionGuard guard(section_);
    former = OwnSnapshot();
    current_->elements.emplace_back(subscriber);
  }

  // Removes the first such subscriber; false when there is none.
  bool Remove(Subscriber* subscriber) {
    ObjectPtr<Snapshot> former;
    ObjectPtr<Subscriber> removed;
    const CriticalSectionGuard guard(section_);
    const auto is_it = [subscriber](const auto& element) { return element.get() == subscriber; };
    const auto& elements = current_->elements;
    const auto position = std::find_if(elements.begin(), elements.end(), is_it) - elements.begin();
    if (position == std::ssize(elements)) return false;
    former = OwnSnapshot();
    const auto found = current_->elements.begin() + position;
    removed = std::move(*found);
    current_->elements.erase(found);
    return true;
  }

 private:
  struct Snapshot {
    void AddRef() { references.fetch_add(1); }
    void Release() {
      if (references.fetch_sub(1) == 1) delete this;
    }

    std::vector<ObjectPtr<Subscriber>> elements;
    std::atomic<std::uint32_t> references{1};
  };

  // Needs the lock, as new holders do. Makes the current snapshot one that nobody else holds, and
  // answers the one that it replaced, if any.
  ObjectPtr<Snapshot> OwnSnapshot() {
    if (current_->references.load() == 1) return nullptr;
    auto own = ObjectPtr<Snapshot>::Adopt(new Snapshot);
    own->elements.reserve(current_->elements.size() + 1);
    own->elements = current_->elements;
    return std::exchange(current_, std::move(own));
  }

  const ObjectPtr<IObject> kept_;
  mutable platform::CriticalSection section_;
  ObjectPtr<Snapshot> current_ = ObjectPtr<Snapshot>::Adopt(new Snapshot);
};

}  // namespace oxu
