// For what has to happen whether or not there is memory: a stop, and the end for which somebody
// waits.
#pragma once

#include <new>

#include "platform/threads/thread.h"

namespace oxu {

// Calls the function again until the system has given it its memory. So it must do nothing before
// it has that.
template <class Function>
void Insist(const Function& function) noexcept {
  for (;;) {
    try {
      return function();
    } catch (const std::bad_alloc&) {
      platform::SleepFor(1);
    }
  }
}

}  // namespace oxu
