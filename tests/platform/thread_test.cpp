#include "platform/threads/thread.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "platform/threads/event.h"

namespace oxu::platform {
namespace {

TEST(Thread, RunsAndDestroysItsProcedureOnce) {
  const auto witness = std::make_shared<int>();
  std::uint32_t id = 0;
  Thread thread;
  ASSERT_EQ(thread.Start([witness, &id] { id = CurrentThreadId(); }), kNoError);
  const std::uint32_t told = thread.id();
  EXPECT_TRUE(thread.Join());
  EXPECT_EQ(witness.use_count(), 1);
  EXPECT_EQ(id, told);
  EXPECT_NE(id, CurrentThreadId());
  EXPECT_FALSE(thread.held());
  EXPECT_EQ(thread.id(), 0u);
}

TEST(Thread, JoinGivesUpInTime) {
  Event go(Event::kManualReset);
  Thread thread;
  ASSERT_EQ(thread.Start([&] { go.Wait(); }), kNoError);
  EXPECT_FALSE(thread.Join(10));
  EXPECT_TRUE(thread.held());
  go.Set();
  EXPECT_TRUE(thread.Join());
}

TEST(Thread, EndOutlivesTheHolder) {
  Event go(Event::kManualReset);
  std::shared_ptr<Waitable> end;
  {
    Thread thread;
    ASSERT_EQ(thread.Start([&] { go.Wait(); }), kNoError);
    end = thread.end();
  }
  EXPECT_FALSE(end->Wait(0));
  go.Set();
  EXPECT_TRUE(end->Wait());
  EXPECT_TRUE(end->Wait());
}

TEST(Thread, NeverWaitsForItself) {
  Event assigned(Event::kManualReset);
  Thread thread;
  ASSERT_EQ(thread.Start([&] {
    assigned.Wait();
    EXPECT_TRUE(thread.Join());
  }),
            kNoError);
  const auto end = thread.end();
  assigned.Set();
  EXPECT_TRUE(end->Wait());
}

TEST(Thread, LeavesTheSignalsOfTheProcessToTheHost) {
  sigset_t mask;
  Thread thread;
  ASSERT_EQ(thread.Start([&] { pthread_sigmask(SIG_BLOCK, nullptr, &mask); }), kNoError);
  thread.Join();
  EXPECT_TRUE(sigismember(&mask, SIGTERM));
  EXPECT_FALSE(sigismember(&mask, SIGSEGV));
  pthread_sigmask(SIG_BLOCK, nullptr, &mask);
  EXPECT_FALSE(sigismember(&mask, SIGTERM));
}

TEST(Thread, AProcessThatItForksTakesSignals) {
  int status = 0;
  Thread thread;
  const auto fork_and_end = [&] {
    const pid_t child = fork();
    if (child == 0) {
      raise(SIGTERM);
      _exit(0);
    }
    waitpid(child, &status, 0);
  };
  ASSERT_EQ(thread.Start(fork_and_end), kNoError);
  thread.Join();
  EXPECT_TRUE(WIFSIGNALED(status));
}

TEST(Thread, NameIsCutBetweenCharacters) {
  constexpr struct {
    std::string_view given;
    std::string_view kept;
  } kCases[] = {
      {"dns", "dns"},
      {"0123456789abcdef", "0123456789abcde"},
      {"0123456789abcd\u00E9", "0123456789abcd"},
  };
  const std::string former = CurrentThreadName();
  for (const auto& [given, kept] : kCases) {
    SetCurrentThreadName(given);
    EXPECT_EQ(CurrentThreadName(), kept);
  }
  SetCurrentThreadName(former);
}

TEST(Thread, IdIsRightInAForkedProcess) {
  EXPECT_EQ(CurrentThreadId(), static_cast<std::uint32_t>(gettid()));
  const pid_t child = fork();
  if (child == 0) _exit(CurrentThreadId() == static_cast<std::uint32_t>(gettid()) ? 0 : 1);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace oxu::platform
