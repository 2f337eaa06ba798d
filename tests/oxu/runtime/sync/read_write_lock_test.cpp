/*
 * Tests who gets into a lock for many readers or one writer, and when. Holder threads take the
 * lock and keep it until told to leave, so a test can line them up and look at each release.
 * Waiting writers go ahead of waiting readers, whichever came first. Before Init the lock works as
 * long as nobody has to wait, and raises an exception otherwise.
 */
#include "oxu/runtime/sync/read_write_lock.h"

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <oxu/runtime/exception.h>

#include "platform/threads/event.h"
#include "platform/threads/thread.h"
#include "support/wait_for.h"

namespace oxu {
namespace {

// A thread that acquires the lock, says so, and gives it up when told.
class Holder {
 public:
  Holder(ReadWriteLock& lock, bool shared)
      : thread_([this, &lock, shared] {
          id_ = platform::CurrentThreadId();
          shared ? lock.LockShared() : lock.Lock();
          inside_ = true;
          go_on_.Wait();
          lock.Unlock();
        }) {
    // AwaitBlocked needs the id to watch the thread; 0 means that it has not started yet.
    WaitFor([this] { return id_ != 0; });
  }
  ~Holder() { Leave(); }

  void AwaitBlocked() {
    // The thread also sleeps in go_on_.Wait(), once it has the lock. Since inside_ is set before
    // that, the check below tells the two apart.
    WaitUntilAsleep(id_);
    EXPECT_FALSE(inside_);
  }
  void AwaitInside() {
    WaitFor([this] { return inside_.load(); });
  }
  bool inside() const { return inside_; }
  void Leave() {
    go_on_.Set();
    // A test may call Leave before the destructor does so again.
    if (thread_.joinable()) thread_.join();
  }

 private:
  std::atomic<std::uint32_t> id_ = 0;
  std::atomic<bool> inside_ = false;
  platform::Event go_on_{platform::Event::kManualReset};
  // Declared last, because the thread uses the other members as soon as it starts.
  std::thread thread_;
};

TEST(ReadWriteLock, NewReaderStandsBehindAWaitingWriter) {
  ReadWriteLock lock;
  ASSERT_EQ(lock.Init(), sOk);
  Holder first(lock, true), second(lock, true);
  first.AwaitInside();
  second.AwaitInside();
  Holder writer(lock, false);
  writer.AwaitBlocked();
  // The lock is held by readers alone, yet this one must wait, or a steady flow of readers could
  // keep the writer out for good.
  Holder reader(lock, true);
  reader.AwaitBlocked();

  first.Leave();
  EXPECT_FALSE(writer.inside());
  second.Leave();
  writer.AwaitInside();
  EXPECT_FALSE(reader.inside());
  writer.Leave();
  reader.AwaitInside();
}

TEST(ReadWriteLock, WritersGoOneByOneThenAllReadersAtOnce) {
  ReadWriteLock lock;
  lock.Init();
  auto holder = std::make_unique<Holder>(lock, false);
  holder->AwaitInside();
  std::vector<std::unique_ptr<Holder>> readers;
  for (int i = 0; i < 3; ++i) readers.push_back(std::make_unique<Holder>(lock, true));
  Holder writers[] = {{lock, false}, {lock, false}};
  for (auto& reader : readers) reader->AwaitBlocked();
  for (auto& writer : writers) writer.AwaitBlocked();

  holder->Leave();
  WaitFor([&] { return writers[0].inside() || writers[1].inside(); });
  // Which writer wins is left open. Both lines see the same answer, since the winner stays inside
  // until told to leave and keeps the other out.
  Holder& first = writers[writers[0].inside() ? 0 : 1];
  Holder& second = writers[writers[0].inside() ? 1 : 0];
  second.AwaitBlocked();
  first.Leave();
  second.AwaitInside();
  for (auto& reader : readers) EXPECT_FALSE(reader->inside());
  second.Leave();
  for (auto& reader : readers) reader->AwaitInside();
}

TEST(ReadWriteLock, RaisesInsteadOfWaitingBeforeInit) {
  ReadWriteLock lock;
  // Needs no Init, because nobody is in the way.
  lock.LockShared();
  try {
    // Would have to wait for the reader above, and without Init there is nothing to wait on.
    lock.Lock();
    FAIL();
  } catch (const ResultCodeException& e) {
    EXPECT_EQ(e.GetResultCode(), eInvalidHandle);
  }
  lock.LockShared();  // no writer is left waiting
  lock.Unlock();
  lock.Unlock();
  const ExclusiveLockGuard guard(lock);
  EXPECT_THROW(lock.LockShared(), ResultCodeException);
}

TEST(ReadWriteLock, ExcludesUnderContention) {
  ReadWriteLock lock;
  lock.Init();
  int first = 0;
  int second = 0;
  constexpr int kWriters = 3;
  constexpr int kTurns = 5'000;
  std::vector<std::thread> threads;
  for (int i = 0; i < kWriters; ++i) {
    threads.emplace_back([&] {
      for (int turn = 0; turn < kTurns; ++turn) {
        const ExclusiveLockGuard guard(lock);
        ++first;
        ++second;
      }
    });
    threads.emplace_back([&] {
      for (int turn = 0; turn < kTurns; ++turn) {
        const SharedLockGuard guard(lock);
        // Both counters are plain integers that change under the exclusive lock. A reader let in
        // between the two increments would see them differ, and a lost increment would show in the
        // total of 3 * 5,000 = 15,000.
        EXPECT_EQ(first, second);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(first, kWriters * kTurns);
}

}  // namespace
}  // namespace oxu
