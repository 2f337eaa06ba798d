/*
 * Checks that the product version is made of digits and dots, and that the thread priority queries
 * return the expected classes and follow the nice value of the calling thread.
 */
#include <thread>

#include <sys/resource.h>

#include <gtest/gtest.h>

#include "oxu/runtime/process/product_version.h"
#include "oxu/runtime/sync/thread_priority.h"
#include "platform/threads/thread.h"

namespace oxu {
namespace {

TEST(ProductVersion, IsMadeOfNumbers) {
  const string_t version = GetThisModuleProductVersion();
  EXPECT_EQ(version.find_first_not_of("0123456789."), npos);
  EXPECT_TRUE(version.contains('.'));
}

TEST(ThreadPriority, KnownClassesOnly) {
  // Starts at a value that is not expected, so the query has to write its result.
  std::uint32_t value = 99;
  EXPECT_EQ(QueryCurrentThreadInformation(kThreadPagePriority, &value), sOk);
  EXPECT_EQ(value, 5u);
  EXPECT_EQ(QueryCurrentThreadInformation(1, &value), eNotSupported);
  EXPECT_LE(GetCurrentThreadIoPriority(), 3u);
  EXPECT_EQ(GetCurrentThreadMemoryPriority(), 5u);
}

// A thread can only become less urgent without special rights, so each case goes down from the
// last.
TEST(ThreadPriority, FollowsTheNiceValue) {
  // Runs in a thread of its own, so the lowered priority ends with it and does not slow later
  // tests.
  std::thread([] {
    const int start = platform::CurrentThreadNiceValue();
    for (const auto& [nice_value, priority] : {std::pair{0, 0}, {5, -1}, {10, -2}, {19, -15}}) {
      // Going below the starting nice value would need special rights.
      if (nice_value < start) continue;
      setpriority(PRIO_PROCESS, platform::CurrentThreadId(), nice_value);
      EXPECT_EQ(GetCurrentThreadCpuPriority(), priority);
    }
  }).join();
}

}  // namespace
}  // namespace oxu
