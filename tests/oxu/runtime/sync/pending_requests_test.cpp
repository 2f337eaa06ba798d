/*
 * Checks that Drain passes the requests still pending to a wait function, in the order they were
 * added, and traces warnings about them.
 */
#include "oxu/runtime/sync/pending_requests.h"

#include <memory>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/collecting_tracer.h"

namespace oxu {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

TEST(PendingRequests, DrainWaitsForWhatIsLeftAndSaysSo) {
  const auto tracer = MakeObject<CollectingTracer>();
  PendingRequests<std::shared_ptr<int>> pending;
  const auto ended = std::make_shared<int>(0);
  pending.Add(ended);
  pending.Add(std::make_shared<int>(1));
  pending.Add(std::make_shared<int>(2));
  EXPECT_TRUE(pending.Remove(ended));
  EXPECT_FALSE(pending.Remove(ended));

  std::vector<int> awaited;
  const auto wait = [&](const std::shared_ptr<int>& request) {
    awaited.push_back(*request);
    // The request is already out of the list while it is being waited for, so its own late removal
    // finds nothing.
    EXPECT_FALSE(pending.Remove(request));
    pending.Add(ended);  // comes too late to be waited for
  };
  pending.Drain(tracer.get(), wait);
  EXPECT_THAT(awaited, ElementsAre(1, 2));

  std::vector<std::string> lines;
  for (const auto& line : tracer->lines()) {
    EXPECT_EQ(line.level, kTraceWarning);
    lines.push_back(line.text);
  }
  // One line gives the count and one follows for each request. Addresses differ from run to run,
  // so their lines are compared up to "0x".
  EXPECT_THAT(lines, ElementsAre("Remaining requests 2", StartsWith("Waiting for 0x"),
                                 StartsWith("Waiting for 0x")));
}

}  // namespace
}  // namespace oxu
