// Runs tasks on the shared pool, and one again and again on the timer.
#include <atomic>
#include <cstdio>
#include <latch>

#include <oxu/host/explain.h>
#include <oxu/host/host.h>
#include <oxu/host/task.h>
#include <oxu/threading/timer.h>

using namespace oxu;

int main() try {
  const host::Host host;

  const auto pool = host.Get<IThreadPool1>();
  std::atomic<int> sum = 0;
  for (int i = 1; i <= 1000; ++i) {
    // Each task has its own copy of i but shares sum by reference, so sum has to outlive the
    // tasks.
    ThrowIfFailed(pool->AddTask(host::MakeTask([&sum, i] { sum += i; }).get(), 0));
  }
  // Only after this is the sum complete: 1000 * 1001 / 2 = 500500.
  ThrowIfFailed(pool->WaitForAllTasks());
  std::printf("1000 tasks added up to %d\n", sum.load());

  const auto timer = host.Get<ITimer>();
  std::latch enough(1);
  const auto tick = host::MakeTask([&enough, ticks = 0]() mutable {
    // Exactly at the third tick, because a latch must not be counted below zero and more ticks can
    // follow.
    if (++ticks == 3) enough.count_down();
  });
  ThrowIfFailed(timer->SetPeriodic(tick.get(), 10));
  enough.wait();
  // The tick refers to the latch, a local, so the timer must be done with it before main returns.
  ThrowIfFailed(timer->CancelAndWait(tick.get()));
  std::printf("the timer ticked every 10 ms until it was cancelled\n");
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", host::Explain(error).c_str());
  return 1;
}
