/*
 * Tests a thread pool whose single named thread runs both Asio handlers and pplx tasks. Work goes
 * in through its io_context or its scheduler, and the tests check where it runs, that queued work
 * is finished before the pool ends, and that exceptions do not stop the thread. The fixture notes
 * the number of living objects before it makes the pool and waits for the same number afterwards,
 * so each test also looks for leaks.
 */
#include "oxu/threading/io_context/io_context_thread_pool.h"

#include <atomic>
#include <future>
#include <sstream>
#include <stdexcept>

#include <gtest/gtest.h>
#include <boost/asio/post.hpp>

#include "oxu/runtime/sync/teardown.h"
#include "oxu/threading/io_context/task.h"
#include "platform/threads/thread.h"
#include "support/test_services.h"
#include "support/threads.h"
#include "support/wait_for.h"

namespace oxu {
namespace {

class IoContext : public testing::Test {
 protected:
  // Nothing is left behind. The task library may drop the last reference a little later.
  ~IoContext() override {
    // The fixture's own reference has to go first, since it keeps the pool's objects alive and the
    // wait would not end.
    pool_.reset();
    WaitFor([&] { return ModuleObjectCounter == living_; });
    WaitForTeardowns();
  }

  // Declared before the pool, so the count is taken before the pool adds to it.
  const std::int32_t living_ = ModuleObjectCounter;
  TestServices services_;
  std::shared_ptr<IoContextThreadPool> pool_ =
      CreateIoContextThreadPool(services_.locator.get(), u"dns");
};

TEST_F(IoContext, TasksAndHandlersShareTheNamedThread) {
  const pplx::task_options options(pool_->GetScheduler());
  const std::string name = pplx::create_task(platform::CurrentThreadName, options).get();
  EXPECT_EQ(name, "dns");

  std::promise<std::uint32_t> handler;
  boost::asio::post(pool_->GetIoContext(), [&] { handler.set_value(platform::CurrentThreadId()); });
  const auto continuation =
      pplx::create_task([] {}, options).then([] { return platform::CurrentThreadId(); }, options);
  // The Asio handler and the pplx continuation both report the id of the thread they ran on, and
  // it must be the same one.
  EXPECT_EQ(handler.get_future().get(), continuation.get());
}

TEST_F(IoContext, RunsWhatIsQueuedBeforeItEnds) {
  int ran = 0;
  for (int i = 0; i < 1000; ++i) {
    // The handler takes the address of the context because pool_ is already empty while the reset
    // below still runs the queue.
    boost::asio::post(pool_->GetIoContext(), [&, context = &pool_->GetIoContext()] {
      ++ran;
      boost::asio::post(*context, [&] { ++ran; });
    });
  }
  pool_.reset();
  // Each of the 1,000 handlers posts one more, so 2,000 run, including those posted during the
  // shutdown. A plain int will do: one thread counts, and the reset returns after it has ended.
  EXPECT_EQ(ran, 2000);
}

TEST_F(IoContext, GoesOnAfterAHandlerHasRaised) {
  std::promise<void> next;
  boost::asio::post(pool_->GetIoContext(), [] { throw std::runtime_error("bad packet"); });
  // Runs only if the thread goes back to its loop after the exception has left it.
  boost::asio::post(pool_->GetIoContext(), [&] { next.set_value(); });
  next.get_future().get();
  EXPECT_TRUE(services_.tracer->Contains(" iocontext::run dns threw exception"));
  EXPECT_TRUE(services_.tracer->Contains("bad packet"));
}

TEST_F(IoContext, TasksThatRaiseStayOnItsThread) {
  const auto before = CountThreads();
  const auto pool_thread =
      pplx::create_task(platform::CurrentThreadId, pplx::task_options(pool_->GetScheduler())).get();
  pplx::create_task([] { throw std::runtime_error("no such host"); },
                    pplx::task_options(pool_->GetScheduler()))
      .then(
          [&](pplx::task<void> failed) {
            EXPECT_THROW(failed.get(), std::runtime_error);
            EXPECT_EQ(platform::CurrentThreadId(), pool_thread);
          },
          pplx::task_options(pool_->GetScheduler()))
      .get();
  // A raising task must not have brought another thread into being. Fewer than before is allowed,
  // as unrelated threads may have ended.
  EXPECT_LE(CountThreads(), before);
}

TEST_F(IoContext, LastReferenceMayGoOnItsOwnThread) {
  std::atomic<int> ran = 0;
  for (int i = 0; i < 100; ++i) {
    // This reference ends with each round, perhaps before the tasks have run. The last one may
    // then be dropped on the pool's own thread, which cannot join itself.
    auto pool = CreateIoContextThreadPool(services_.locator.get(), u"httpcli");
    // The task and its continuation hold the scheduler, and that the pool.
    pplx::create_task([&ran] { ++ran; }, pplx::task_options(pool->GetScheduler())).then([&ran] {
      ++ran;
    });
  }
  // 100 pools run two steps each. The counter is atomic because every pool has its own thread.
  WaitFor([&] { return ran == 200; });
}

TEST_F(IoContext, TracesItsLife) {
  const auto address = [](const void* object) {
    std::ostringstream text;
    text << object;
    return text.str();
  };
  // Both addresses are noted before the reset, since neither object can be asked for afterwards.
  const std::string pool = address(pool_.get());
  const std::string scheduler = address(pool_->GetScheduler().get());
  pool_.reset();
  const std::string lines[] = {"pplx\tIoContextThreadPool started " + pool + " dns",
                               "pplx\t" + pool + " IoContext started  dns",
                               "pplx\tScheduler " + scheduler,
                               "pplx\t~Scheduler " + scheduler,
                               "pplx\tIoContextThreadPool stopping " + pool + " dns",
                               "pplx\t" + pool + " IoContext stopped  dns",
                               "pplx\tIoContextThreadPool stopped " + pool + " dns"};
  // Looks for each line by itself, so their order is not checked.
  for (const std::string& line : lines) EXPECT_TRUE(services_.tracer->Contains(line)) << line;
}

}  // namespace
}  // namespace oxu
