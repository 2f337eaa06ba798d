#include <sys/resource.h>

#include <thread>

#include <gtest/gtest.h>

#include "platform/threads/thread.h"
#include "support/processes.h"
#include "support/test_services.h"
#include "system_services/performance_manager/performance_manager_impl.h"

namespace oxu {
namespace {

using Priorities = std::pair<int, std::uint32_t>;
Priorities Current() {
  return {platform::CurrentThreadNiceValue(), *platform::CurrentThreadIoPriority()};
}

// Root can't in many containers, and others can where their limits say so.
bool CanRaiseAgain(int nice_value) {
  bool can = false;
  std::thread([&] {
    setpriority(PRIO_PROCESS, 0, nice_value + 1);
    can = setpriority(PRIO_PROCESS, 0, nice_value) == 0;
  }).join();
  return can;
}

class PerformanceManagerTest : public testing::Test {
 protected:
  PerformanceManagerTest() {
    Object<PerformanceManagerImpl>::CreateInstance(services_.locator.get(), manager_);
  }
  ObjectPtr<IPerformanceScope> Enter() {
    ObjectPtr<IPerformanceScope> scope;
    EXPECT_EQ(manager_->EnterScenario(nullptr, scope.Ref()), sOk);
    return scope;
  }
  void DisableElsewhere() {
    std::thread([&] { manager_->DisableRestrictions(); }).join();
  }

  const Priorities before_ = Current();
  const Priorities low_{CanRaiseAgain(before_.first) ? 19 : before_.first, 0};
  TestServices services_;
  ObjectPtr<PerformanceManagerImpl> manager_;
};

TEST_F(PerformanceManagerTest, RestrictsWhileEnabledMoreOftenThanDisabled) {
  ObjectPtr<IPerformanceScope> outer;
  EXPECT_EQ(manager_->EnterScenario(nullptr, outer.Ref()), sFalse);
  EXPECT_FALSE(outer);
  manager_->EnableRestrictions();
  manager_->EnableRestrictions();
  outer = Enter();
  EXPECT_EQ(Enter()->Leave(), sOk);
  const auto inner = Enter();
  DisableElsewhere();
  EXPECT_EQ(Current(), low_);
  DisableElsewhere();
  EXPECT_EQ(Current(), before_);

  ASSERT_FALSE(platform::SetThreadIoPriority(0, 1));
  EXPECT_EQ(outer->Leave(), sOk);
  EXPECT_EQ(Current(), before_);
  EXPECT_TRUE(services_.tracer->Contains("Unexpected thread priorities are met on Leave()"));
}

TEST_F(PerformanceManagerTest, AThreadThatIsStartedInAScenarioIsNotInIt) {
  manager_->EnableRestrictions();
  const auto outer = Enter(), inner = Enter();
  platform::Thread worker;
  ASSERT_FALSE(worker.Start([&] { EXPECT_EQ(Current(), before_); }));
  worker.Join();
  EXPECT_EQ(Current(), low_);
  manager_->DisableRestrictions();
}

TEST_F(PerformanceManagerTest, AFreezeDefersTheSweep) {
  manager_->EnableRestrictions();
  const auto scope = Enter();
  ObjectPtr<IPerformanceRevertScope> freeze;
  std::thread([&] { EXPECT_EQ(manager_->FreezeCurrentThread(freeze.Ref()), eNotFound); }).join();
  ASSERT_EQ(manager_->FreezeCurrentThread(freeze.Ref()), sOk);
  DisableElsewhere();
  EXPECT_EQ(Current(), low_);
  EXPECT_EQ(freeze->EndFreeze(), sOk);
  EXPECT_EQ(Current(), before_);
  EXPECT_EQ(manager_->SetProcessIoPriority(1), eInvalidState);
}

TEST_F(PerformanceManagerTest, GivesAThreadItsOwnPrioritiesBackHoweverItsScenariosOverlap) {
  manager_->EnableRestrictions();
  const auto first = Enter(), second = Enter();
  EXPECT_EQ(first->Leave(), sOk);
  EXPECT_EQ(Current(), low_);
  EXPECT_EQ(second->Leave(), sOk);
  EXPECT_EQ(Current(), before_);

  const auto outer = Enter(), inner = Enter();
  ObjectPtr<IPerformanceRevertScope> freeze;
  ASSERT_EQ(manager_->FreezeCurrentThread(freeze.Ref()), sOk);
  DisableElsewhere();
  EXPECT_EQ(Current(), low_);
  EXPECT_EQ(freeze->EndFreeze(), sOk);
  EXPECT_EQ(Current(), before_);

  manager_->EnableRestrictions();
  Enter().reset();  // never left
  const auto later = Enter();
  EXPECT_EQ(outer->Leave(), sOk);
  EXPECT_EQ(Current(), low_);
  EXPECT_EQ(later->Leave(), sOk);
  EXPECT_EQ(Current(), before_);
}

TEST_F(PerformanceManagerTest, ScopesComeAndGoDuringSweeps) {
  std::jthread switcher([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      manager_->EnableRestrictions();
      platform::SleepFor(1);
      manager_->DisableRestrictions();
    }
  });
  for (int entered = 0; entered < 50;) {
    ObjectPtr<IPerformanceScope> scope;
    if (manager_->EnterScenario(nullptr, scope.Ref()) == sOk) entered += scope->Leave() == sOk;
    ASSERT_EQ(Current(), before_);
  }
}

TEST_F(PerformanceManagerTest, LeavesTheIdOfAnEndedThreadAlone) {
  manager_->EnableRestrictions();
  ObjectPtr<IPerformanceScope> scope;
  std::thread([&] { scope = Enter(); }).join();
  EXPECT_EQ(scope->Leave(), eInvalidHandle);
}

TEST_F(PerformanceManagerTest, DoesNotLowerWhatItCouldNotRaise) {
  const ChildProcess child([&](auto report) {
    const rlimit none{0, 0};
    if (setrlimit(RLIMIT_NICE, &none) != 0 || (geteuid() == 0 && setuid(65534) != 0)) report(-1);
    manager_->EnableRestrictions();
    const auto scope = Enter();
    report(Current() == Priorities(before_.first, 0) && scope->Leave() == sOk &&
           Current() == before_);
  });
  EXPECT_EQ(child.result(), 1);
}

TEST_F(PerformanceManagerTest, SetsTheIoPriorityOfAllThreads) {
  std::thread([&] { EXPECT_EQ(manager_->SetProcessIoPriority(1), sOk); }).join();
  std::uint32_t priority;
  EXPECT_EQ(manager_->GetProcessIoPriority(&priority), sOk);
  EXPECT_EQ(priority, 1u);
  EXPECT_EQ(manager_->SetProcessIoPriority(5), eInvalidArgument);
  EXPECT_EQ(manager_->SetProcessIoPriority(before_.second), sOk);
  ObjectPtr<IPerformanceScope> scope;
  EXPECT_EQ(manager_->EnterScenario(nullptr, scope.Ref()), eInvalidState);
}

}  // namespace
}  // namespace oxu
