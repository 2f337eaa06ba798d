#include "sqlite_loader/thread_io_priority_boost.h"

#include "oxu/runtime/sync/thread_priority.h"

namespace oxu::data_storage {
namespace {

constexpr std::uint32_t kNormalPriority = 2;

}  // namespace

ThreadIoPriorityBoost::ThreadIoPriorityBoost(IServiceLocator* locator) {
  ObjectPtr<IThreadPerformanceControl> control;
  if (Succeeded(GetInterface(locator, control))) control->FreezeCurrentThread(freeze_.Ref());
  former_priority_ = GetCurrentThreadIoPriority();
  if (former_priority_ < kNormalPriority) {
    SetThreadIoPriority(kNormalPriority);
  }
}

ThreadIoPriorityBoost::~ThreadIoPriorityBoost() {
  if (former_priority_ < kNormalPriority) {
    SetThreadIoPriority(former_priority_);
  }
  if (freeze_) freeze_->EndFreeze();
}

}  // namespace oxu::data_storage
