// The lock for what every trace line reads and hardly anything changes. Threads that hold it shared
// do so in memory of their own and don't slow each other down; whoever wants it alone waits for all
// of them, and keeps them from coming back before. Works with std::shared_lock and std::lock_guard.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <mutex>

#include "platform/threads/critical_section.h"

namespace oxu {

class LineLock {
 public:
  void lock_shared() {
    // Without this, threads that write without a break would never all be away at once.
    if (taken_.load(std::memory_order_relaxed)) {
      const std::lock_guard wait(alone_);
    }
    Own().lock.lock_shared();
  }
  void unlock_shared() { Own().lock.unlock_shared(); }

  void lock() {
    alone_.lock();
    taken_ = true;
    for (Part& part : parts_) part.lock.lock();
  }
  void unlock() {
    for (Part& part : parts_) part.lock.unlock();
    taken_ = false;
    alone_.unlock();
  }

 private:
  // Far enough apart that no two locks share a cache line, wherever the object begins.
  struct Part {
    platform::SlimLock lock;
    char distance[128 - sizeof(platform::SlimLock)];
  };

  // Always the same one on a thread.
  Part& Own() {
    static constinit std::atomic<std::size_t> threads{0};
    static constinit thread_local std::size_t number = 0;
    if (number == 0) number = ++threads;
    return parts_[number % parts_.size()];
  }

  std::array<Part, 16> parts_;
  std::mutex alone_;  // held with all parts
  std::atomic<bool> taken_{false};
};

}  // namespace oxu
