/*
 * Builds timers and the pools that run their tasks. A class factory goes by its class id:
 * CLSID_SharedPoolTimer takes the pool of the locator, any other id gets a new one. An
 * ITimerFactory hands out one shared timer, found when the factory is constructed, and makes
 * others with pools of their own. New pools come from MakePool in both cases.
 */
#include "oxu/threading/timer/timer_factory.h"

#include <algorithm>
#include <utility>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/get_interface.h>
#include <oxu/runtime/implements.h>
#include <oxu/threading/timer.h>

#include "oxu/runtime/object/object.h"
#include "oxu/threading/thread_pool/thread_pool1.h"
#include "oxu/threading/timer/timer.h"

namespace oxu {
namespace {

// Raises ResultCodeException when either step fails, creating or constructing; the ObjectPtr then
// lets go of a pool that was only created.
ObjectPtr<IThreadPool1> MakePool(IServiceLocator* locator, std::uint32_t maximum_threads) {
  const auto check = [](result_t result, const char* message,
                        SourcePosition at = SourcePosition::Here()) {
    if (Failed(result)) throw ResultCodeException(result, message, at);
  };
  const ThreadPoolParams settings{.MinimumThreads = 1,
                                  .MaximumThreads = maximum_threads,
                                  .TasksQueueMaxLen = 0x1000000,
                                  .MaxIdleTimeout = 1000};
  ObjectPtr<ThreadPool1> pool;
  check(Object<ThreadPool1>::CreateInstance(locator, pool),
        "failed to create ThreadPool1 instance");
  check(pool->Construct(&settings), "failed to construct ThreadPool1 instance");
  return pool;
}

class TimerClassFactory : public ImplementsNulling<IObjectFactory> {
 public:
  explicit TimerClassFactory(clsid_t id) : id_(id) {}

  result_t CreateInstance(IServiceLocator* locator, iid_t id, void** out) override {
    constexpr std::uint32_t kMaximumThreads = 64;
    return Guarded(locator, "ObjectClsid2Factory", [&] {
      const auto tracer = GetInterfaceOrThrow<ITracer>(locator);
      auto pool = id_ == CLSID_SharedPoolTimer ? GetInterfaceOrThrow<IThreadPool1>(locator)
                                               : MakePool(locator, kMaximumThreads);
      // The reference from New ends with this statement. The one that QueryInterface gives out
      // keeps the timer; if it refuses `id`, the timer goes again, thread and all.
      return Object<Timer>::New(tracer, std::move(pool), locator)->QueryInterface(id, out);
    });
  }

 private:
  const clsid_t id_;
};

ObjectPtr<ITimer> FindSharedTimer(const ConstructionContext& context) {
  if (context.source) {
    // The source comes before the locator. Its reference is adopted, not added to, and the cast
    // relies on having asked for ITimer::Id.
    if (IObject* timer = context.source->Get(ITimer::Id, 0)) {
      return ObjectPtr<ITimer>::Adopt(static_cast<ITimer*>(timer));
    }
  }
  return GetInterfaceOrThrow<ITimer>(context.locator);
}

class TimerFactory : public Implements<ITimerFactory> {
 public:
  explicit TimerFactory(const ConstructionContext& context)
      : tracer_(GetTracer(context)), timer_(FindSharedTimer(context)), locator_(context.locator) {}

  TimerWithPool CreateTimerWithPool(std::uint32_t maximum_threads) override {
    // 0 becomes 1, as MakePool sets a minimum of 1 thread.
    auto pool = MakePool(locator_.get(), std::max(maximum_threads, 1u));
    return {Object<Timer>::New(tracer_, pool, locator_.get()), pool};
  }
  ObjectPtr<ITimer> CreateTimer(std::uint32_t maximum_threads) override {
    // The pool's second reference is dropped here; the timer's own keeps it until Timer::Stop.
    return CreateTimerWithPool(maximum_threads).timer;
  }
  ObjectPtr<ITimer> GetTimer() override { return timer_; }

 private:
  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<ITimer> timer_;
  const ObjectPtr<IServiceLocator> locator_;
};

}  // namespace

result_t GetTimerClassFactory(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  *out = nullptr;
  // `out` is set only once the factory exists, so a failure leaves it null.
  return Guarded(locator, kConstructionFailed,
                 [&] { *out = Object<TimerClassFactory>::New(id).relinquish(); });
}

IObject* CreateTimerFactory(const ConstructionContext& context) {
  return Object<TimerFactory>::New(context).relinquish();
}

}  // namespace oxu
