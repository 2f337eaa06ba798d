/*
 * Tests a list that is read through snapshots while others change it. A snapshot keeps the
 * elements and the order it was taken with, whatever Add and Remove do later. The tests cover
 * duplicates, a subscriber whose destructor changes the list that is letting go of it, and readers
 * and writers on several threads.
 */
#include "oxu/runtime/sync/subscriber_list.h"

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <oxu/runtime/implements.h>

namespace oxu {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct ISubscriber : Interface<0x5B5C41BE> {};

class Subscriber : public Implements<ISubscriber> {
 public:
  explicit Subscriber(std::function<void()> on_death = [] {}) : on_death_(std::move(on_death)) {}
  // Lets a test act at the very moment when the last reference goes.
  ~Subscriber() { on_death_(); }

 private:
  const std::function<void()> on_death_;
};

using List = SubscriberList<ISubscriber>;

// The pointers hold no references and serve for comparing.
std::vector<ISubscriber*> Elements(const List::SnapshotPtr& snapshot) {
  std::vector<ISubscriber*> elements;
  for (const auto& element : snapshot) elements.push_back(element.get());
  return elements;
}

TEST(SubscriberList, HeldSnapshotNeverChanges) {
  List list;
  const auto a = MakeObject<Subscriber>();
  const auto b = MakeObject<Subscriber>();
  const List::SnapshotPtr empty = list.GetSnapshot();
  list.Add(a.get());
  list.Add(b.get());
  // Adding the same subscriber twice makes two entries. Each Remove takes one of them, so the
  // third call below finds none.
  list.Add(a.get());
  const List::SnapshotPtr full = list.GetSnapshot();
  EXPECT_TRUE(list.Remove(a.get()));
  EXPECT_TRUE(list.Remove(a.get()));
  EXPECT_FALSE(list.Remove(a.get()));

  EXPECT_THAT(Elements(empty), IsEmpty());
  EXPECT_THAT(Elements(full), ElementsAre(a.get(), b.get(), a.get()));
  EXPECT_THAT(Elements(list.GetSnapshot()), ElementsAre(b.get()));
}

TEST(SubscriberList, DyingSubscriberMayChangeTheList) {
  List list;
  const auto other = MakeObject<Subscriber>();
  ISubscriber* dying = nullptr;
  {
    const auto own = MakeObject<Subscriber>([&] {
      // Runs inside the Remove call below, since the list then holds the last reference. A lock
      // held by the list while it releases the subscriber would block here.
      list.Remove(other.get());
      list.Add(other.get());
    });
    dying = own.get();
    list.Add(own.get());
    list.Add(other.get());
  }
  EXPECT_TRUE(list.Remove(dying));
  // The list goes from {dying, other} to {other}; the destructor then takes other out and puts it
  // back.
  EXPECT_THAT(Elements(list.GetSnapshot()), ElementsAre(other.get()));
}

TEST(SubscriberList, IsReadWhileItChanges) {
  List list;
  std::atomic<bool> done = false;
  std::thread reader([&] {
    while (!done) {
      // The loop keeps the snapshot alive, so a subscriber removed meanwhile may be released for
      // the last time here, on the reading thread.
      for (const auto& element : list.GetSnapshot()) EXPECT_TRUE(element);
    }
  });
  std::vector<std::thread> writers;
  for (int i = 0; i < 2; ++i) {
    writers.emplace_back([&] {
      for (int turn = 0; turn < 3'000; ++turn) {
        const auto subscriber = MakeObject<Subscriber>();
        list.Add(subscriber.get());
        EXPECT_TRUE(list.Remove(subscriber.get()));
      }
    });
  }
  for (std::thread& writer : writers) writer.join();
  // Set after the writers have ended, so that the reader keeps reading through all their changes.
  done = true;
  reader.join();
  EXPECT_EQ(list.GetSnapshot().size(), 0u);
}

}  // namespace
}  // namespace oxu
