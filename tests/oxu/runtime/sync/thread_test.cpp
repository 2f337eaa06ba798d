/*
 * Tests threads that run a procedure object or a callable, and JoiningThread, which requests a
 * stop and joins when it is destroyed or replaced. Start takes charge of its procedure and
 * destroys it once, even when no thread can be started. A JoiningThread may also be replaced from
 * its own thread, where joining is impossible.
 */
#include "oxu/runtime/sync/thread.h"

#include <atomic>
#include <string>

#include <gtest/gtest.h>
#include <oxu/runtime/exception.h>

#include "platform/threads/event.h"
#include "support/threads.h"
#include "support/wait_for.h"

namespace oxu {
namespace {

struct Procedure : ThreadProcedure {
  std::uint32_t Run() override {
    ran_on = platform::CurrentThreadId();
    return 0;
  }
  // Counts instead of deleting, as the procedure lives on the stack of the test.
  void Destroy() override { ++destroyed; }

  std::atomic<std::uint32_t> ran_on = 0;
  std::atomic<int> destroyed = 0;
};

TEST(Thread, RunsAProcedureAndDestroysIt) {
  Procedure procedure;
  {
    Thread thread;
    EXPECT_FALSE(thread.Joinable());
    ASSERT_EQ(thread.Start(&procedure), sOk);
    EXPECT_EQ(thread.end().Wait(), sOk);
    EXPECT_EQ(procedure.ran_on, thread.id());
  }
  // Checked after the Thread object is gone, not right after the wait for its end.
  EXPECT_EQ(procedure.destroyed, 1);
}

TEST(Thread, DestroysTheProcedureWhenItCannotStart) {
  const NoThreads none;
  Procedure procedure;
  Thread thread;
  EXPECT_EQ(thread.Start(&procedure), eInsufficientResources);
  EXPECT_EQ(procedure.destroyed, 1);
  EXPECT_EQ(procedure.ran_on, 0u);
  EXPECT_FALSE(thread.Joinable());
  EXPECT_THROW(Thread([] {}), ResultCodeException);
  EXPECT_THROW(JoiningThread([](CancellationToken) {}), ResultCodeException);
}

TEST(Thread, ShowsItsDescription) {
  std::string name;
  // Joined within the statement, so name is written before it is read.
  Thread([&] {
    SetCurrentThreadDescription(u"thread manager");
    name = platform::CurrentThreadName();
  }).Join();
  EXPECT_EQ(name, "thread manager");
}

TEST(JoiningThread, StopsAndJoinsWhenDestroyedOrReplaced) {
  std::atomic<int> ended = 0;
  const auto loop = [&](const CancellationToken& stop) {
    platform::Event stopped(platform::Event::kManualReset);
    // Turns the stop request into an event that the loop can block on. Declared after the event,
    // it is removed before the event goes.
    const CancellationRegistration on_stop(stop, [&] { stopped.Set(); });
    stopped.Wait();
    ++ended;
  };
  {
    JoiningThread thread(loop);
    // Stops and joins the first thread, which makes ended 1. The move below hands the second one
    // on without stopping it.
    thread = JoiningThread(loop);
    EXPECT_EQ(ended, 1);
    EXPECT_TRUE(thread.Joinable());
    JoiningThread moved(std::move(thread));
    EXPECT_FALSE(thread.Joinable());
    EXPECT_EQ(ended, 1);
  }
  EXPECT_EQ(ended, 2);
  // Has no thread, so its destructor must not wait for one.
  const JoiningThread idle;
}

TEST(JoiningThread, LetsGoOnItsOwnThread) {
  const std::int32_t living = ModuleObjectCounter;
  JoiningThread thread;
  platform::Event held(platform::Event::kManualReset);
  std::atomic<bool> stopped = false;
  thread = JoiningThread([&](const CancellationToken& stop) {
    // Holds the thread back until the assignment to thread is complete; both would otherwise
    // change it at once.
    held.Wait();
    // Lets go of the running thread from within. It requests the stop but cannot join, and the
    // token must stay usable for the next line.
    thread = JoiningThread();
    stopped = stop.IsStopRequested();
  });
  held.Set();
  WaitFor([&] { return stopped.load(); });
  WaitForTeardowns();
  EXPECT_EQ(ModuleObjectCounter, living);
}

}  // namespace
}  // namespace oxu
