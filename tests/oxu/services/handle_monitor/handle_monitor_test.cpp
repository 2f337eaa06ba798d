/*
 * Checks the monitor that waits for events, ended threads and file descriptors and runs a callback
 * when one is signalled. The callbacks run on another thread and report through a semaphore, on
 * which the test waits before it looks at results. Further tests cover the limit on handles, a
 * process out of descriptors, watches on registry keys and the release of a monitor from inside
 * its own callback. Each test ends by checking that no object of the module is left.
 */
#include "oxu/services/handle_monitor/handle_monitor.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

#include <oxu/runtime/exception.h>

#include "oxu/serialization/registry_storage/registry_storage_factory.h"
#include "platform/threads/semaphore.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace oxu {
namespace {

class HandleMonitorTest : public ::testing::Test {
 protected:
  // Both pointers lead to the same object, so both have to be released before it can go.
  HandleMonitorTest() { EXPECT_EQ(QueryInterface(monitor.get(), registry_monitor), sOk); }
  ~HandleMonitorTest() {
    // Members are destroyed after this body, so the pointers are released by hand; otherwise the
    // object counter could not reach zero below.
    monitor.reset();
    registry_monitor.reset();
    WaitForTeardowns();
    EXPECT_EQ(ModuleObjectCounter, 0);
  }

  static WaitHandle MakeEvent() {
    // An auto-reset event is reset by the wait that it ends, so one Set leads to one callback.
    return {.object = std::make_shared<platform::Event>(platform::Event::kAutoReset)};
  }
  // The cast is valid just for handles made by MakeEvent.
  static void Set(const WaitHandle& event) { static_cast<platform::Event&>(*event.object).Set(); }
  void Called() { EXPECT_EQ(calls.Release(), platform::kNoError); }

  // Adopt takes over the reference that the new monitor comes with instead of adding one.
  ObjectPtr<IHandleMonitor> monitor =
      ObjectPtr<IHandleMonitor>::Adopt(static_cast<IHandleMonitor*>(CreateHandleMonitor({})));
  ObjectPtr<IRegistryChangeMonitor> registry_monitor;
  platform::Semaphore calls;
};

TEST_F(HandleMonitorTest, CallsBackForEventsThreadsAndDescriptors) {
  const WaitHandle event = MakeEvent();
  monitor->AddHandle(event, [&] {
    Called();
    // Being called in all three rounds shows that an exception ends neither the monitor nor the
    // registration.
    throw std::runtime_error("is dropped");
  });
  for (int round = 0; round < 3; ++round) {
    Set(event);
    calls.Wait();
  }

  // Reading sets the counter back to zero; without that the descriptor would stay readable and the
  // callback would be run again and again. As it does not block, a call that finds nothing to read
  // returns at once.
  const int descriptor = eventfd(0, EFD_NONBLOCK);
  monitor->AddHandle({descriptor}, [&] {
    eventfd_t value;
    if (eventfd_read(descriptor, &value) == 0) Called();
  });
  for (int round = 0; round < 3; ++round) {
    eventfd_write(descriptor, 1);
    calls.Wait();
  }
  EXPECT_EQ(monitor->RemoveHandle({descriptor}), sOk);
  close(descriptor);

  Thread thread([] {});
  const WaitHandle end{.object = thread.end().get()};
  monitor->AddHandle(end, [&] {
    monitor->RemoveHandle(end);  // it stays signalled for good
    Called();
  });
  calls.Wait();
  // The handle was removed before Called, so no second call may follow, although the thread's end
  // remains signalled.
  EXPECT_FALSE(calls.Wait(20));
}

TEST_F(HandleMonitorTest, HasRoomForSixtyThreeHandles) {
  const WaitHandle event = MakeEvent();
  const int low = eventfd(0, 0);
  const int descriptor = fcntl(low, F_DUPFD, 200);  // nothing else will get that number
  close(low);
  std::atomic<int> last = 0;
  // Takes the first place. It is not signalled while it is open, so its callback must not run.
  monitor->AddHandle({descriptor}, [] { ADD_FAILURE(); });
  // Adds 62 registrations of one event, which makes 63 with the descriptor.
  for (int place = 1; place < 63; ++place) {
    monitor->AddHandle(event, [&, place] {
      last = place;
      Called();
    });
  }
  const auto add = [&] { monitor->AddHandle(event, [&] { Called(); }); };
  try {
    add();
    ADD_FAILURE();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "No slot for handle");
  }

  // Removing an unknown handle succeeds but frees no place, so the next add still fails.
  EXPECT_EQ(monitor->RemoveHandle(MakeEvent()), sOk);
  EXPECT_THROW(add(), std::runtime_error);
  EXPECT_EQ(monitor->RemoveHandle(event), sOk);
  Set(event);
  calls.Wait();
  // RemoveHandle takes away one registration, the one with place 1, and a single Set then runs
  // just the next, place 2.
  EXPECT_EQ(last, 2) << "the first of the equal handles was removed";

  add();
  EXPECT_THROW(add(), std::runtime_error);
  // Closed without being removed: the monitor has to find this out by itself and give the place
  // free.
  close(descriptor);
  Set(event);  // makes the monitor look
  calls.Wait();
  // That happens on the monitor's thread, so adding is tried until it works.
  WaitFor([&] {
    try {
      add();
      return true;
    } catch (const std::runtime_error&) {
      return false;
    }
  });
  EXPECT_THROW(monitor->AddHandle({descriptor}, [&] { Called(); }), CheckResultFailedException);
}

TEST_F(HandleMonitorTest, CallsBackWhenTheProcessHasNoDescriptorLeft) {
  const int descriptor = eventfd(0, EFD_NONBLOCK);
  const WaitHandle event = MakeEvent();
  monitor->AddHandle(event, [&] { Called(); });
  monitor->AddHandle({descriptor}, [&] {
    eventfd_t value;
    if (eventfd_read(descriptor, &value) == 0) Called();
  });
  rlimit former;
  getrlimit(RLIMIT_NOFILE, &former);
  // The limit is one above the highest number allowed. The eventfd got the lowest free number, so
  // those below it are taken and no further descriptor can be opened.
  const rlim_t none = static_cast<rlim_t>(descriptor) + 1;
  // The first round runs under the usual limit; the other two have to work without a single new
  // descriptor.
  for (const rlim_t most : {former.rlim_cur, none, none}) {
    const rlimit limit{most, former.rlim_max};
    setrlimit(RLIMIT_NOFILE, &limit);
    Set(event);
    // The wait has an end, so a monitor that has stopped fails the test instead of hanging it.
    EXPECT_TRUE(calls.Wait(10'000));
    eventfd_write(descriptor, 1);
    EXPECT_TRUE(calls.Wait(10'000));
  }
  // Restored before anything else, as the limit holds for the whole process and for the tests that
  // follow.
  setrlimit(RLIMIT_NOFILE, &former);
  monitor->RemoveHandle({descriptor});
  close(descriptor);
}

TEST_F(HandleMonitorTest, WatchesKeysUntilTheWatchIsClosed) {
  TestServices host;
  ObjectPtr<RegistryStorageFactory> factory;
  ASSERT_EQ(Object<RegistryStorageFactory>::CreateInstance(host.locator.get(), factory), sOk);
  ObjectPtr<IStorage> key, below, blind;
  ASSERT_EQ(factory->OpenRegistryStorage("hkcu\\Test", key.Ref(), true), sOk);
  ASSERT_EQ(key->AddNode("below", below.Ref()), sOk);

  std::atomic<std::uint32_t> seen = 0;
  const auto read = [&] {
    variant_t value = std::uint32_t{0};
    EXPECT_EQ(below->GetValue("v", &value, nullptr), sOk);
    seen = *value.get_if<std::uint32_t>();
  };
  // The watch is on the upper key while the values change in the one below it; passing true
  // includes such keys.
  const KeyWatch watch = registry_monitor->WatchKey(key.get(), true, kKeyChangeValues, read);
  for (std::uint32_t change = 1; change < 100; ++change) {
    const variant_t value = change;
    ASSERT_EQ(below->SetValue("v", &value, nullptr), sOk);
    // Changes that come quickly may share one callback, so just every third is waited for. The
    // last one, 99, is among them.
    if (change % 3 == 0) WaitFor([&] { return seen == change; });
  }
  // The first call closes the watch, and the second finds nothing left to close.
  EXPECT_TRUE(watch.monitor->CloseWatch(watch.event));
  EXPECT_FALSE(watch.monitor->CloseWatch(watch.event));
  const variant_t value = 1000u;
  ASSERT_EQ(below->SetValue("v", &value, nullptr), sOk);
  monitor->RemoveHandle({});  // the monitor has been around
  EXPECT_EQ(seen, 99u);

  // With the right to read values alone the key can be opened but not watched.
  constexpr std::uint32_t kNoWatching = kRegistryReadValues;
  ASSERT_EQ(factory->OpenRegistryStorageWithAccess("hkcu\\Test", &kNoWatching, false, blind.Ref()),
            sOk);
  try {
    registry_monitor->WatchKey(blind.get(), true, kKeyChangeValues, read);
    ADD_FAILURE();
  } catch (const CheckResultFailedException& error) {
    EXPECT_EQ(error.GetResultCode(), eAccessDenied);
    EXPECT_STREQ(error.position().file, "handle_monitor.cpp");
  }
}

TEST_F(HandleMonitorTest, DiesWhereverItIsReleased) {
  for (int round = 0; round < 50; ++round) {
    auto own =
        ObjectPtr<IHandleMonitor>::Adopt(static_cast<IHandleMonitor*>(CreateHandleMonitor({})));
    const WaitHandle event = MakeEvent();
    IHandleMonitor* const released = own.relinquish();
    released->AddHandle(event, [this, released] {
      // Gives up the last reference on the monitor's own thread, so the teardown must not wait for
      // that thread to end.
      released->Release();
      Called();
    });
    Set(event);
    calls.Wait();
  }
}

TEST_F(HandleMonitorTest, DiesWithCallbacksThatOwnWhatRemovesThem) {
  struct Removal {
    // Runs when the last callback holding it is destroyed, possibly while the monitor itself is
    // going down, and then calls back into it.
    ~Removal() { monitor->RemoveHandle(event); }
    // A plain pointer: an owning one would form a ring with the callback and keep the monitor
    // alive for good.
    IHandleMonitor* const monitor;
    const WaitHandle event;
  };
  for (int count = 0; count < 3; ++count) {
    const WaitHandle event = MakeEvent();
    // The test's own pointer ends with the round, which leaves the callback's copy as the last.
    const std::shared_ptr<Removal> removal(new Removal{monitor.get(), event});
    monitor->AddHandle(event, [removal] {});
  }
}

TEST_F(HandleMonitorTest, ServesManyThreads) {
  std::vector<std::thread> threads;
  for (int index = 0; index < 4; ++index) {
    threads.emplace_back([&] {
      for (int round = 0; round < 300; ++round) {
        const WaitHandle event = MakeEvent();
        // The callback writes to this local variable, so it must neither run nor still be running
        // once RemoveHandle has returned.
        std::atomic<int> called = 0;
        const HandleRegistration registration = monitor->AddHandle(event, [&] { ++called; });
        Set(event);
        // In odd rounds the handle is removed at once, perhaps just while its callback is
        // starting.
        if (round % 2 == 0) WaitFor([&] { return called > 0; });
        registration.monitor->RemoveHandle(registration.handle);
        const int before = called;
        Set(event);
        // The event is set again after the removal, and the count must stay as it was.
        EXPECT_EQ(called, before);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace oxu
