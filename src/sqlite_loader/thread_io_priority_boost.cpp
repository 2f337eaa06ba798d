#include "sqlite_loader/thread_io_priority_boost.h"

#include "oxu/runtime/sync/thread_priority.h"
#include "oxu/runtime/time/clock.h"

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

}  // namespace

ThreadIoPriorityBoost::ThreadIoPriorityBoost(IServiceLocator* locator)
    : former_priority_(kNormalPriority) {
  const std::uint64_t now = GetPerformanceCounter();
  if (unrestricted.locator == locator && now < unrestricted.until) return;

  ObjectPtr<IThreadPerformanceControl> control;
  if (Succeeded(GetInterface(locator, control))) control->FreezeCurrentThread(freeze_.Ref());
  former_priority_ = GetCurrentThreadIoPriority();
  if (former_priority_ < kNormalPriority) {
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
