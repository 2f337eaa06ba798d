// A child process that works in the calling thread's stead, while that waits.
#pragma once

namespace oxu::platform {

// The child has the thread's memory and files, but a working folder and children of its own. The
// host doesn't see it: its end gives no signal, and who waits for just any child doesn't learn of
// it. Answers an errno when the system has no process to give.
int RunInStandIn(void (*work)(void*), void* argument);

}  // namespace oxu::platform
