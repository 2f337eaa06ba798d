// A million empty tasks from one thread and from eight, through the pool with priorities, the one
// of asio and oneTBB. The time ends when the last task has run.
#include <utility>  // asio needs it and leaves it out

#include <boost/asio/post.hpp>
#include <boost/asio/thread_pool.hpp>

#include <latch>
#include <thread>
#include <vector>

#include <benchmark/benchmark.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>

#include "oxu/threading/thread_pool/thread_manager.h"
#include "oxu/threading/thread_pool/thread_pool1.h"
#include "support/test_services.h"

namespace {

// Sends the same number of empty tasks through three thread pools. RunTasks is common to all:
// feeder threads submit equal shares through submit, then the calling thread waits through wait
// until the pool has run them. The benchmark's argument is the number of feeders, and real time is
// measured because the work happens on other threads.
constexpr int kThreads = 8;
constexpr int kTasks = 1'000'000;

// The feeders outlive their tasks, as oneTBB asks.
template <class Submit, class Wait>
void RunTasks(int feeders, Submit submit, Wait wait) {
  // The first opens when each feeder has handed in its share, the second when the pool has
  // finished. Both are declared before the threads, which join on destruction and so never outlive
  // them.
  std::latch submitted(feeders), done(1);
  std::vector<std::jthread> threads;
  for (int i = 0; i < feeders; ++i) {
    threads.emplace_back([&, submit] {
      // Eight feeders submit 125,000 each. The number of feeders must divide kTasks, or fewer
      // tasks run than SetItemsProcessed counts.
      for (int task = 0; task < kTasks / feeders; ++task) submit();
      submitted.count_down();
      done.wait();
    });
  }
  // Without this, wait could find the pool empty while feeders were still submitting.
  submitted.wait();
  wait();
  done.count_down();
}

struct EmptyTask : oxu::Implements<oxu::IRunnable> {
  oxu::result_t Run(void*) override { return oxu::sOk; }
};

void TasksThroughThreadPool1(benchmark::State& state) {
  oxu::TestServices services;
  oxu::ObjectPtr<oxu::ThreadManager> manager;
  oxu::Object<oxu::ThreadManager>::CreateInstance(services.locator.get(), manager);
  const oxu::ThreadManagerSettings settings{.maximumThreads = 100, .idleTimeout = 60'000};
  manager->Init(&settings);
  // Registered before the pool is made, since the pool is created with this locator.
  services.locator->Set(oxu::ObjectPtr<oxu::IThreadManager>(manager));
  {
    // The inner block releases the pool before the manager is taken out of the locator below.
    oxu::ObjectPtr<oxu::ThreadPool1> pool;
    oxu::Object<oxu::ThreadPool1>::CreateInstance(services.locator.get(), pool);
    const oxu::ThreadPoolParams params{.MaximumThreads = kThreads};
    pool->Init(&params, nullptr);
    // One object serves for all tasks; Run touches no state, so threads can run it at the same
    // time.
    const auto task = oxu::MakeObject<EmptyTask>();
    for (auto _ : state) {
      RunTasks(
          state.range(0), [&] { pool->AddTask(task.get(), 0); }, [&] { pool->WaitForAllTasks(); });
    }
  }
  services.locator->Set(oxu::IThreadManager::Id, 0, nullptr);
  state.SetItemsProcessed(state.iterations() * kTasks);
}
BENCHMARK(TasksThroughThreadPool1)
    ->Arg(1)
    ->Arg(kThreads)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void TasksThroughAsio(benchmark::State& state) {
  for (auto _ : state) {
    // A joined pool takes no further work, so each run makes its own, and starting and stopping
    // its threads is in the time.
    boost::asio::thread_pool pool(kThreads);
    RunTasks(
        state.range(0), [&] { boost::asio::post(pool, [] {}); }, [&] { pool.join(); });
  }
  state.SetItemsProcessed(state.iterations() * kTasks);
}
BENCHMARK(TasksThroughAsio)->Arg(1)->Arg(kThreads)->Unit(benchmark::kMillisecond)->UseRealTime();

void TasksThroughTbb(benchmark::State& state) {
  tbb::task_arena arena(kThreads);
  tbb::task_group group;
  for (auto _ : state) {
    // defer counts the task in the group at once, while enqueue puts it into the arena. Waiting
    // inside the arena lets the calling thread take one of its slots and help.
    RunTasks(
        state.range(0), [&] { arena.enqueue(group.defer([] {})); },
        [&] { arena.execute([&] { group.wait(); }); });
  }
  state.SetItemsProcessed(state.iterations() * kTasks);
}
BENCHMARK(TasksThroughTbb)->Arg(1)->Arg(kThreads)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
