// The means to stop a drive operation between its steps.
#pragma once

#include <atomic>

#include <oxu/system_services/drives/system_drive_information.h>

#include "oxu/runtime/object/object.h"

namespace oxu::drives {

// How the module knows its own cancellation objects from a stranger's, which can tell it nothing.
struct ICancelledState : Interface<0x5D1C7A42> {
  virtual bool IsCancelled() = 0;
};

class SystemDriveCancellation
    : public ObjectBase,
      public ImplementsNulling<ISystemDriveCancellation, ICancelledState> {
 public:
  explicit SystemDriveCancellation(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t Cancel() override {
    cancelled_ = true;
    return sOk;
  }
  bool IsCancelled() override { return cancelled_; }

 private:
  std::atomic<bool> cancelled_{false};
};

inline bool IsCancelled(ISystemDriveCancellation* cancellation) {
  ObjectPtr<ICancelledState> state;
  return cancellation && Succeeded(QueryInterface(cancellation, state)) && state->IsCancelled();
}

}  // namespace oxu::drives
