/*
 * Gets a root locator from the module without passing one in, runs a timer from it, and shuts
 * everything down so that the module can be unloaded.
 */
#include <oxu/services/root_locator.h>

#include <gtest/gtest.h>

#include <future>

#include <oxu/runtime/implements.h>
#include <oxu/threading/timer.h>

#include <oxu/host/module.h>

namespace oxu {
namespace {

class Alarm : public Implements<IRunnable> {
 public:
  explicit Alarm(std::promise<void>& rang) : rang_(rang) {}
  result_t Run(void*) override {
    rang_.set_value();
    return sOk;
  }

 private:
  // The promise belongs to the test, which must wait for the ring before it goes out of scope.
  std::promise<void>& rang_;
};

// A host without a locator of its own.
TEST(RootLocatorModuleTest, HostsFindTheirServicesWithNothingButTheModule) {
  const host::Module module(OXU_MODULE_PATH);
  ObjectPtr<IServiceLocator> locator;
  ObjectPtr<IShutdown> end;
  ASSERT_EQ(module.Create(nullptr, CLSID_RootServiceLocator, locator), sOk);
  ASSERT_EQ(QueryInterface(locator.get(), end), sOk);

  std::promise<void> rang;
  ObjectPtr<ITimer> timer;
  ASSERT_EQ(GetInterface(locator.get(), timer), sOk);
  // The temporary pointer dies with this statement, so the timer's reference must keep the alarm
  // alive.
  ASSERT_EQ(timer->Set(MakeObject<Alarm>(rang).get(), 1), sOk);
  rang.get_future().wait();
  timer.reset();

  EXPECT_EQ(end->Shutdown(), sOk);
  end.reset();
  locator.reset();
  EXPECT_TRUE(module.CanUnload());
}

}  // namespace
}  // namespace oxu
