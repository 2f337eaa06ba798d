/*
 * Checks how the root tracer grants line buffers, passes finished lines to its sink and parts from
 * a sink. A writer gets a buffer from GetBuffer if the level is within the limit, fills it and
 * gives it back with Commit, which turns it into a record and returns the sink's answer. Trace and
 * the prefix tracer take the same way, so the limit of the root counts for them too.
 */
#include "oxu/tracing/trace_channel/root_tracer.h"

#include <atomic>
#include <cstring>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "collecting_channel.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "platform/process/clock.h"
#include "platform/process/identity.h"
#include "platform/threads/thread.h"

namespace oxu {
namespace {

// The sink answers eNotReady, which can't be confused with an answer of the tracer itself. It gets
// lines only after a test calls SetSink.
class RootTracerTest : public testing::Test {
 protected:
  const ObjectPtr<RootTracer> tracer_ = MakeObject<RootTracer>();
  const ObjectPtr<CollectingChannel> sink_ = MakeObject<CollectingChannel>(eNotReady);
};

TEST_F(RootTracerTest, GrantsLinesUpToItsLimit) {
  constexpr struct {
    std::uint32_t limit, level;
    result_t line, question;
  } kCases[] = {
      {1000, 1000, sOk, eTraceLevelOk},
      {1000, 1001, eNotMatched, eTraceLevelProhibited},
      {600, 600, sOk, eTraceLevelOk},
      {600, 700, eNotMatched, eTraceLevelProhibited},
      {600, 0xFFFFFFFF, eNotMatched, eTraceLevelProhibited},
  };
  for (const auto& [limit, level, line, question] : kCases) {
    tracer_->SetLevel(limit);
    // Without a buffer this only asks whether the level would be granted, and the answers differ
    // from those of a real request.
    EXPECT_EQ(tracer_->GetBuffer(level, nullptr, 0), question);
    TraceBuffer buffer;
    EXPECT_EQ(tracer_->GetBuffer(level, &buffer, 10), line);
    EXPECT_EQ(buffer.buffer != nullptr, line == sOk);
    if (buffer.buffer) {
      // With no sink set, Commit answers sFalse. It is called for each granted buffer, also for an
      // empty line.
      EXPECT_EQ(tracer_->Commit(buffer.buffer, 0), sFalse);
    }
  }
}

TEST_F(RootTracerTest, GrownLineKeepsItsTextAndLevel) {
  tracer_->SetSink(sink_.get());
  TraceBuffer line;
  ASSERT_EQ(tracer_->GetBuffer(300, &line, 6), sOk);
  std::memcpy(line.buffer, "begun", 6);
  // Both the new limit and the level 1000 of the next call would forbid a new line. As line
  // already has a buffer, it only grows and keeps its level 300.
  tracer_->SetLevel(100);
  ASSERT_EQ(tracer_->GetBuffer(1000, &line, 100'000), sOk) << "growing is never refused";
  const std::uint64_t before = platform::SystemTicks();
  // A length of -1 means that the text ends at its zero, here after 5 characters. The record's
  // time must not be earlier than before, so it can't stem from the first GetBuffer.
  EXPECT_EQ(tracer_->Commit(line.buffer, static_cast<std::uint32_t>(-1)), eNotReady);

  ASSERT_EQ(sink_->lines, std::vector<std::string>{"begun"});
  const TraceChannelRecord& record = sink_->records[0];
  EXPECT_EQ(record.level, 300u);
  EXPECT_EQ(record.thread_id, platform::CurrentThreadId());
  EXPECT_EQ(record.process_id, platform::CurrentProcessId());
  EXPECT_GE(record.time, before);
}

TEST_F(RootTracerTest, PrefixTracersFollowItsLimit) {
  tracer_->SetSink(sink_.get());
  const ObjectPtr<ITracer> prefixed = MakePrefixTracer("dnsclnt", tracer_);
  Trace(prefixed, kTraceInfo) << "-> Resolve";
  tracer_->SetLevel(kTraceNotable);
  Trace(prefixed, kTraceInfo) << "unwanted";
  EXPECT_EQ(sink_->lines, std::vector<std::string>{"dnsclnt\t-> Resolve"});
}

// Counts the threads that are inside Write at the moment; the yield keeps them there longer. The
// counter belongs to the test and must outlive the last call.
class UsedChannel : public Implements<ITraceChannel> {
 public:
  explicit UsedChannel(std::atomic<int>* uses) : uses_(uses) {}
  result_t Write(const TraceChannelRecord*) override {
    ++*uses_;
    std::this_thread::yield();
    --*uses_;
    return sOk;
  }

 private:
  std::atomic<int>* const uses_;
};

TEST_F(RootTracerTest, FormerSinkIsNotInUseAnyMore) {
  std::atomic<bool> stop = false;
  std::vector<std::thread> writers;
  for (int i = 0; i < 40; ++i) {  // never all of them pause
    writers.emplace_back([&] {
      while (!stop) Trace(tracer_, kTraceInfo) << "line";
    });
  }
  for (int i = 0; i < 200; ++i) {
    std::atomic<int> uses = 0;
    // The temporary pointer is gone after this statement, so the tracer's own reference keeps the
    // channel alive.
    tracer_->SetSink(MakeObject<UsedChannel>(&uses).get());
    std::this_thread::yield();
    // May return only when no thread is inside the former sink any more. A later call would also
    // touch uses after the end of this round.
    tracer_->SetSink(nullptr);
    EXPECT_EQ(uses, 0);
  }
  stop = true;
  for (std::thread& writer : writers) writer.join();
}

}  // namespace
}  // namespace oxu
