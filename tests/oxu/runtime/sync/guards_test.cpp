/*
 * Checks a guard that calls a function when its scope ends, and one that leaves a critical section
 * for a scope and then enters it again.
 */
#include "oxu/runtime/sync/guards.h"

#include <thread>

#include <gtest/gtest.h>

namespace oxu {
namespace {

TEST(ScopeGuard, CallsUnlessDismissed) {
  int calls = 0;
  {
    const ScopeGuard due([&] { ++calls; });
    ScopeGuard dismissed([&] { ++calls; });
    dismissed.Dismiss();
    EXPECT_EQ(calls, 0);
  }
  EXPECT_EQ(calls, 1);
}

TEST(CriticalSectionUnlocker, LetsOthersInForAWhile) {
  platform::CriticalSection section;
  const auto others_get_in = [&] {
    bool entered = false;
    // Tried from another thread, because a section may let its own holder in again.
    std::thread([&] {
      entered = section.try_lock();
      if (entered) section.unlock();
    }).join();
    return entered;
  };
  const CriticalSectionGuard guard(section);
  {
    const CriticalSectionUnlocker outside(section);
    EXPECT_TRUE(others_get_in());
  }
  EXPECT_FALSE(others_get_in());
}

}  // namespace
}  // namespace oxu
