/*
 * Tests coroutine tasks that run on an IoContextThreadPool: where they go on after an await, how
 * failures and cancellation reach whoever waits, and how Asio operations, timeouts and timers fit
 * in. Most tests start a coroutine with RunOn, complete what it awaits from the test or from the
 * pool, and block on the task for its result. Cancellation goes from a CancellationSource through
 * its tokens to the waiting operations, which end with eCancelled.
 */
#include "oxu/threading/io_context/task.h"

#include <sys/wait.h>
#include <unistd.h>

#include <future>
#include <stdexcept>
#include <thread>

#include <gtest/gtest.h>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/await_asio.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"
#include "oxu/threading/io_context/timeout.h"
#include "oxu/threading/io_context/timers.h"
#include "support/failing_memory/failing_memory.h"
#include "support/test_services.h"

namespace oxu {
namespace {

using boost::asio::ip::tcp;

// Wraps around to the largest 64-bit value, a delay that no test outlasts.
constexpr std::uint64_t kNever = -1;

// Blocks until the task has ended and turns a raised failure into its result code, so that tests
// can compare codes; success gives sOk.
template <class Result>
result_t CodeOf(const Task<Result>& task) {
  return Guarded([&] { GetResult(task); });
}

class Tasks : public testing::Test {
 protected:
  ~Tasks() override {
    pool_.reset();
    WaitForTeardowns();
  }

  // Fails with eCancelled when it is stopped first.
  Task<int> Operation(std::uint64_t milliseconds, CancellationToken stop) {
    // Moves the rest onto the pool's thread, whichever thread made the call.
    co_await ResumeOn(*pool_);
    // The sleep returns its result and does not raise it, so the next step makes a cancelled sleep
    // fail the whole task.
    const result_t result = co_await SleepUntil(*pool_, Deadline(milliseconds), stop);
    ThrowIfFailed(result);
    co_return 7;
  }

  bool Traced(const std::string& text) { return services_.tracer->Contains(text); }

  TestServices services_;
  std::shared_ptr<IoContextThreadPool> pool_ =
      CreateIoContextThreadPool(services_.locator.get(), u"test");
  // Port 0 lets the system choose a free port; tests then ask the acceptor which one it got.
  const tcp::endpoint loopback_{boost::asio::ip::address_v4::loopback(), 0};
};

TEST_F(Tasks, GoOnOnTheirOwnThreadWhoeverCompletesWhatTheyAwait) {
  // The test thread completes the awaited task, sometimes before the coroutine waits for it and
  // sometimes after. Many rounds give both orders a chance.
  for (int round = 0; round < 300; ++round) {
    const Completion<int> foreign;
    const Task<int> task = RunOn(*pool_, [&]() -> Task<int> {
      const int value = co_await foreign.GetTask();
      EXPECT_TRUE(pool_->IsOwnThread());
      co_return value + 1;
    });
    foreign.Set(round);
    EXPECT_EQ(task.get(), round + 1);
  }
  EXPECT_FALSE(pool_->IsOwnThread());
}

TEST_F(Tasks, NeverGoOnInsideTheCallThatCompletes) {
  RunOn(*pool_, []() -> Task<> {
    const Completion<> event;
    bool resumed = false;
    const auto wait = [&]() -> Task<> {
      co_await event.GetTask();
      resumed = true;
    };
    const Task<> waiting = wait();
    event.Set();
    // Set only arranges for the waiting coroutine to go on. This one occupies the pool's single
    // thread until its next await, so the flag cannot have changed yet.
    EXPECT_FALSE(resumed);
    co_await waiting;
    EXPECT_TRUE(resumed);
  }).get();
}

TEST_F(Tasks, GoOnInAProcessThatWasForkedOnTheirThread) {
  int status = -1;
  RunOn(*pool_, [&]() -> Task<> {
    // The child has only the thread that forked, and it does not return to its loop. Set must
    // therefore resume the waiter by itself, unlike in the test above.
    const pid_t child = fork();
    if (child == 0) {
      const Completion<> event;
      bool resumed = false;
      const auto wait = [&]() -> Task<> {
        co_await event.GetTask();
        resumed = true;
      };
      wait();
      event.Set();
      // Ends the child at once, without running the destructors and the remaining tests that
      // belong to the parent.
      _exit(resumed ? 0 : 1);
    }
    waitpid(child, &status, 0);
    co_return;
  }).get();
  EXPECT_EQ(status, 0);
}

TEST_F(Tasks, FailuresReachWhoeverLooksAndHarmNobodyElse) {
  const auto fail = []() -> Step<int> {
    // Always raises, but the co_return has to stay: it is what makes this lambda a coroutine.
    ThrowCheckResultFailed(eNotFound);
    co_return 0;
  };
  EXPECT_EQ(CodeOf(RunOn(*pool_, fail)), eNotFound);
  EXPECT_TRUE(RunOn(*pool_, [&] { return CatchFailure(fail()); }).get());
  // The completion is destroyed without having been set. Its task then ends with eCancelled and
  // does not stay pending forever.
  const Task<> abandoned = Completion<>().GetTask();
  EXPECT_EQ(CodeOf(abandoned), eCancelled);

  // Nobody looks at these three tasks, and their failures must not bring down the process.
  RunOn(*pool_, fail);
  FailedTask<int>(eNotFound).then([](int) {});
  pplx::create_task([] { throw std::runtime_error("nobody looks"); });
}

TEST_F(Tasks, AreAwaitedToTheirEndWhicheverAllocationFails) {
  for (int count = 0; count >= 0;) {
    const Completion<int> awaited;
    const Task<int> waiting = RunOn(*pool_, [&]() -> Step<int> {
      // Set on the pool's thread just before the await, so the limit meets the allocations that
      // the await makes.
      allocations_left = count;
      const int value = co_await awaited.GetTask();
      co_return value;
    });
    boost::asio::post(pool_->GetIoContext(), [&] {
      // A negative rest means that an allocation failed, so the next round allows one more. If the
      // await needs two, rounds 0 and 1 end below zero, while round 2 leaves 0 and sets the count
      // to -1, which ends the loop. The exchange also lifts the limit before anything else
      // allocates.
      count = std::exchange(allocations_left, -1) < 0 ? count + 1 : -1;
      awaited.Set(7);
    });
    EXPECT_EQ(GetResult(waiting), 7);
  }
}

TEST_F(Tasks, LongLoopsNeedNoStack) {
  const auto one = []() -> Step<int> { co_return 1; };
  const auto loop = [&]() -> Task<int> {
    int sum = 0;
    // Each round adds 1 from a finished task and 1 from a step, hence 100,000 in the end. If every
    // await kept a stack frame, this many would overflow the stack.
    for (int i = 0; i < 50'000; ++i) {
      sum += co_await ReadyTask(1);
      sum += co_await one();
    }
    co_return sum;
  };
  EXPECT_EQ(loop().get(), 100'000);
  EXPECT_EQ(RunOn(*pool_, loop).get(), 100'000);
}

TEST_F(Tasks, EndAfterWhatTheyHoldIsGone) {
  const auto held = std::make_shared<int>();
  RunOn(*pool_, [held]() -> Task<> { co_return; }).get();
  // The lambda's copy must be gone before the task reports its end; otherwise the count could
  // still be 2.
  EXPECT_EQ(held.use_count(), 1);
}

TEST_F(Tasks, BranchesRunBesideTheirCallerAwaitedOrNot) {
  const auto held = std::make_shared<int>();
  RunOn(*pool_, [&]() -> Task<> {
    const Completion<> event;
    const auto wait = [&](std::shared_ptr<int>, result_t result) -> Branch<int> {
      co_await event.GetTask();
      ThrowIfFailed(result);
      co_return 7;
    };
    // This result is dropped at once, yet the branch runs on. Its parameter keeps a reference to
    // held until its frame is destroyed, which the count at the end checks.
    wait(held, sOk);
    Branch<int> fails = wait(held, eNotFound);
    Branch<int> succeeds = wait(held, sOk);
    event.Set();
    const int value = co_await succeeds;
    EXPECT_EQ(value, 7);
    const std::exception_ptr failure = co_await CatchFailure(std::move(fails));
    EXPECT_EQ(ResultOf(failure), eNotFound);
  }).get();
  EXPECT_EQ(held.use_count(), 1);
}

TEST_F(Tasks, AwaitAsioDirectly) {
  const auto exchange = [&]() -> Task<std::string> {
    tcp::acceptor acceptor(pool_->GetIoContext(), loopback_);
    tcp::socket client(pool_->GetIoContext());
    // Errors come back as values here and are not raised, so the outcome can be checked in place.
    const auto refused = co_await client.async_connect(acceptor.local_endpoint(), kAwait);
    EXPECT_FALSE(refused);
    auto [unaccepted, server] = co_await acceptor.async_accept(kAwait);
    const std::string sent = "hello";
    co_await boost::asio::async_write(client, boost::asio::buffer(sent), kAwait);
    client.close();
    std::string text(9, ' ');
    // Asks for 9 characters, but the client sent 5 and closed. The read therefore ends with eof
    // and a count of 5, which cuts the text to "hello".
    const auto [error, count] =
        co_await boost::asio::async_read(server, boost::asio::buffer(text), kAwait);
    EXPECT_EQ(error, boost::asio::error::eof);
    co_return text.substr(0, count);
  };
  EXPECT_EQ(RunOn(*pool_, exchange).get(), "hello");
}

TEST_F(Tasks, AStoppedPoolEndsAPendingAcceptThatHoldsIt) {
  std::promise<void> listening;
  // The coroutine holds the pool while it waits for a connection that never comes, so dropping
  // pool_ alone would not end either of them.
  const auto aborted = RunOn(*pool_, [&, pool = pool_]() -> Task<bool> {
    tcp::acceptor acceptor(pool->GetIoContext(), loopback_);
    tcp::socket socket(pool->GetIoContext());
    listening.set_value();
    const auto error = co_await acceptor.async_accept(socket, kAwait);
    co_return error == boost::asio::error::operation_aborted;
  });
  listening.get_future().get();
  pool_->Stop();
  EXPECT_TRUE(aborted.get());
  pool_.reset();
  EXPECT_TRUE(Traced("IoContextThreadPool stopped"));
  // The pool is gone, but a finished task can still be continued.
  EXPECT_TRUE(aborted.then([](bool value) { return value; }).get());
}

TEST_F(Tasks, AStopEndsTheWaitForATaskThatIgnoresIt) {
  const Completion<int> deaf;
  const CancellationSource source;
  const Task<int> waiting = UntilStopped(deaf.GetTask(), source.GetToken());
  source.RequestStop();
  // The awaited task knows no token and is never completed; only the wait for it ends.
  EXPECT_EQ(CodeOf(waiting), eCancelled);
  EXPECT_EQ(UntilStopped(ReadyTask(3), CancellationSource().GetToken()).get(), 3);
}

TEST_F(Tasks, ATimeoutStopsWhatOutlastsItUnlessThePredicateRefuses) {
  // Each case gives how long the operation takes, the time allowed, the predicate asked when that
  // time is up, and the expected result and trace. In the last one 200 ms exceed the limit of 1
  // ms, but the predicate refuses, so the operation finishes with sOk.
  const struct {
    std::uint64_t takes, limit;
    std::function<bool()> predicate;
    result_t result;
    const char* line;
  } cases[] = {
      {0, kNever, nullptr, sOk, ": cancelled timer"},
      {kNever, 0, nullptr, eCancelled, " cancelled after 0"},
      {kNever, 2, [] { return true; }, eCancelled, " callback returned true"},
      {200, 1, [] { return false; }, sOk, " but callback returned false"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.line);
    const CancellationSource source;
    EXPECT_EQ(CodeOf(RunWithTimeout(Operation(test.takes, source.GetToken()), source, test.limit,
                                    services_.tracer, test.predicate, *pool_)),
              test.result);
    EXPECT_EQ(IsTimedOut(source, {}), Failed(test.result));
    EXPECT_TRUE(Traced(test.line));
  }
}

TEST_F(Tasks, ACallersStopIsNoTimeoutAndLeavesNoTimerBehind) {
  const CancellationSource caller;
  // Linked to the caller's token, so a stop by the caller reaches the operation through this
  // source as well.
  const CancellationSource source(caller.GetToken());
  const auto task =
      RunWithTimeout(Operation(kNever, source.GetToken()), source, kNever, nullptr, {}, *pool_);
  caller.RequestStop();
  EXPECT_EQ(CodeOf(task), eCancelled);
  // The source has been stopped, but the caller's token shows by whom, so this does not count as a
  // timeout.
  EXPECT_FALSE(IsTimedOut(source, caller.GetToken()));
}

TEST_F(Tasks, ARestartedTimeoutCountsFromItsRestart) {
  RunOn(*pool_, [&]() -> Task<> {
    const CancellationSource source;
    Timeout timeout(*pool_, nullptr, source, 20);
    // Blocks the pool's own thread past the 20 ms, so the first timer is overdue but cannot act
    // before the coroutine waits. The restart must discard it.
    std::this_thread::sleep_for(std::chrono::milliseconds(25));
    // Taken just before the restart, so the restarted timeout cannot properly end before this
    // deadline does.
    const Deadline earliest(20);
    timeout.Restart();
    co_await SleepUntil(*pool_, Deadline(kNever), source.GetToken());
    EXPECT_EQ(earliest.RemainingMilliseconds(), 0u);
  }).get();
}

TEST_F(Tasks, AOneShotTimerTellsWhetherItFired) {
  const CancellationSource source;
  const Completion<result_t> fired, cancelled;
  // The callback is told of both outcomes: sOk when the time is up, eCancelled when the stop comes
  // first.
  StartTimeoutTimer(*pool_, 1, source.GetToken(), [=](result_t code) { fired.Set(code); });
  StartTimeoutTimer(*pool_, kNever, source.GetToken(), [=](result_t code) { cancelled.Set(code); });
  EXPECT_EQ(fired.GetTask().get(), sOk);
  source.RequestStop();
  EXPECT_EQ(cancelled.GetTask().get(), eCancelled);
}

TEST_F(Tasks, AWatchdogBarksUntilItIsStoppedOrItsCallbackRaises) {
  int barks = 0;
  // Raises eNotReady on the third call, which ends the first watchdog with that failure.
  const auto bark = [&] { ThrowIfFailed(++barks == 3 ? eNotReady : sOk); };
  EXPECT_EQ(CodeOf(StartWatchdogTimer(*pool_, services_.tracer, 1, bark, {})), eNotReady);
  EXPECT_TRUE(Traced(" created  with period 1ms"));

  const CancellationSource source;
  const auto stopped = StartWatchdogTimer(*pool_, nullptr, kNever, bark, source.GetToken());
  source.RequestStop();
  EXPECT_EQ(stopped.get(), eCancelled);
  EXPECT_EQ(CodeOf(StartWatchdogTimer(*pool_, nullptr, 1, bark, source.GetToken())), eCancelled);
  // Still 3: the second watchdog was stopped long before its period was over, and the third
  // started with a token that had already been stopped.
  EXPECT_EQ(barks, 3);
}

}  // namespace
}  // namespace oxu
