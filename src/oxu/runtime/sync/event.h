// An event for owners that report in result codes. Before Create every operation answers
// eInvalidHandle. One owner creates it; any thread may set, reset and await it.
#pragma once

#include <cstdint>
#include <memory>
#include <new>

#include <oxu/runtime/result.h>

#include "platform/threads/event.h"

namespace oxu {

class Event {
 public:
  // An automatic event is reset by the one wait that it lets pass. It begins unset, in place of the
  // former one.
  result_t Create(bool auto_reset) {
    try {
      event_ = std::make_shared<platform::Event>(auto_reset ? platform::Event::kAutoReset
                                                            : platform::Event::kManualReset);
      return sOk;
    } catch (const std::bad_alloc&) {
      event_.reset();
      return eOutOfMemory;
    }
  }

  result_t Set() {
    if (!event_) return eInvalidHandle;
    event_->Set();
    return sOk;
  }

  result_t Reset() {
    if (!event_) return eInvalidHandle;
    event_->Reset();
    return sOk;
  }

  // sFalse when the time was up.
  result_t Wait(std::uint32_t milliseconds = platform::kForever) {
    if (!event_) return eInvalidHandle;
    return event_->Wait(milliseconds) ? sOk : sFalse;
  }

  // For waits on several things at once. Null before Create.
  const std::shared_ptr<platform::Event>& get() const { return event_; }

 private:
  std::shared_ptr<platform::Event> event_;
};

}  // namespace oxu
