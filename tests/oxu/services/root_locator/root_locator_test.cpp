/*
 * Runs the root service locator through its whole life: creation by its factory, lookups,
 * registration of providers and services, and shutdown. A lookup goes to the built-in services,
 * then to registered providers, then to the service table, and the tests watch that order and the
 * error codes it yields. Shutdown is the centre of several tests, with tasks, timers and other
 * threads still busy when it begins. After each test the fixture stops the locator and checks that
 * no object and no allocation is left, so a leaked reference fails even a test about something
 * else.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include <oxu/memory/allocators_factory.h>
#include <oxu/runtime/telemetry_client.h>
#include <oxu/runtime/value/metainfo.h>
#include <oxu/serialization/registry_storage.h>
#include <oxu/serialization/serialization.h>
#include <oxu/serialization/storage_serializer.h>
#include <oxu/serialization/xml_storage.h>
#include <oxu/services/registries.h>
#include <oxu/threading/named_lock.h>
#include <oxu/threading/timer.h>

#include "oxu/services/root_locator/root_service_locator.h"
#include "oxu/threading/thread_pool/thread_pool1.h"
#include "platform/threads/event.h"
#include "support/test_services.h"
#include "support/threads.h"

namespace oxu {
namespace {

// A task keeps what its body captured until the last reference to the task goes. A pool or timer
// captured by value therefore stays referenced for as long as anyone holds the task.
class Task : public Implements<IRunnable> {
 public:
  explicit Task(std::function<void()> body) : body_(std::move(body)) {}
  result_t Run(void*) override {
    body_();
    return sOk;
  }

 private:
  const std::function<void()> body_;
};

// Answers for some ids what it is told to.
class Provider : public Implements<IServiceLocator> {
 public:
  using Answer = std::function<result_t(iid_t id, void** out)>;

  explicit Provider(Answer answer) : answer_(std::move(answer)) {}
  // The key is not passed on, so an answer depends on the id alone.
  result_t GetInterface(iid_t id, std::uint32_t, void** out) override { return answer_(id, out); }

 private:
  const Answer answer_;
};

class RootLocatorTest : public testing::Test {
 protected:
  // Runs after the locals of the test are gone and before the members are, so the locator must be
  // stopped here before anything is counted. A reference still held somewhere shows as a counter
  // other than 0.
  ~RootLocatorTest() {
    Stop();
    EXPECT_EQ(ModuleObjectCounter.load(), 0);
    EXPECT_EQ(host_.allocator->balance(), 0);
  }

  // The factory is released on return, so the locator has to live on without it.
  static result_t Make(IServiceLocator* parent, ObjectPtr<IServiceLocator>& out) {
    ObjectPtr<IObjectFactory> factory;
    EXPECT_EQ(GetRootServiceLocatorFactory(parent, CLSID_RootServiceLocator, factory.Ref()), sOk);
    return factory->CreateInstance(parent, IServiceLocator::Id, out.RefVoid());
  }
  void Start(IServiceLocator* parent = nullptr) {
    ASSERT_EQ(Make(parent, locator_), sOk);
    // No reference is kept: the pointer is good only as long as locator_ holds the locator, and
    // Stop doesn't clear it.
    table_ = Get<IServiceTable>().get();
  }

  // Goes through QueryInterface because a lookup by GetInterface doesn't give out IShutdown.
  static void Shutdown(IServiceLocator* locator) {
    ObjectPtr<IShutdown> end;
    ASSERT_EQ(QueryInterface(locator, end), sOk);
    EXPECT_EQ(end->Shutdown(), sOk);
  }
  void Stop() {
    // The check allows a second call, so the destructor can follow a test that has stopped the
    // locator itself or never started one.
    if (locator_) Shutdown(locator_.get());
    locator_.reset();
  }

  result_t Find(iid_t id, std::uint32_t key = 0) {
    // Starts as something other than null, so a failed lookup that doesn't clear its output is
    // caught below.
    void* service = this;
    const result_t result = locator_->GetInterface(id, key, &service);
    EXPECT_EQ(service != nullptr, Succeeded(result));
    // Gives the found reference back at once, since only the result is wanted and a kept one would
    // spoil the final count.
    if (service) static_cast<IObject*>(service)->Release();
    return result;
  }
  template <class T>
  ObjectPtr<T> Get() {
    return GetInterfaceOrThrow<T>(locator_.get());
  }

  using Tracer = CollectingTracer;  // any object with an interface of its own
  result_t Register(clsid_t id, std::vector<iid_t> interfaces, const ObjectPtr<Tracer>& instance) {
    return table_->RegisterService(id, interfaces, static_cast<ITracer*>(instance.get()));
  }

  TestServices host_;
  ObjectPtr<IServiceLocator> locator_;
  IServiceTable* table_ = nullptr;  // a part of the locator
};

constexpr iid_t kUnknown = 0x12345678;

TEST_F(RootLocatorTest, ShutdownWaitsForATaskThatHoldsTheSharedPool) {
  Start();
  std::promise<void> running;
  std::atomic<bool> over = false;
  const auto nothing = MakeObject<Task>([] {});
  // The captured pool is a reference held by a task that runs on that same pool. The loop ends
  // only when the pool refuses new work, so the task can't finish before shutdown has begun.
  ASSERT_EQ(Get<IThreadPool1>()->AddTask(MakeObject<Task>([&, pool = Get<IThreadPool1>()] {
                                           running.set_value();
                                           while (pool->AddUniqueTask(nothing.get(), 0) !=
                                                  eInvalidState) {
                                             std::this_thread::yield();
                                           }
                                           over = true;
                                         }).get(),
                                         0),
            sOk);
  // Without this wait, shutdown might come while the task is still queued and not yet running.
  running.get_future().wait();
  Stop();
  EXPECT_TRUE(over);
}

TEST_F(RootLocatorTest, ShutdownEndsATaskThatHoldsTheTimerToArmItselfAgain) {
  Start();
  std::atomic<int> runs = 0;
  // A plain pointer, because a counted one inside the task's own body would keep the task alive
  // for good.
  IRunnable* self = nullptr;
  auto task = MakeObject<Task>([&, timer = Get<ITimer>()] {
    // Armed again before the run is counted, so whoever sees a run knows that the next one was
    // already asked for.
    timer->Set(self, 0);
    ++runs;
    runs.notify_all();
  });
  self = task.get();
  const auto timer = Get<ITimer>();
  ASSERT_EQ(timer->Set(self, 0), sOk);
  // Sleeps as long as the count is 0, so at least one run has taken place when shutdown begins.
  runs.wait(0);
  Stop();
  // The timer object outlives the locator through the local reference, but it takes no more work,
  // and there is nothing left to cancel.
  EXPECT_EQ(timer->Set(self, 0), eInvalidState);
  EXPECT_EQ(timer->Cancel(self), sFalse);
}

// A task of the other one lets go of a pool, which another thread then waits for.
TEST_F(RootLocatorTest, ShutdownWaitsForNoOtherLocator) {
  // An upper limit in place of a deadlock: if Stop did wait for the slow task, the task would give
  // up after 20 seconds and set over, and the check after Stop would fail.
  constexpr std::uint32_t kFarTooLong = 20'000;
  Start();
  ObjectPtr<IServiceLocator> other;
  ASSERT_EQ(Make(nullptr, other), sOk);
  platform::Event go_on(platform::Event::kManualReset);
  std::atomic<bool> over = false;
  ObjectPtr<ThreadPool1> pool;
  ASSERT_EQ(Object<ThreadPool1>::CreateInstance(other.get(), pool), sOk);
  ASSERT_EQ(pool->Init(nullptr, nullptr), sOk);
  const auto slow = MakeObject<Task>([&] {
    go_on.Wait(kFarTooLong);
    over = true;
  });
  ASSERT_EQ(pool->AddTask(slow.get(), 0), sOk);
  // The pool is let go on a thread of the other locator's shared pool while its slow task is still
  // running.
  const auto letting_go = MakeObject<Task>([&pool] { pool.reset(); });
  const auto shared = GetInterfaceOrThrow<IThreadPool1>(other.get());
  ASSERT_EQ(shared->AddTask(letting_go.get(), 0), sOk);
  // Makes sure that the pool was let go before the first locator is stopped.
  ASSERT_EQ(shared->WaitForTask(letting_go.get()), sOk);

  Stop();
  EXPECT_FALSE(over);
  go_on.Set();
  // The other locator does have to wait for its own slow task, which go_on has just released.
  Shutdown(other.get());
  EXPECT_TRUE(over);
}

TEST_F(RootLocatorTest, FindsItsServicesUntilShutdown) {
  struct Case {
    iid_t id;
    // Key 0 asks for the service without naming a class. Services made by a class also answer to
    // its id, and the rest accept a number such as 5 that belongs to no class.
    std::vector<std::uint32_t> keys;
  };
  const Case cases[] = {
      {IObject::Id, {0, CLSID_ThreadPool1, CLSID_Timer}},
      {IServiceLocator::Id, {0}},
      {ITracer::Id, {0, 5}},
      {IAllocator::Id, {0, 5}},
      {IMetaInfoProvider::Id, {0, 5}},
      {IMetaInfoRegistry::Id, {0, 5}},
      {IFactoryRegistry::Id, {0, 5}},
      {IServiceTable::Id, {0, 5}},
      {IPSFactoryRegistry::Id, {0, 5}},
      {IPSFactoryProviderRegistry::Id, {0, 5}},
      {IThreadManager::Id, {0, 5}},
      {IThreadProvider::Id, {0, 5}},
      {IThreadPoolFactory::Id, {0, 5}},
      {IServiceProviderRegistry::Id, {0, 5}},
      {IBinarySerializer::Id, {0, CLSID_BinarySerializer}},
      {IStorageSerializer::Id, {0, CLSID_StorageSerializer}},
      {IXmlStorageFactory::Id, {0, CLSID_XmlStorageFactory}},
      {IXmlStorageFactory2::Id, {0, CLSID_XmlStorageFactory2}},
      {IRegistryStorageFactory::Id, {0, CLSID_RegistryStorageFactory}},
      {IThreadPool1::Id, {0, CLSID_ThreadPool1}},
      {INamedLockFactory::Id, {0, CLSID_SyncObjectsFactory}},
      {IAllocatorsFactory::Id, {0, CLSID_AllocatorsFactory}},
      {ITimer::Id, {0, CLSID_Timer}},
  };
  Start();
  // The timer is fetched ahead of the loop, whose first row already asks for an IObject under
  // CLSID_Timer.
  ASSERT_EQ(Find(ITimer::Id), sOk);
  for (const Case& service : cases) {
    for (const std::uint32_t key : service.keys) {
      EXPECT_EQ(Find(service.id, key), sOk) << std::hex << service.id << " " << key;
    }
  }
  EXPECT_EQ(Find(kUnknown), eNoInterface);
  // Unlike the tracer or the registries, the pool and the timer refuse a key that isn't their
  // class id.
  EXPECT_EQ(Find(IThreadPool1::Id, 5), eNoInterface);
  EXPECT_EQ(Find(ITimer::Id, 5), eNoInterface);
  EXPECT_EQ(Find(IShutdown::Id), eNoInterface);
  EXPECT_EQ(Get<IServiceLocator>(), locator_);

  const auto factories = Get<IFactoryRegistry>();
  for (const clsid_t id :
       {CLSID_ThreadPool1, CLSID_AllocatorsFactory, CLSID_XmlStorageFactory, CLSID_Timer}) {
    ObjectPtr<IObjectFactory> factory;
    EXPECT_EQ(factories->GetFactory(id, factory.Ref()), sOk);
  }

  // Has to be fetched before shutdown, since the lookup would be refused afterwards.
  const auto providers = Get<IServiceProviderRegistry>();
  Shutdown(locator_.get());
  // The locator is still referenced, so it can be called and says eInvalidState to everything,
  // even to an id it never knew.
  for (const Case& service : cases) EXPECT_EQ(Find(service.id), eInvalidState) << service.id;
  EXPECT_EQ(Find(kUnknown), eInvalidState);
  EXPECT_EQ(providers->RegisterProvider(host_.locator.get()), eInvalidState);
  EXPECT_EQ(providers->UnregisterProvider(host_.locator.get()), eInvalidState);
  EXPECT_EQ(Register(1, {kUnknown}, host_.tracer), eInvalidState);
}

TEST_F(RootLocatorTest, RunsTasksAndLeavesNoThreadBehind) {
  const auto threads = CountThreads();
  Start();
  auto pool = Get<IThreadPool1>();
  ThreadPoolParams settings;
  EXPECT_EQ(pool->GetSettings(&settings), sOk);
  EXPECT_EQ(settings.MinimumThreads, 1u);
  EXPECT_EQ(settings.MaximumThreads, 8u);
  EXPECT_EQ(settings.MaxIdleTimeout, 60000u);

  // The promises are waited for before the threads are counted, so both the pool and the timer
  // have really been at work by then.
  std::promise<void> ran, fired;
  // The task's only reference here ends with this statement, so the pool has to hold one of its
  // own until the task has run. The same goes for the timer below.
  ASSERT_EQ(pool->AddTask(MakeObject<Task>([&] { ran.set_value(); }).get(), 0), sOk);
  ASSERT_EQ(Get<ITimer>()->Set(MakeObject<Task>([&] { fired.set_value(); }).get(), 1), sOk);
  ran.get_future().wait();
  fired.get_future().wait();
  EXPECT_GT(CountThreads(), threads);

  // Let go before Stop, so that no reference from the test keeps the pool alive when the threads
  // are counted.
  pool.reset();
  Stop();
  EXPECT_EQ(CountThreads(), threads);
}

TEST_F(RootLocatorTest, AsksProvidersInTheirOrderAndThenTheTable) {
  Start(host_.locator.get());
  std::vector<int> asked;
  // Builds a provider that notes its number each time it is asked and gives its answer for one id,
  // saying eNoInterface to the others.
  const auto make = [&](int number, iid_t known, result_t answer) {
    return MakeObject<Provider>([&asked, number, known, answer](iid_t id, void**) {
      asked.push_back(number);
      return id == known ? answer : eNoInterface;
    });
  };
  // The answers are errors on purpose. Any result other than eNoInterface here ends the search, so
  // 0x100 returns eAccessDenied and the second provider is never asked.
  const auto first = make(1, 0x100, eAccessDenied), second = make(2, 0x200, eTimeout);
  const auto registry = Get<IServiceProviderRegistry>();
  EXPECT_EQ(registry->RegisterProvider(first.get()), sOk);
  EXPECT_EQ(registry->RegisterProvider(second.get()), sOk);
  EXPECT_EQ(registry->RegisterProvider(first.get()), eAlreadyDone);
  EXPECT_TRUE(Failed(registry->RegisterProvider(nullptr)));
  // The table lists 0x100 and 0x200 as well, yet the providers' errors have to win because they
  // are asked first.
  EXPECT_EQ(Register(5, {0x100, 0x200, ILevelReference::Id}, host_.tracer), sOk);

  struct Case {
    iid_t id;
    result_t result;
    std::vector<int> asked;
  };
  // ILevelReference passes both providers and is found in the table. The shared pool is a built-in
  // service, so no provider is asked about it.
  const Case cases[] = {
      {0x100, eAccessDenied, {1}},        {0x200, eTimeout, {1, 2}},
      {ILevelReference::Id, sOk, {1, 2}}, {kUnknown, eNoInterface, {1, 2}},
      {IThreadPool1::Id, sOk, {}},
  };
  for (const Case& lookup : cases) {
    asked.clear();
    EXPECT_EQ(Find(lookup.id), lookup.result) << lookup.id;
    EXPECT_EQ(asked, lookup.asked) << lookup.id;
  }
  EXPECT_EQ(registry->UnregisterProvider(first.get()), sOk);
  EXPECT_EQ(registry->UnregisterProvider(first.get()), eNotFound);
  asked.clear();
  EXPECT_EQ(Find(kUnknown), eNoInterface);
  EXPECT_EQ(asked, std::vector{2});
}

TEST_F(RootLocatorTest, TableChoosesByClassId) {
  Start(host_.locator.get());
  const auto five = MakeObject<CollectingTracer>(5), three = MakeObject<CollectingTracer>(3);
  EXPECT_EQ(Register(5, {ILevelReference::Id}, five), sOk);
  EXPECT_EQ(Register(3, {ILevelReference::Id}, three), sOk);
  // A class id can be taken once only, even if the interfaces and the instance are different.
  EXPECT_EQ(Register(3, {kUnknown}, five), eAlreadyDone);

  const auto level = [&](std::uint32_t key) {
    ObjectPtr<ILevelReference> found;
    EXPECT_EQ(GetInterface(locator_.get(), found, key), sOk);
    return found ? *found->GetLevel() : 0;
  };
  // Without a key the lowest class id wins, so 3 is chosen although 5 was registered first.
  EXPECT_EQ(level(0), 3u);
  EXPECT_EQ(level(3), 3u);
  EXPECT_EQ(level(5), 5u);
  EXPECT_EQ(Find(ILevelReference::Id, 4), eNoInterface);
  // A class id also finds its instance as a plain IObject, but only if the id is registered, as 4
  // is not.
  EXPECT_EQ(Find(IObject::Id, 5), sOk);
  EXPECT_EQ(Find(IObject::Id, 4), eNoInterface);

  EXPECT_EQ(table_->UnregisterService(3), sOk);
  EXPECT_EQ(table_->UnregisterService(3), sFalse);
  // With 3 gone, the next lowest takes over.
  EXPECT_EQ(level(0), 5u);
}

// A provider may do with the locator whatever others do, on any thread.
TEST_F(RootLocatorTest, HoldsNoLockWhileItAsks) {
  Start();
  const auto registry = Get<IServiceProviderRegistry>();
  // Declared before it is assigned, so that the body can name the very object being made.
  ObjectPtr<Provider> provider;
  provider = MakeObject<Provider>([&](iid_t id, void**) {
    // Only the one lookup starts the thread, so lookups made by that thread don't start others.
    if (id != kUnknown) return eNoInterface;
    // The work is done on another thread and waited for. A lock held during the call would block
    // that thread for good, even one that its owner may take twice.
    std::thread([&] {
      EXPECT_EQ(registry->UnregisterProvider(provider.get()), sOk);
      EXPECT_EQ(registry->RegisterProvider(host_.locator.get()), sOk);
      EXPECT_EQ(Register(1, {kUnknown}, host_.tracer), sOk);
      EXPECT_EQ(Find(ITimer::Id), sOk);
    }).join();
    return eNoInterface;
  });
  EXPECT_EQ(registry->RegisterProvider(provider.get()), sOk);
  EXPECT_EQ(Find(kUnknown), eNoInterface);
  provider.reset();
}

// The timer's pool looks for the telemetry client, which may be made just then and want the timer.
TEST_F(RootLocatorTest, TimerCanBeWantedByWhatItLooksFor) {
  Start(host_.locator.get());
  std::vector<result_t> answers;
  const auto provider = MakeObject<Provider>([&](iid_t id, void**) {
    // This lookup comes from within the creation of the timer, on the same thread, before the
    // first request has been answered.
    if (id == ITelemetryClient::Id) answers.push_back(Find(ITimer::Id));
    return eNoInterface;
  });
  EXPECT_EQ(Get<IServiceProviderRegistry>()->RegisterProvider(provider.get()), sOk);
  EXPECT_EQ(Find(ITimer::Id), sOk);
  // The inner request is refused with eNotReady instead of waiting for itself or making a second
  // timer, and the outer one still succeeds. One entry also means that the provider was asked for
  // the client once.
  EXPECT_EQ(answers, std::vector{eNotReady});
}

TEST_F(RootLocatorTest, FailedTimerIsNotTriedAgain) {
  Start(host_.locator.get());
  // The parent supplies the allocator and the tracer, so the limit hits what the locator allocates
  // and its message can be read here. A limit of -1 lifts it again.
  host_.allocator->FailAfter(0);
  EXPECT_EQ(Find(ITimer::Id), eOutOfMemory);
  host_.allocator->FailAfter(-1);
  // Memory is available again, but the first failure is remembered, and the code changes from
  // eOutOfMemory to eUnspecified.
  EXPECT_EQ(Find(ITimer::Id), eUnspecified);
  EXPECT_TRUE(host_.tracer->Contains(
      "RootServiceLocator\tCreateServiceInstance(): Can't create service 'OXU Timer' instance: "
      "0x80000041 ("));
}

TEST_F(RootLocatorTest, FailedStartCleansUp) {
  ObjectPtr<IServiceLocator> locator;
  // Starts as a failure only to enter the loop.
  result_t result = eOutOfMemory;
  for (int granted = 0; Failed(result); ++granted) {
    // Grants one allocation more on each round, so every allocation made during the start fails
    // once before a start succeeds. After each failure nothing may be left, neither memory nor
    // objects.
    host_.allocator->FailAfter(granted);
    result = Make(host_.locator.get(), locator);
    if (Failed(result)) {
      ASSERT_EQ(result, eOutOfMemory) << granted;
      ASSERT_FALSE(locator);
      ASSERT_EQ(host_.allocator->balance(), 0) << granted;
      ASSERT_EQ(ModuleObjectCounter.load(), 0) << granted;
    }
  }
  // The limit has to go before shutdown, which might otherwise meet it.
  host_.allocator->FailAfter(-1);
  Shutdown(locator.get());

  ObjectPtr<IObjectFactory> factory;
  ASSERT_EQ(GetRootServiceLocatorFactory(nullptr, CLSID_RootServiceLocator, factory.Ref()), sOk);
  // The factory itself makes its objects only for interfaces they have.
  EXPECT_EQ(factory->CreateInstance(nullptr, kUnknown, locator.RefVoid()), eNoInterface);

  // The parent no longer has a tracer to give, and the locator can't start without one.
  host_.locator->Set(ITracer::Id, 0, nullptr);
  EXPECT_EQ(Make(host_.locator.get(), locator), eNoInterface);
}

// Some threads look for services until they are refused, whenever that is.
TEST_F(RootLocatorTest, StartsAndStopsAThousandTimes) {
  constexpr iid_t kWanted[] = {ITracer::Id,      IThreadManager::Id,    ITimer::Id,
                               IThreadPool1::Id, IMetaInfoRegistry::Id, kUnknown};
  const auto threads = CountThreads();
  for (int round = 0; round < 1000; ++round) {
    Start();
    // Counts successful and failed lookups as well as the task. Each round waits until it reaches
    // round % 30, so shutdown comes at once in round 30 but after 29 counts in round 59, and meets
    // the threads at different points.
    std::atomic<int> found{0};
    std::vector<std::thread> users;
    for (std::size_t user = 0; user < 2; ++user) {
      users.emplace_back([&, user] {
        // Each thread begins at its own place in the list, so the two tend to ask for different
        // services at the same time.
        for (std::size_t next = user;; ++next) {
          ObjectPtr<IObject> service;
          const result_t result =
              locator_->GetInterface(kWanted[next % std::size(kWanted)], 0, service.RefVoid());
          // The only way out of the loop, so the joins below end only if the locator refuses every
          // later lookup in this way.
          if (result == eInvalidState) return;
          ++found;
        }
      });
    }
    const auto task = MakeObject<Task>([&] { ++found; });
    EXPECT_EQ(Get<IThreadPool1>()->AddTask(task.get(), 0), sOk);
    while (found < round % 30) std::this_thread::yield();
    // Stop isn't used here because it would also drop the locator, which the threads still call
    // through locator_ until they are joined.
    Shutdown(locator_.get());
    for (std::thread& user : users) user.join();
    locator_.reset();
  }
  // Compared once after all the rounds, so even one thread left behind in a thousand starts would
  // show.
  EXPECT_EQ(CountThreads(), threads);
}

}  // namespace
}  // namespace oxu
