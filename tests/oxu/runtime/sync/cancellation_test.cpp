/*
 * Follows stop requests from sources through tokens to registered callbacks. A stop is requested
 * once and stays; a registration ties a callback to it until the registration is destroyed. The
 * tests go from callbacks that run on time, late or during their own removal to sources linked to
 * parents, and end with threads that do all this at once. Where one thread must be known to wait
 * for another, events and WaitFor fix the order.
 */
#include "oxu/runtime/sync/cancellation.h"

#include <atomic>
#include <memory>
#include <optional>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/threads/event.h"
#include "platform/threads/thread.h"
#include "support/wait_for.h"

namespace oxu {
namespace {

using testing::ElementsAre;

TEST(Cancellation, RunsCallbacksOnceInTheOrderOfRegistration) {
  CancellationSource source;
  const CancellationToken token = source.GetToken();
  std::vector<int> calls;
  const CancellationRegistration first(token, [&] { calls.push_back(1); });
  std::optional<CancellationRegistration> removed(std::in_place, token,
                                                  [&] { calls.push_back(2); });
  const CancellationRegistration third(token, [&] { calls.push_back(3); });
  // Taken out before the stop, so its callback is skipped while the order of the others stays: 1,
  // 3.
  removed.reset();

  EXPECT_FALSE(token.IsStopRequested());
  EXPECT_TRUE(source.RequestStop());
  EXPECT_FALSE(source.RequestStop());
  EXPECT_TRUE(token.IsStopRequested());
  EXPECT_THAT(calls, ElementsAre(1, 3));
}

TEST(Cancellation, LateCallbackRunsAtOnceEvenWithoutSources) {
  std::optional<CancellationSource> source(std::in_place);
  const CancellationToken token = source->GetToken();
  source->RequestStop();
  // Now the token alone keeps the state. The stop was requested before the source went, so a later
  // registration still runs its callback, inside the constructor.
  source.reset();
  bool called = false;
  const CancellationRegistration late(token, [&] { called = true; });
  EXPECT_TRUE(called);
}

TEST(Cancellation, CannotStopWhenTheLastSourceIsGone) {
  std::vector<CancellationSource> sources(1);
  const CancellationToken token = sources[0].GetToken();
  // A copy counts as a source of its own. With the copy gone again one source is left, so a stop
  // is still possible until clear().
  sources.push_back(sources[0]);
  sources.pop_back();
  EXPECT_TRUE(token.IsStopPossible());
  sources.clear();
  EXPECT_FALSE(token.IsStopPossible());

  CancellationCallbackRecord record;
  const auto callback = [](CancellationCallbackRecord*) { ADD_FAILURE() << "called"; };
  // False, and the callback is not called: without a source no stop can come, so there is nothing
  // to register for. Removing a record that was never added must then return instead of waiting
  // for a call.
  EXPECT_FALSE(token.object()->AddCallback(&record, callback));
  token.object()->RemoveCallback(&record);  // returns
}

TEST(Cancellation, CallbackRemovesRegistrationsFromWithin) {
  CancellationSource source;
  std::optional<CancellationRegistration> before, self, after;
  int calls = 0;
  before.emplace(source.GetToken(), [&] { ++calls; });
  self.emplace(source.GetToken(), [&] {
    ++calls;
    before.reset();  // has run
    after.reset();   // never will
    // Removes the registration whose callback is running. Waiting here for that callback to end
    // would make the thread wait for itself.
    self.reset();
  });
  after.emplace(source.GetToken(), [&] { ADD_FAILURE() << "called"; });
  source.RequestStop();
  // Counted by before and self; after was removed ahead of its turn.
  EXPECT_EQ(calls, 2);
  EXPECT_FALSE(self);
}

TEST(Cancellation, LateCallbackRemovesItselfFromWithin) {
  struct Record : CancellationCallbackRecord {
    CancellationToken token;
    bool called = false;
  };
  CancellationSource source;
  source.RequestStop();
  Record record;
  record.token = source.GetToken();
  const auto callback = [](CancellationCallbackRecord* self) {
    auto* own = static_cast<Record*>(self);
    // Runs while AddCallback is still on the stack, as the stop was requested before the record
    // was added. The removal has to see that the call is on this very thread and must not wait for
    // it.
    own->token.object()->RemoveCallback(own);
    own->called = true;
  };
  // False here means that the callback has already run and the record is not left registered.
  EXPECT_FALSE(record.token.object()->AddCallback(&record, callback));
  EXPECT_TRUE(record.called);
}

TEST(Cancellation, RemovalWaitsForACallbackOnAnotherThread) {
  CancellationSource source;
  platform::Event running(platform::Event::kManualReset);
  platform::Event go_on(platform::Event::kManualReset);
  bool finished = false;
  std::optional<CancellationRegistration> callback(std::in_place, source.GetToken(), [&] {
    running.Set();
    go_on.Wait();
    finished = true;
  });
  std::thread stopping([&] { source.RequestStop(); });
  // The callback has to be under way before the other thread removes it; otherwise it might be
  // removed without ever running.
  running.Wait();
  std::atomic<std::uint32_t> remover = 0;
  std::thread removing([&] {
    remover = platform::CurrentThreadId();
    callback.reset();
    // A plain bool will do, because reset() returns after the callback has ended on the other
    // thread.
    EXPECT_TRUE(finished);
  });
  WaitFor([&] { return remover != 0; });
  // Lets the callback go on when the remover is already blocked in reset(). Without this the
  // callback could end first, and the test would not show that the removal waits.
  WaitUntilAsleep(remover);
  go_on.Set();
  removing.join();
  stopping.join();
}

TEST(Cancellation, ChildStopsWithItsParent) {
  CancellationSource parent;
  CancellationSource child(parent.GetToken());
  CancellationSource other(parent.GetToken());
  // The source is a temporary and gone after this statement. The token and the registration below
  // are enough for the parent's stop to arrive.
  const CancellationToken orphan = CancellationSource(parent.GetToken()).GetToken();
  bool orphan_called = false;
  const CancellationRegistration on_orphan(orphan, [&] { orphan_called = true; });

  // A stop goes from parent to child, so neither the parent nor the sibling notices this one.
  other.RequestStop();
  EXPECT_FALSE(parent.IsStopRequested());
  EXPECT_FALSE(child.IsStopRequested());
  parent.RequestStop();
  EXPECT_TRUE(child.IsStopRequested());
  EXPECT_TRUE(orphan_called);
  // A child made after the parent's stop is stopped from the start.
  EXPECT_TRUE(CancellationSource(parent.GetToken()).IsStopRequested());
}

TEST(Cancellation, LinkedSourceStopsWithEither) {
  // 0 and 1 stop one of the two parents, 2 stops the linked source itself, which must leave the
  // parents alone.
  for (const int stopped : {0, 1, 2}) {
    CancellationSource sources[2];
    const LinkedCancellationSource linked(sources[0].GetToken(), sources[1]);
    const LinkedCancellationSource single(sources[0].GetToken());
    EXPECT_FALSE(linked.IsStopRequested());
    stopped == 2 ? linked.RequestStop() : sources[stopped].RequestStop();
    EXPECT_TRUE(linked.GetToken().IsStopRequested());
    EXPECT_EQ(single.IsStopRequested(), stopped == 0);
    EXPECT_EQ(sources[0].IsStopRequested(), stopped == 0);
  }
}

TEST(Cancellation, CountsManyTokensAndSources) {
  std::optional<CancellationSource> source(std::in_place);
  // 100,000 is more than a 16-bit count can hold (65,535).
  std::vector<CancellationToken> tokens(100'000, source->GetToken());
  std::vector<CancellationSource> sources(100'000, *source);
  source.reset();
  EXPECT_TRUE(tokens.back().IsStopPossible());
  EXPECT_TRUE(sources.back().RequestStop());
  sources.clear();
  EXPECT_TRUE(tokens.back().IsStopRequested());
}

TEST(Cancellation, LastReferenceGoesInACallback) {
  CancellationSource parent;
  auto child = std::make_unique<CancellationSource>(parent.GetToken());
  auto callback = std::make_unique<CancellationRegistration>(CancellationToken(), [] {});
  int calls = 0;
  callback = std::make_unique<CancellationRegistration>(child->GetToken(), [&] {
    ++calls;
    // Drops the last source of the state whose callbacks are being run, and the next line drops
    // the registration itself. The stop that called us must still be able to finish.
    child.reset();
    callback.reset();
  });
  parent.RequestStop();
  EXPECT_EQ(calls, 1);
}

// Threads register, remove and link while others stop: each callback that is there at the stop or
// comes later runs exactly once.
TEST(Cancellation, HoldsUnderContention) {
  constexpr int kRounds = 100;
  constexpr int kThreads = 4;
  for (int round = 0; round < kRounds; ++round) {
    CancellationSource source;
    std::atomic<int> ready = 0;
    std::atomic<int> winners = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) {
      threads.emplace_back([&, token = source.GetToken()] {
        ++ready;
        for (bool stopped = false; !stopped;) {
          // Not atomic, though the callback may run on a stopping thread. It is read after the
          // inner block, where the destruction of on_child has waited for a running callback.
          int calls = 0;
          {
            const CancellationSource child(token);
            const CancellationRegistration on_child(child.GetToken(), [&] { ++calls; });
            const CancellationRegistration short_lived(token, [] {});
            stopped = token.IsStopRequested();
            // The stop may have reached the token but not yet the child, as another thread is
            // still passing it on.
            if (stopped) WaitFor([&] { return child.IsStopRequested(); });
          }
          // A turn that saw no stop may still count one call, if the stop came between the check
          // and the end of the block.
          EXPECT_GE(calls, stopped ? 1 : 0);
          EXPECT_LE(calls, 1);
        }
      });
    }
    for (int i = 0; i < 2; ++i) {
      threads.emplace_back([&] {
        WaitFor([&] { return ready == kThreads; });
        // Adds 1 for the thread whose request was the first and 0 for the other.
        winners += source.RequestStop();
      });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(winners, 1);
  }
}

}  // namespace
}  // namespace oxu
