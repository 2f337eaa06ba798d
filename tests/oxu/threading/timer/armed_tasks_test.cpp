/*
 * Checks ArmedTasks, the plan of what is due when, with times passed in as plain numbers, so no
 * clock or thread is involved. One test traces the firings of a single plan taken late, the other
 * compares many random steps with a simple model.
 */
#include "oxu/threading/timer/armed_tasks.h"

#include <map>
#include <random>
#include <set>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <oxu/runtime/implements.h>

namespace oxu {
namespace {

using testing::ElementsAre;
using Times = std::vector<std::uint64_t>;
constexpr std::uint64_t kEndless = ArmedTasks::kNever;

class Idle : public Implements<IRunnable> {
 public:
  result_t Run(void*) override { return sOk; }
};

// When a task runs whose firings are taken `late` after they are due; at most 6 of them.
Times FiringTimes(ArmedTasks::Plan plan, std::uint64_t late) {
  ArmedTasks armed;
  const auto task = MakeObject<Idle>();
  armed.Arm(task.get(), plan);
  Times times;
  while (times.size() < 6 && armed.NextDue() != ArmedTasks::kNever) {
    // One tick early nothing may be handed out.
    EXPECT_FALSE(armed.Take(armed.NextDue() - 1));
    times.push_back(armed.NextDue() + late);
    const auto firing = armed.Take(times.back());
    EXPECT_EQ(firing->task, task);
    // With a single task armed, its last firing is the one that leaves nothing behind.
    EXPECT_EQ(firing->last, armed.size() == 0);
  }
  return times;
}

TEST(ArmedTasks, LateFiringsShiftTheNextOnesButAreAsMany) {
  EXPECT_THAT(FiringTimes({.due = 50, .interval = 50, .end = 0}, 3), ElementsAre(53));
  const ArmedTasks::Plan five{.due = 1000, .interval = 1000, .end = 4001};
  EXPECT_THAT(FiringTimes(five, 0), ElementsAre(1000, 2000, 3000, 4000, 5000));
  // The next firing is planned from the time of taking: 1700 + 1000 = 2700, taken at 3400. The
  // fifth comes at 8500, long after the end, yet there are still five.
  EXPECT_THAT(FiringTimes(five, 700), ElementsAre(1700, 3400, 5100, 6800, 8500));
  EXPECT_THAT(FiringTimes({.due = 10, .interval = 10, .end = kEndless}, 1),
              ElementsAre(11, 22, 33, 44, 55, 66));
}

// Against a plain map of what has to come, in its order.
TEST(ArmedTasks, AreTakenInOrderWhateverElseHappens) {
  std::vector<ObjectPtr<Idle>> tasks(200);
  for (auto& task : tasks) task = MakeObject<Idle>();

  // The fixed seed makes each run of the test take the same steps.
  std::minstd_rand random(1);
  ArmedTasks armed;
  std::set<std::pair<std::uint64_t, IRunnable*>> expected;
  std::map<IRunnable*, std::uint64_t> due_times;
  const auto forget = [&](IRunnable* task) {
    const auto found = due_times.find(task);
    if (found == due_times.end()) return false;
    expected.erase({found->second, task});
    due_times.erase(found);
    return true;
  };
  for (std::uint64_t now = 0; now < 20'000; ++now) {
    IRunnable* const task = tasks[random() % tasks.size()].get();
    if (random() % 3 == 0) {
      EXPECT_EQ(armed.Disarm(task) != nullptr, forget(task));
    } else {
      const std::uint64_t due = now + random() % 300;
      // Arming an armed task replaces its plan, so the model drops the old time first.
      forget(task);
      armed.Arm(task, {.due = due});
      expected.emplace(due, task);
      due_times[task] = due;
    }
    while (const auto firing = armed.Take(now)) {
      // Tasks due at the same time have to come in the order of their addresses, as the pairs in
      // the set compare by time and then by pointer.
      ASSERT_EQ(firing->task.get(), expected.begin()->second);
      ASSERT_TRUE(forget(firing->task.get()));
    }
    ASSERT_EQ(armed.size(), expected.size());
    ASSERT_EQ(armed.NextDue(), expected.empty() ? kEndless : expected.begin()->first);
  }
}

}  // namespace
}  // namespace oxu
