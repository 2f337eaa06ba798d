// Something to wait for, held by those who wait: an event, the end of a thread, a descriptor. It
// lives as long as its last holder.
#pragma once

#include <memory>
#include <utility>

#include <oxu/runtime/result.h>

#include "platform/threads/waitable.h"

namespace oxu {

class ScopedHandle {
 public:
  ScopedHandle() = default;
  explicit ScopedHandle(std::shared_ptr<platform::Waitable> handle) : handle_(std::move(handle)) {}

  // Closing nothing succeeds too.
  result_t Close() {
    handle_.reset();
    return sOk;
  }

  // Waits without a time limit.
  result_t Wait() const {
    if (!handle_) return eInvalidHandle;
    handle_->Wait();
    return sOk;
  }

  const std::shared_ptr<platform::Waitable>& get() const { return handle_; }

 private:
  std::shared_ptr<platform::Waitable> handle_;
};

}  // namespace oxu
