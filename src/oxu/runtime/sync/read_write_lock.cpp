#include "oxu/runtime/sync/read_write_lock.h"

#include <utility>

#include <oxu/runtime/exception.h>

namespace oxu {

result_t ReadWriteLock::Init() {
  const std::lock_guard guard(mutex_);
  initialized_ = true;
  return sOk;
}

void ReadWriteLock::RequireInit() const {
  if (!initialized_) {
    throw ResultCodeException(eInvalidHandle);
  }
}

// Whoever waits is handed the lock: when its semaphore lets it pass, the counts say already that it
// is inside, and nothing is tested again.

void ReadWriteLock::LockShared() {
  {
    const std::lock_guard guard(mutex_);
    if (state_ >= 0 && waiting_writers_ == 0) {
      ++state_;
      return;
    }
    RequireInit();
    ++waiting_readers_;
  }
  readers_.Wait();
}

void ReadWriteLock::Lock() {
  {
    const std::lock_guard guard(mutex_);
    if (state_ == 0) {
      state_ = -1;
      return;
    }
    RequireInit();
    ++waiting_writers_;
  }
  writers_.Wait();
}

void ReadWriteLock::Unlock() {
  platform::Semaphore* next = nullptr;
  std::int32_t released = 0;
  {
    const std::lock_guard guard(mutex_);
    state_ = state_ > 0 ? state_ - 1 : 0;
    if (state_ != 0) return;
    if (waiting_writers_ > 0) {
      --waiting_writers_;
      state_ = -1;
      next = &writers_;
      released = 1;
    } else if (waiting_readers_ > 0) {
      state_ = released = std::exchange(waiting_readers_, 0);
      next = &readers_;
    }
  }
  if (next) (void)next->Release(static_cast<std::uint32_t>(released));
}

}  // namespace oxu
