#include "oxu/services/scheduler/scheduler_facade.h"

#include <oxu/runtime/exception.h>

namespace oxu::scheduler {

SchedulerFacade::SchedulerFacade(IServiceLocator* locator)
    : ObjectBase(locator), impl_(std::make_shared<SchedulerImpl>(locator)) {
  ThrowIfFailed(impl_->Load());
}

result_t SchedulerFacade::Shutdown() {
  if ((calls_.fetch_or(kClosed) & kClosed) != 0) return sFalse;
  for (std::uint32_t calls = calls_; calls != kClosed; calls = calls_) calls_.wait(calls);
  impl_->FinalRelease();
  impl_.reset();
  return sOk;
}

}  // namespace oxu::scheduler
