// Background work that stays out of the user's way.
//
//   manager->EnableRestrictions();
//   threads->EnterScenario(nullptr, scope.Ref());  // this thread is served last, until
//   scope->Leave();                                // or until the restrictions are disabled
//
// The CPU priority is lowered only in a process that may raise it again (CAP_SYS_NICE or
// RLIMIT_NICE); the I/O priority always. A manager controls either threads or the process,
// whichever it is asked for first, and answers eInvalidState for the other. Any thread may call it.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/system_services/thread_performance.h>

namespace oxu {

inline constexpr FactoryClass CLSID_PerformanceManager{0xD8990A41};

// Restrictions hold while they have been enabled more often than disabled.
struct IPerformanceManager : Interface<0x6D6D3FD6> {
  virtual result_t EnableRestrictions() = 0;
  // The last one gives all threads their priorities back; frozen ones when their freeze ends.
  virtual result_t DisableRestrictions() = 0;
};

// 0 very low, 1 low, 2 normal, 3 high, 4 critical, which takes a privilege.
struct IProcessPerformanceControl : Interface<0x31D36727> {
  virtual result_t GetProcessIoPriority(std::uint32_t* priority) = 0;
  virtual result_t SetProcessIoPriority(std::uint32_t priority) = 0;
};

}  // namespace oxu
