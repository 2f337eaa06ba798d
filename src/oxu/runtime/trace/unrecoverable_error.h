// The end of a component that can't continue.
#pragma once

namespace oxu {

// Reports the error to the process-wide hook of "platform/errors/unrecoverable_error.h". Returns
// when the hook lets execution continue; by default the process ends here.
void RaiseUnrecoverableError();

// The same, but ends the process in any case.
[[noreturn]] void AbortOnUnrecoverableError();

}  // namespace oxu
