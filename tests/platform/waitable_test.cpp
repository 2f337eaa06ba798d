#include "platform/threads/waitable.h"

#include <unistd.h>

#include <array>
#include <atomic>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "platform/threads/event.h"
#include "platform/threads/semaphore.h"
#include "platform/threads/thread.h"

namespace oxu::platform {
namespace {

constexpr std::uint32_t kSoon = 20;
constexpr std::uint32_t kLong = 60'000;

TEST(Event, AutomaticLetsOneWaitPassManualAll) {
  Event automatic(Event::kAutoReset);
  Event manual(Event::kManualReset);
  for (Event* event : {&automatic, &manual}) {
    EXPECT_FALSE(event->Wait(0));
    event->Set();
    event->Set();
    EXPECT_TRUE(event->Wait(0));
  }
  EXPECT_FALSE(automatic.Wait(kSoon));
  EXPECT_TRUE(manual.Wait(0));
  manual.Reset();
  EXPECT_FALSE(manual.Wait(0));
}

// The state letter that the system shows of a thread.
char StateOf(const Thread& thread) {
  std::string line;
  std::getline(std::ifstream("/proc/self/task/" + std::to_string(thread.id()) + "/stat"), line);
  return line.at(line.rfind(')') + 2);
}

// A thread that waits takes its signal at once, not when it comes to run again.
TEST(Event, TwoSignalsInARowReleaseTwoThreads) {
  for (int round = 0; round < 20; ++round) {
    Event event(Event::kAutoReset);
    Thread threads[2];
    for (Thread& thread : threads) {
      std::atomic<bool> started = false;
      ASSERT_EQ(thread.Start([&] {
        started = true;
        event.Wait();
      }),
                kNoError);
      while (!started || StateOf(thread) != 'S') YieldThread();
    }
    event.Set();
    event.Set();
    for (Thread& thread : threads) EXPECT_TRUE(thread.Join(kLong));
  }
}

TEST(Semaphore, CountsUpToItsMaximum) {
  Semaphore semaphore(1);
  EXPECT_EQ(semaphore.Release(2), kNoError);
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(semaphore.Wait(0));
  EXPECT_FALSE(semaphore.Wait(0));

  EXPECT_EQ(semaphore.Release(Semaphore::kMaximum), kNoError);
  EXPECT_EQ(semaphore.Release(), kTooManyPosts);
  EXPECT_TRUE(semaphore.Wait(0));
  EXPECT_EQ(semaphore.Release(), kNoError);
}

TEST(WaitForAny, UsesUpOnlyTheFirstSignal) {
  Event a(Event::kAutoReset);
  Semaphore b;
  Event c(Event::kAutoReset);
  const std::array<Waitable*, 3> things{&a, &b, &c};
  std::size_t which = 99;
  EXPECT_EQ(WaitForAny(things, &which, 0), kTimeout);
  EXPECT_EQ(WaitForAny(things, &which, kSoon), kTimeout);
  EXPECT_EQ(which, 99u);

  c.Set();
  EXPECT_EQ(b.Release(), kNoError);
  EXPECT_EQ(WaitForAny(things, &which), kNoError);
  EXPECT_EQ(which, 1u);
  EXPECT_EQ(WaitForAny(things, &which), kNoError);
  EXPECT_EQ(which, 2u);
  EXPECT_EQ(WaitForAny(things, &which, 0), kTimeout);
}

class Pipe {
 public:
  Pipe() { EXPECT_EQ(pipe(ends_), 0); }
  ~Pipe() {
    close(ends_[0]);
    CloseWriter();
  }
  int reader() const { return ends_[0]; }
  void Write() { EXPECT_EQ(write(ends_[1], "x", 1), 1); }
  void CloseWriter() {
    if (ends_[1] >= 0) close(ends_[1]);
    ends_[1] = -1;
  }

 private:
  int ends_[2];
};

TEST(WaitForAny, MixesEventsAndDescriptors) {
  Pipe pipe;
  Event event(Event::kAutoReset);
  Descriptor descriptor(pipe.reader());
  const std::array<Waitable*, 2> things{&event, &descriptor};
  std::size_t which;
  EXPECT_EQ(WaitForAny(things, &which, kSoon), kTimeout);

  std::jthread later([&] {
    SleepFor(kSoon);
    event.Set();
  });
  ASSERT_EQ(WaitForAny(things, &which, kLong), kNoError);
  EXPECT_EQ(which, 0u);

  std::jthread writer([&] {
    SleepFor(kSoon);
    pipe.Write();
  });
  ASSERT_EQ(WaitForAny(things, &which, kLong), kNoError);
  EXPECT_EQ(which, 1u);
  EXPECT_TRUE(descriptor.Wait(0));
}

TEST(Descriptor, IsSignalledWhenItsPeerIsGone) {
  Pipe pipe;
  Descriptor descriptor(pipe.reader());
  EXPECT_FALSE(descriptor.Wait(kSoon));
  pipe.CloseWriter();
  EXPECT_TRUE(descriptor.Wait(kLong));
}

// Threads that wait for several things, alone or with time-outs, neither lose nor double a signal.
TEST(WaitForAny, KeepsCountUnderLoad) {
  constexpr int kSignals = 20'000;
  Semaphore first;
  Semaphore second;
  Event stop(Event::kManualReset);
  std::atomic<int> taken = 0;
  {
    std::vector<std::jthread> takers;
    for (int i = 0; i < 4; ++i) {
      takers.emplace_back([&, limit = i % 2 == 0 ? kForever : 0] {
        const std::array<Waitable*, 3> things{&first, &second, &stop};
        for (std::size_t which = 0; which != 2;) {
          if (WaitForAny(things, &which, limit) == kNoError) taken += which != 2;
        }
      });
    }
    takers.emplace_back([&] {
      while (!stop.Wait(0)) taken += second.Wait(1);
    });
    std::jthread other([&] {
      for (int i = 0; i < kSignals; ++i) EXPECT_EQ(first.Release(), kNoError);
    });
    for (int i = 0; i < kSignals; ++i) EXPECT_EQ(second.Release(), kNoError);
    other.join();
    while (taken < 2 * kSignals) YieldThread();
    stop.Set();
  }
  EXPECT_EQ(taken, 2 * kSignals);
  EXPECT_FALSE(first.Wait(0));
  EXPECT_FALSE(second.Wait(0));
}

}  // namespace
}  // namespace oxu::platform
