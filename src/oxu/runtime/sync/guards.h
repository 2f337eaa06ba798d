// What holds for the rest of a scope: a lock, the absence of one, a clean-up that is due at its
// end.
#pragma once

#include <mutex>
#include <utility>

#include "platform/threads/critical_section.h"

namespace oxu {

using CriticalSectionGuard = std::lock_guard<platform::CriticalSection>;

// Leaves a critical section, entered once by this thread, to call out without it.
class CriticalSectionUnlocker {
 public:
  explicit CriticalSectionUnlocker(platform::CriticalSection& section) : section_(section) {
    section_.unlock();
  }
  CriticalSectionUnlocker(const CriticalSectionUnlocker&) = delete;
  CriticalSectionUnlocker& operator=(const CriticalSectionUnlocker&) = delete;
  ~CriticalSectionUnlocker() { section_.lock(); }

 private:
  platform::CriticalSection& section_;
};

// Calls a function, which must not raise, at the end of the scope.
//
//   ScopeGuard remove([&] { Remove(entry); });
//   Publish(entry);
//   remove.Dismiss();
template <class Function>
class [[nodiscard]] ScopeGuard {
 public:
  explicit ScopeGuard(Function function) : function_(std::move(function)) {}
  ScopeGuard(const ScopeGuard&) = delete;
  ScopeGuard& operator=(const ScopeGuard&) = delete;
  ~ScopeGuard() {
    if (!dismissed_) function_();
  }

  void Dismiss() { dismissed_ = true; }

 private:
  Function function_;
  bool dismissed_ = false;
};

}  // namespace oxu
