// Ending an object's work before its last release.
#pragma once

#include <oxu/runtime/object.h>

namespace oxu {

struct IShutdown : Interface<0xFE614BF3> {
  // Refuses new work and returns when the object has none left and no thread of its own. Once is
  // enough: later calls answer at once.
  virtual result_t Shutdown() = 0;
};

}  // namespace oxu
