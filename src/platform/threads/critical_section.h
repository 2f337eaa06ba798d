// The locks that everything is built with. All work with the standard guards.
#pragma once

#include <pthread.h>

#include <mutex>
#include <shared_mutex>

namespace oxu::platform {

// A thread that holds it may enter again, and leaves it as many times.
using CriticalSection = std::recursive_mutex;

// Shared by readers or held by one writer; never entered twice by one thread.
using SlimLock = std::shared_mutex;

// The same for readers who come without a break, between whom a writer would never find a gap:
// those who come after him wait until he has had his turn.
class FairSlimLock {
 public:
  FairSlimLock() = default;
  FairSlimLock(const FairSlimLock&) = delete;
  FairSlimLock& operator=(const FairSlimLock&) = delete;
  ~FairSlimLock() { pthread_rwlock_destroy(&lock_); }

  void lock() { pthread_rwlock_wrlock(&lock_); }
  bool try_lock() { return pthread_rwlock_trywrlock(&lock_) == 0; }
  void unlock() { pthread_rwlock_unlock(&lock_); }
  void lock_shared() { pthread_rwlock_rdlock(&lock_); }
  bool try_lock_shared() { return pthread_rwlock_tryrdlock(&lock_) == 0; }
  void unlock_shared() { pthread_rwlock_unlock(&lock_); }

 private:
  pthread_rwlock_t lock_ = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
};

}  // namespace oxu::platform
