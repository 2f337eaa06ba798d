/*
 * Checks the two ways to get a timer: class factories looked up by class id, and an ITimerFactory
 * that shares a given timer or makes new ones with pools of their own. Timers that should work are
 * proved by ExpectToRun, which arms a task without delay and blocks until it has run. Whatever a
 * factory needs comes from the test's locator or from an Environment, so leaving it out shows how
 * the failure is reported.
 */
#include "oxu/threading/timer/timer_factory.h"

#include <gmock/gmock.h>
#include <oxu/runtime/exception.h>
#include <oxu/threading/timer.h>

#include "platform/threads/event.h"
#include "support/pool_fixture.h"

namespace oxu {
namespace {

// Stands for the environment that a host gives to the objects that it makes.
class Environment final : public IInterfaceSource {
 public:
  explicit Environment(ObjectPtr<ITimer> timer) : timer_(std::move(timer)) {}

  // References are not counted: the object lives on the stack of a test and must outlast the
  // factory that uses it.
  std::uint32_t AddRef() override { return 1; }
  std::uint32_t Release() override { return 1; }
  result_t QueryInterface(iid_t, void**) override { return eNoInterface; }
  IObject* Get(iid_t id, std::uint32_t) override {
    // The caller gets a reference of its own, made from a copy, while the member keeps its one.
    return id == ITimer::Id ? ObjectPtr<ITimer>(timer_).relinquish() : nullptr;
  }

 private:
  const ObjectPtr<ITimer> timer_;
};

class TimerFactoryTest : public ThreadPoolTest {
 protected:
  result_t CreateTimer(clsid_t id, ObjectPtr<ITimer>& timer) {
    ObjectPtr<IObjectFactory> factory;
    EXPECT_EQ(GetTimerClassFactory(services_.locator.get(), id, factory.Ref()), sOk);
    return factory->CreateInstance(services_.locator.get(), ITimer::Id, timer.RefVoid());
  }

  static ObjectPtr<ITimerFactory> NewFactory(const ConstructionContext& context) {
    // Takes over the reference that comes with the new factory instead of adding another, which
    // would never be released.
    return ObjectPtr<ITimerFactory>::Adopt(
        static_cast<ITimerFactory*>(CreateTimerFactory(context)));
  }

  static void ExpectToRun(ITimer* timer) {
    platform::Event ran(platform::Event::kAutoReset);
    EXPECT_EQ(timer->Set(MakeTask([&] { ran.Set(); }).get(), 0), sOk);
    ran.Wait();
  }
};

TEST_F(TimerFactoryTest, MakesTimersByClassId) {
  ObjectPtr<ITimer> timer;
  EXPECT_EQ(CreateTimer(CLSID_Timer, timer), sOk);
  ExpectToRun(timer.get());

  // This kind of timer uses the pool that the locator offers. None is registered yet, so creation
  // fails until the next lines add one.
  EXPECT_EQ(CreateTimer(CLSID_SharedPoolTimer, timer), eNoInterface);
  EXPECT_TRUE(services_.tracer->Contains("ObjectClsid2Factory"));
  services_.locator->Set(ObjectPtr<IThreadPool1>(NewPool1({})));
  EXPECT_EQ(CreateTimer(CLSID_SharedPoolTimer, timer), sOk);
  ExpectToRun(timer.get());
  // Neither the timer nor the locator may keep the pool beyond this test.
  timer.reset();
  services_.locator->Set(IThreadPool1::Id, 0, nullptr);
}

TEST_F(TimerFactoryTest, MakesTimersWithPoolsOfAnySize) {
  ObjectPtr<ITimer> shared;
  EXPECT_EQ(CreateTimer(CLSID_Timer, shared), sOk);
  // With neither a source nor a timer in the locator, the factory has nothing that GetTimer could
  // return and cannot be made.
  EXPECT_THROW(NewFactory({.locator = services_.locator.get()}), GetInterfaceException);
  Environment environment(shared);
  const auto factory = NewFactory({.locator = services_.locator.get(), .source = &environment});
  EXPECT_EQ(factory->GetTimer(), shared);

  for (const std::uint32_t threads : {0u, 1u, 7u}) {
    const TimerWithPool made = factory->CreateTimerWithPool(threads);
    ThreadPoolParams settings;
    EXPECT_EQ(made.pool->GetSettings(&settings), sOk);
    // A request for 0 threads is raised to 1, while 7 stays 7.
    EXPECT_EQ(settings.MaximumThreads, std::max(threads, 1u));
    EXPECT_EQ(settings.MinimumThreads, 1u);
    EXPECT_EQ(settings.MaxIdleTimeout, 1000u);
    ExpectToRun(made.timer.get());
  }
  ExpectToRun(factory->CreateTimer(1).get());

  try {
    // More threads than ThreadPool1 accepts, so its refusal has to arrive here as an exception
    // that carries the result code.
    factory->CreateTimer(0xFFFFFFFF);
    ADD_FAILURE();
  } catch (const ResultCodeException& error) {
    EXPECT_EQ(error.GetResultCode(), eInvalidArgument);
    EXPECT_THAT(text::ToUtf8(error.GetDescription()).c_str(),
                testing::StartsWith("failed to construct ThreadPool1 instance"));
  }
}

}  // namespace
}  // namespace oxu
