/*
 * Checks the text put in front of trace lines and the channels that format, split, print or keep
 * them. Record builds one fixed record, so the expected texts can be written out in full, and
 * CollectingChannel stands at the end of a chain to show what arrives there. Tests that need
 * another state of the process, or could lose it, fork a child, which leaves with _exit and hands
 * its finding back as the exit status.
 */
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <iostream>
#include <sstream>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <oxu/runtime/value/datetime.h>

#include "collecting_channel.h"
#include "oxu/tracing/trace_channel/console_channel.h"
#include "oxu/tracing/trace_channel/debug_output_channel.h"
#include "oxu/tracing/trace_channel/format_prefix.h"
#include "oxu/tracing/trace_channel/formatting_channel.h"
#include "oxu/tracing/trace_channel/memory_ring_channel.h"
#include "oxu/tracing/trace_channel/splitter_channel.h"
#include "platform/process/computer_name.h"

namespace oxu {
namespace {

using testing::ElementsAre;

// The record borrows message, so the caller's text has to outlive it. The component ends after
// "cache" though more characters follow in memory, which catches a formatter that reads on instead
// of using the view's length.
TraceChannelRecord Record(std::string_view message, std::uint32_t level = kTraceInfo) {
  TraceChannelRecord record;
  record.message = record.line = message;
  record.level = level;
  record.thread_id = 0x1A2C;
  record.process_id = 4660;
  record.extra = 17;
  record.component = std::string_view("cache, with more behind").substr(0, 5);
  record.time = datetime::JoinTime({2024, 1, 0, 5, 9, 7, 3, 42})->ticks;
  return record;
}

TEST(FormatPrefixTest, FillsInFormats) {
  const struct {
    const char* format;
    std::string text;
  } cases[] = {
      {"%X\t%I\t%p\t", "09:07:03.042\t0x1a2c\tINF\t"},
      {"%Y-%m-%d", "2024-01-05"},
      {"%H %M %S %i", "09 07 03 042"},
      {"%P %D [%C]", "4660 17 [cache]"},
      {"%q%", "%q%"},
      {"100%%", "100%"},
      {R"(\t\n\"\\\x\)", "\t\n\"\\\\x\\"},
      {"%N", platform::ComputerName()},
      {"", ""},
  };
  for (const auto& [format, text] : cases) {
    EXPECT_EQ(std::string_view(TraceFormatPrefix(format, Record(""))), text) << format;
  }
}

// The text holds at most 1023 characters and a zero. Digits go in as a whole pair or not at all:
// after 1015 characters "09:07:03" fills it exactly, after 1021 only "09" fits, and after 1022
// nothing is added.
TEST(FormatPrefixTest, LongTextIsCut) {
  constexpr struct {
    std::size_t before;  // characters in front of the time
    std::size_t size;
  } kCases[] = {
      {2000, 1022},                // single characters leave some room
      {1000, 1012}, {1015, 1023},  // "09:07:03"
      {1021, 1023},                // "09"
      {1022, 1022},
  };
  for (const auto& [before, size] : kCases) {
    const std::string format = std::string(before, 'x') + "%X";
    const TracePrefix prefix = TraceFormatPrefix(format, Record(""));
    EXPECT_EQ(std::string_view(prefix).size(), size) << before;
    // Reads one place behind the view, where the closing zero must stand even if the text was cut.
    EXPECT_EQ(std::string_view(prefix).data()[size], 0);
  }
}

TEST(FormatPrefixTest, LevelsHaveNames) {
  constexpr struct {
    std::uint32_t level;
    std::string_view name;
  } kCases[] = {{0, "NON"},   {199, "ALW"},  {300, "ERR"},  {750, "INF"},
                {900, "PRN"}, {1050, "ANY"}, {1100, "UNK"}, {0xFFFFFFFF, "UNK"}};
  for (const auto& [level, name] : kCases) EXPECT_EQ(TraceLevelName(level), name);
}

// Without a next channel the answer is sFalse; with one, its answer comes back, here eLocked. The
// first collected line shows the default format, and SetFormat acts from the following line on.
TEST(FormattingChannelTest, PutsPrefixInFrontAndPassesOn) {
  const auto formatting = MakeObject<FormattingChannel>();
  const TraceChannelRecord record = Record("text");
  EXPECT_EQ(formatting->Write(&record), sFalse);

  const auto next = MakeObject<CollectingChannel>(eLocked);
  formatting->SetNext(next.get());
  EXPECT_EQ(formatting->Write(&record), eLocked);
  formatting->SetFormat("%p: ");
  formatting->Write(&record);
  EXPECT_THAT(next->lines, ElementsAre("09:07:03.042\t0x1a2c\tINF\ttext", "INF: text"));

  string_t format;
  ObjectPtr<ITraceChannel> held;
  EXPECT_EQ(formatting->GetFormat(&format), sOk);
  EXPECT_EQ(formatting->GetNext(held.Ref()), sOk);
  EXPECT_EQ(format, "%p: ");
  EXPECT_EQ(held, next);
}

// A channel added twice gets each line twice, and one RemoveChannel takes out both entries: twice
// ends with 2 + 0 lines, once with 1 + 1. The eLocked of one channel neither stops the others nor
// reaches the caller.
TEST(SplitterChannelTest, PassesEachLineToAllChannels) {
  const auto splitter = MakeObject<SplitterChannel>();
  const auto twice = MakeObject<CollectingChannel>(eLocked);
  const auto once = MakeObject<CollectingChannel>();
  for (ITraceChannel* channel : {twice.get(), once.get(), twice.get()}) {
    EXPECT_EQ(splitter->AddChannel(channel), sOk);
  }
  const TraceChannelRecord record = Record("line");
  EXPECT_EQ(splitter->Write(&record), sOk);
  EXPECT_EQ(splitter->RemoveChannel(twice.get()), sOk);
  EXPECT_EQ(splitter->RemoveChannel(twice.get()), eNotFound);
  EXPECT_EQ(splitter->Write(&record), sOk);
  EXPECT_EQ(twice->lines.size(), 2u);
  EXPECT_EQ(once->lines.size(), 2u);
}

TEST(ConsoleChannelTest, WritesToStandardOutput) {
  const auto console = MakeObject<ConsoleChannel>();
  console->SetLevel(kTraceInfo);
  std::ostringstream output;
  std::streambuf* const former = std::cout.rdbuf(output.rdbuf());
  const TraceChannelRecord line = Record("line");
  const TraceChannelRecord detail = Record("detail", kTraceInfo + 1);
  EXPECT_EQ(console->Write(&line), sOk);
  EXPECT_EQ(console->Write(&detail), sFalse);
  // A failed stream costs one line, which is answered with an error. The state must not stick, so
  // the next Write succeeds.
  std::cout.setstate(std::ios::failbit);
  EXPECT_EQ(console->Write(&line), eUnspecified);
  EXPECT_EQ(console->Write(&line), sOk);
  // The standard stream needs its own buffer back before output is destroyed.
  std::cout.rdbuf(former);
  EXPECT_EQ(output.str(), "line\nline\n");
}

TEST(ConsoleChannelTest, OutputThatNobodyReadsIsAnError) {
  const auto console = MakeObject<ConsoleChannel>();
  const TraceChannelRecord record = Record("line");
  const pid_t child = fork();
  if (child == 0) {
    int ends[2];
    if (pipe(ends) != 0) _exit(1);
    dup2(ends[1], STDOUT_FILENO);
    // With the only reading end closed, a write raises SIGPIPE, which by default ends the process.
    // Write has to answer with an error instead; a child ended by the signal would leave a status
    // other than 0.
    close(ends[0]);
    _exit(console->Write(&record) == eUnspecified ? 0 : 2);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(ConsoleChannelTest, AForkedProcessDoesNotWaitForALineOfItsParent) {
  struct Output : std::stringbuf {
    // Runs in the middle of the parent's Write, so the child starts with a copy of any lock held
    // there. Should its own Write wait for that lock, the alarm ends the child and the status
    // isn't 0.
    int sync() override {
      child = fork();
      if (child != 0) return 0;
      alarm(10);
      // Without a buffer of its own the child would come back into this function and fork again.
      std::cout.rdbuf(&childs);
      _exit(MakeObject<ConsoleChannel>()->Write(&line));
    }
    const TraceChannelRecord line = Record("line");
    std::stringbuf childs;
    pid_t child = -1;
  } output;
  std::streambuf* const former = std::cout.rdbuf(&output);
  MakeObject<ConsoleChannel>()->Write(&output.line);
  std::cout.rdbuf(former);
  int status = -1;
  EXPECT_EQ(waitpid(output.child, &status, 0), output.child);
  EXPECT_EQ(status, 0);
}

TEST(DebugOutputChannelTest, WritesForDebuggersOnly) {
  const auto channel = MakeObject<DebugOutputChannel>();
  const TraceChannelRecord record = Record("line");
  for (const bool debugged : {false, true}) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
      // Makes the parent the tracer of this child, so the test itself plays the debugger.
      if (debugged) ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
      dup2(ends[1], STDERR_FILENO);
      _exit(channel->Write(&record));
    }
    // The parent's writing end has to go first, or read would wait forever after a child that
    // writes nothing.
    close(ends[1]);
    char output[100];
    const ssize_t size = read(ends[0], output, sizeof output);
    close(ends[0]);
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(std::string_view(output, size), debugged ? "line\r\n" : "");
  }
}

TEST(MemoryRingChannelTest, KeepsTheLastLines) {
  const auto ring = MakeObject<MemoryRingChannel>(16);
  for (const char* text : {"first", "second", "third"}) {
    const TraceChannelRecord record = Record(text);
    EXPECT_EQ(ring->Write(&record), sOk);
  }
  // "first\r\n" and "second\r\n" take 7 + 8 = 15 of the 16 places. The t of "third" fills the last
  // one and "hird\r\n" starts over at the front, which leaves the old \n at index 6.
  EXPECT_EQ(ring->ring(), "hird\r\n\nsecond\r\nt");
}

TEST(MemoryRingChannelTest, TakesLinesFromManyThreadsAndLongOnes) {
  const auto ring = MakeObject<MemoryRingChannel>(1024);
  std::vector<std::thread> writers;
  for (int i = 0; i < 4; ++i) {
    // The texts have 10, 1510, 3010 and 4510 characters, so three are longer than the ring. Each
    // thread owns the text its record borrows.
    writers.emplace_back([&, text = std::string(1500 * i + 10, static_cast<char>('a' + i))] {
      const TraceChannelRecord record = Record(text);
      for (int count = 0; count < 100; ++count) ring->Write(&record);
    });
  }
  for (std::thread& writer : writers) writer.join();
  EXPECT_EQ(ring->ring().find('\0'), std::string_view::npos);
  EXPECT_EQ(MakeObject<MemoryRingChannel>(1000)->ring().size(), 1u << 20);
}

}  // namespace
}  // namespace oxu
