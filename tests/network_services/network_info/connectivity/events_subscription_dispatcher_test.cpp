/*
 * Checks how the dispatcher keeps its subscriptions while listeners are being called. The
 * listeners count their calls and run an action of the test, which may throw, change the
 * subscriptions or block. The tests read the returned codes, the call counts and the reference
 * counts to see what was called and what is still held.
 */
#include "network_services/network_info/events_subscription_dispatcher.h"

#include <unistd.h>

#include <atomic>
#include <functional>
#include <thread>

#include <gtest/gtest.h>
#include <oxu/runtime/implements.h>

#include "support/wait_for.h"

namespace network_services {
namespace {

using namespace oxu;

struct Listener : Implements<IObject> {
  explicit Listener(std::function<void()> action = [] {}) : action(std::move(action)) {}

  // Release returns the count that is left after the extra reference is gone, so 1 means that only
  // the test holds the listener.
  std::uint32_t References() { return AddRef(), Release(); }

  std::function<void()> action;
  int calls = 0;
};

class EventsSubscriptionDispatcherTest : public testing::Test {
 protected:
  void Notify() {
    dispatcher_.Notify([](Listener& listener) {
      ++listener.calls;
      listener.action();
    });
  }

  EventsSubscriptionDispatcher<Listener> dispatcher_;
};

TEST_F(EventsSubscriptionDispatcherTest, CallsOnceForEachSubscriptionWhateverOthersRaise) {
  const auto raising = MakeObject<Listener>([] { throw std::runtime_error("no"); });
  const auto listener = MakeObject<Listener>();
  // The raising listener comes first, so an exception that escaped would keep the other from its
  // two calls.
  for (Listener* each : {raising.get(), listener.get(), listener.get()}) {
    ASSERT_EQ(dispatcher_.Subscribe(each), sOk);
  }
  Notify();
  EXPECT_EQ(listener->calls, 2);
  EXPECT_EQ(dispatcher_.Unsubscribe(raising.get()), sOk);
  // Removes one of the two subscriptions, so the next round adds a single call.
  EXPECT_EQ(dispatcher_.Unsubscribe(listener.get()), sOk);
  Notify();
  EXPECT_EQ(listener->calls, 3);
  EXPECT_EQ(dispatcher_.UnsubscribeAndWait(listener.get()), sOk);
  EXPECT_EQ(listener->References(), 1u);
  EXPECT_EQ(dispatcher_.Unsubscribe(listener.get()), eNotFound);
  EXPECT_EQ(dispatcher_.UnsubscribeAndWait(nullptr), eNotFound);
}

TEST_F(EventsSubscriptionDispatcherTest, ListenersComeAndGoDuringANotification) {
  const auto first = MakeObject<Listener>();
  const auto removed = MakeObject<Listener>();
  const auto reusing = MakeObject<Listener>();
  const auto appended = MakeObject<Listener>();
  first->action = [&] {
    // A listener that unsubscribes in its own call gets sFalse, because the call is still running.
    // The dispatcher keeps its reference until the call returns, hence the count of 2 below.
    EXPECT_EQ(dispatcher_.Unsubscribe(first.get()), sFalse);
    EXPECT_EQ(dispatcher_.Unsubscribe(first.get()), sFalse);
    EXPECT_EQ(first->References(), 2u);
    EXPECT_EQ(dispatcher_.Unsubscribe(removed.get()), sOk);
    // Takes the place freed by removed, which this round has yet to reach, so it is called now.
    // The next one lands behind the end of the round and is not.
    dispatcher_.Subscribe(reusing.get());
    dispatcher_.Subscribe(appended.get());
  };
  dispatcher_.Subscribe(first.get());
  dispatcher_.Subscribe(removed.get());
  Notify();
  EXPECT_EQ(first->References(), 1u);
  EXPECT_EQ(removed->calls, 0);
  EXPECT_EQ(reusing->calls, 1);
  EXPECT_EQ(appended->calls, 0);
}

TEST_F(EventsSubscriptionDispatcherTest, AnyNumberOfThreadsWaitForARunningListener) {
  platform::Event entered(platform::Event::kManualReset);
  platform::Event leave(platform::Event::kManualReset);
  std::atomic<bool> left = false;
  const auto listener = MakeObject<Listener>([&] {
    entered.Set();
    leave.Wait();
    left = true;
  });
  dispatcher_.Subscribe(listener.get());
  const std::jthread notifier([&] { Notify(); });
  entered.Wait();

  // Declared after the events and the listener, so the threads are joined before the things they
  // use are destroyed.
  std::jthread waiters[2];
  for (std::jthread& waiter : waiters) {
    std::atomic<std::uint32_t> id = 0;
    waiter = std::jthread([&] {
      id = gettid();
      EXPECT_EQ(dispatcher_.UnsubscribeAndWait(listener.get()), sOk);
      EXPECT_TRUE(left);
      EXPECT_EQ(listener.get()->calls, 1);
    });
    // The thread writes to a variable of this loop pass, so the pass must not end before that.
    // Sleeping then shows that the thread is blocked in UnsubscribeAndWait.
    WaitFor([&] { return id != 0; });
    WaitUntilAsleep(id);
  }
  // The subscription is already being removed, so this round must skip the listener. Otherwise
  // this thread would wait for an event that it sets itself one line later.
  Notify();
  leave.Set();
}

}  // namespace
}  // namespace network_services
