// Ending the operations of the system drive information early.
#pragma once

#include <oxu/runtime/object.h>

namespace oxu {

struct ISystemDriveCancellation : Interface<0xBB80B917> {
  // For every operation that was or will be given this object. From any thread.
  virtual result_t Cancel() = 0;
};

}  // namespace oxu
