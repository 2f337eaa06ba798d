#include "sqlite_loader/thread_io_priority_boost.h"

#include "oxu/runtime/sync/thread_priority.h"
#include "oxu/runtime/time/clock.h"
#include "platform/machine/priorities.h"

namespace data_storage {
namespace {

using namespace oxu;

constexpr std::uint32_t kNormalPriority = 2;

// Asking the locator and the system adds a quarter to a small read. So where the thread was in no
// scenario and there was nothing to raise, that is taken to hold for the next millisecond.
struct Unrestricted {
  static constexpr std::uint64_t kTicks = platform::kTicksPerSecond / 1000;
  const IServiceLocator* locator;
  std::uint64_t until;
};
constinit thread_local Unrestricted unrestricted{};

// A low priority of the whole process, as a service's unit gives it, is nobody's to raise: that
// holds up no other thread, and the same unit may end a process that tries.
bool IsLowerThanProcess(std::uint32_t priority) {
  std::uint32_t of_process;
  return platform::GetProcessIoPriority(&of_process) == platform::kNoError && priority < of_process;
}

}  // namespace

ThreadIoPriorityBoost::ThreadIoPriorityBoost(IServiceLocator* locator)
    : former_priority_(kNormalPriority) {
  const std::uint64_t now = GetPerformanceCounter();
  if (unrestricted.locator == locator && now < unrestricted.until) return;

  ObjectPtr<IThreadPerformanceControl> control;
  if (Succeeded(GetInterface(locator, control))) control->FreezeCurrentThread(freeze_.Ref());
  const std::uint32_t priority = GetCurrentThreadIoPriority();
  if (priority < kNormalPriority && (freeze_ || IsLowerThanProcess(priority))) {
    former_priority_ = priority;
    SetThreadIoPriority(kNormalPriority);
  } else if (!freeze_) {
    unrestricted = {locator, now + Unrestricted::kTicks};
  }
}

ThreadIoPriorityBoost::~ThreadIoPriorityBoost() {
  if (former_priority_ < kNormalPriority) {
    SetThreadIoPriority(former_priority_);
  }
  if (freeze_) freeze_->EndFreeze();
}

}  // namespace data_storage
