// A lock that many readers or one writer hold. Writers go first: a reader that comes while one
// waits stands behind it, so readers can starve where writers keep coming.
//
// Not reentrant: a thread that acquires it again while it holds it, even shared, may wait for ever.
// So call nothing unknown while you hold it.
#pragma once

#include <cstdint>
#include <mutex>

#include <oxu/runtime/result.h>

#include "platform/threads/semaphore.h"

namespace oxu {

class ReadWriteLock {
 public:
  // Once, before the first use. Without it an acquire that would have to wait raises
  // ResultCodeException instead.
  result_t Init();

  void LockShared();
  void Lock();
  void Unlock();  // ends either kind of hold

 private:
  void RequireInit() const;

  std::mutex mutex_;  // guards the counts; never held while a thread waits
  bool initialized_ = false;
  std::int32_t waiting_readers_ = 0;
  std::int32_t waiting_writers_ = 0;
  std::int32_t state_ = 0;  // the number of readers inside; -1 when a writer is
  platform::Semaphore readers_;
  platform::Semaphore writers_;
};

class SharedLockGuard {
 public:
  explicit SharedLockGuard(ReadWriteLock& lock) : lock_(lock) { lock_.LockShared(); }
  SharedLockGuard(const SharedLockGuard&) = delete;
  SharedLockGuard& operator=(const SharedLockGuard&) = delete;
  ~SharedLockGuard() { lock_.Unlock(); }

 private:
  ReadWriteLock& lock_;
};

class ExclusiveLockGuard {
 public:
  explicit ExclusiveLockGuard(ReadWriteLock& lock) : lock_(lock) { lock_.Lock(); }
  ExclusiveLockGuard(const ExclusiveLockGuard&) = delete;
  ExclusiveLockGuard& operator=(const ExclusiveLockGuard&) = delete;
  ~ExclusiveLockGuard() { lock_.Unlock(); }

 private:
  ReadWriteLock& lock_;
};

}  // namespace oxu
