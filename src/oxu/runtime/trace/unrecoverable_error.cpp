#include "oxu/runtime/trace/unrecoverable_error.h"

#include <cstdlib>

#include "platform/errors/unrecoverable_error.h"

namespace oxu {

void RaiseUnrecoverableError() {
  platform::SignalUnrecoverableError(0x42849FD0, "oxu::unrecoverable_error");
}

void AbortOnUnrecoverableError() {
  RaiseUnrecoverableError();
  std::abort();
}

}  // namespace oxu
