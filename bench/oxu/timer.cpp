// What it costs to arm and cancel tasks when many are armed, as with a time limit for each request.
#include <chrono>
#include <memory>
#include <vector>

#include <benchmark/benchmark.h>
#include <oxu/runtime/implements.h>
#include <oxu/threading/timer.h>
#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>

#include "oxu/runtime/object/object.h"
#include "oxu/threading/timer/timer.h"

namespace {

// Arms a batch of timers and cancels them again in each run, once with Timer and once with asio's
// steady_timer. Both take their delays from DelayOf, which stay from one hour to just under two,
// in milliseconds, so nothing falls due during a run. For index 1 the product leaves 1,235,761,
// which makes a delay of 4,835,761.
constexpr unsigned kHour = 3'600'000;
constexpr std::int64_t kFew = 1'000;
constexpr std::int64_t kMany = 100'000;

// Delays in no order.
unsigned DelayOf(std::int64_t index) { return kHour + unsigned(index) * 2'654'435'761u % kHour; }

class Idle : public oxu::Implements<oxu::IRunnable> {
 public:
  oxu::result_t Run(void*) override { return oxu::sOk; }
};

void ArmAndCancel(benchmark::State& state) {
  const auto timer = oxu::Object<oxu::Timer>::New(nullptr, nullptr);  // nothing will be due
  std::vector<oxu::ObjectPtr<Idle>> tasks(state.range());
  // A separate object for each entry, because Cancel is given nothing but the task to know it by.
  for (auto& task : tasks) task = oxu::MakeObject<Idle>();
  for (auto _ : state) {
    for (std::int64_t i = 0; i < state.range(); ++i) timer->Set(tasks[i].get(), DelayOf(i));
    // Leaves nothing armed, so each run starts from the same state.
    for (const auto& task : tasks) timer->Cancel(task.get());
  }
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(ArmAndCancel)->Arg(kFew)->Arg(kMany)->UseRealTime();

void ArmAndCancelSteadyTimers(benchmark::State& state) {
  boost::asio::io_context context;
  std::vector<boost::asio::steady_timer> timers;
  for (std::int64_t i = 0; i < state.range(); ++i) timers.emplace_back(context);
  for (auto _ : state) {
    for (std::int64_t i = 0; i < state.range(); ++i) {
      // Comes before async_wait, since setting a new expiry cancels the waits already pending.
      timers[i].expires_after(std::chrono::milliseconds(DelayOf(i)));
      timers[i].async_wait([](const boost::system::error_code&) {});
    }
    for (auto& timer : timers) timer.cancel();
    context.run();  // the handlers of what was cancelled
    // run leaves the context stopped once it is out of work; without a restart the next run would
    // return at once and leave its handlers waiting.
    context.restart();
  }
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(ArmAndCancelSteadyTimers)->Arg(kFew)->Arg(kMany)->UseRealTime();

}  // namespace
