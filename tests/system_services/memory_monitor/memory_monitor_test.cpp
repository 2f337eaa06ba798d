#include <gtest/gtest.h>

#include "support/test_services.h"
#include "system_services/memory_monitor/memory_monitor_impl.h"

namespace oxu {
namespace {

constexpr std::uint64_t kMiB = 1 << 20;

struct FakeMeter final : platform::ProcessMeter {
  std::uint64_t Milliseconds() override { return now; }
  std::uint32_t ProcessorCount() override { return 2; }
  platform::Error GetProcessorTime(std::uint64_t* ticks) override { return *ticks = busy, error; }
  platform::Error GetResidentSize(std::uint64_t* bytes) override { return *bytes = size, error; }
  platform::Error Trim() override { return ++trims, error; }
  void FlushModifiedPages() override {}

  std::uint64_t now = 1000, busy = 0, size = 10 * kMiB;
  int trims = 0;
  platform::Error error = platform::kNoError;
};

struct FakeSystem : Implements<ITimer, ISystemUptime> {
  result_t Set(IRunnable*, duration_t) override { return eNotImplemented; }
  result_t SetRepeating(IRunnable*, duration_t, duration_t) override { return eNotImplemented; }
  result_t SetPeriodic(IRunnable* runnable, duration_t interval) override {
    task = ObjectPtr(runnable);
    periods.push_back(interval);
    return sOk;
  }
  result_t Cancel(IRunnable*) override { return eNotImplemented; }
  result_t CancelAndWait(IRunnable*) override { return task.reset(), sOk; }
  result_t GetTimeSinceStart(std::uint64_t* time) override { return *time = ~0ull, sOk; }
  result_t GetTimeSinceResume(std::uint64_t* time) override { return *time = since_resume, sOk; }

  ObjectPtr<IRunnable> task;
  std::vector<duration_t> periods;
  std::uint64_t since_resume = 0;
};

class MemoryMonitorTest : public testing::Test {
 protected:
  MemoryMonitorTest() {
    services_.locator->Set<ITimer>(system_);
    services_.locator->Set<ISystemUptime>(system_);
    Object<MemoryMonitorImpl>::CreateInstance(services_.locator.get(), monitor_, meter_);
    EXPECT_EQ(monitor_->SetActive(true), sOk);
  }
  void Pass(int seconds, std::uint64_t cpu_percent = 1) {
    for (; seconds > 0; seconds -= 5) {
      meter_.now += 5000;
      meter_.busy += cpu_percent * 1'000'000;
      system_->task->Run(nullptr);
    }
  }
  bool Traced(const char* text) const { return services_.tracer->Contains(text); }

  TestServices services_;
  FakeMeter meter_;
  const ObjectPtr<FakeSystem> system_ = MakeObject<FakeSystem>();
  ObjectPtr<MemoryMonitorImpl> monitor_;
};

TEST_F(MemoryMonitorTest, SetsTheTimerOnlyWhenSomethingChanges) {
  EXPECT_EQ(monitor_->SetActive(true), sOk);
  EXPECT_EQ(monitor_->SetSettings({.idleTrimTime = 1}), sOk);
  EXPECT_EQ(monitor_->SetSettings({.samplingPeriod = 100}), sOk);
  EXPECT_EQ(system_->periods, (std::vector<duration_t>{5000, 100}));
  EXPECT_EQ(monitor_->GetSettings(nullptr), eInvalidArgument);
  monitor_.reset();
  EXPECT_FALSE(system_->task);
}

TEST_F(MemoryMonitorTest, TrimsAnIdleProcessEveryTenMinutes) {
  Pass(900, 2);
  Pass(600);
  EXPECT_EQ(meter_.trims, 0);
  Pass(600);
  EXPECT_EQ(meter_.trims, 1);
  Pass(5);
  EXPECT_EQ(meter_.trims, 2);
}

TEST_F(MemoryMonitorTest, RaisesTheLimitOfAProcessThatStaysAboveIt) {
  Pass(100);
  meter_.size = 13 * kMiB;
  Pass(15);
  system_->since_resume = 599'999 * 10'000ull;
  Pass(5);
  EXPECT_EQ(meter_.trims, 0);
  EXPECT_TRUE(Traced("Not enough time passed since OS resume / reboot: 599999 ms"));
  system_->since_resume = 0;
  Pass(5);
  EXPECT_EQ(meter_.trims, 1);
  EXPECT_TRUE(Traced("Adjusting WS limit: 10485760 -> 12582912"));
}

TEST_F(MemoryMonitorTest, LowersTheLimitOfAProcessThatStaysBelowIt) {
  Pass(5, 50);
  meter_.size = 9 * kMiB - 1000;
  Pass(590, 50);
  EXPECT_FALSE(Traced("Adjusting"));
  Pass(5, 50);
  EXPECT_TRUE(Traced("Adjusting WS limit: 10485760 -> 9437184"));
}

TEST_F(MemoryMonitorTest, BearsOddSamples) {
  system_->task->Run(nullptr);  // in the millisecond of the first
  EXPECT_TRUE(Traced("Activity = 0, idle time = 0"));
  meter_.error = platform::kFileNotFound;
  Pass(5);
  EXPECT_TRUE(Traced("Failed to sample performance: 0x8000004b"));
  EXPECT_EQ(monitor_->TrimWorkingSet(), eUnspecified);
}

}  // namespace
}  // namespace oxu
