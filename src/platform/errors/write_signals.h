// The signals that end a process for what it writes.
#pragma once

#include <signal.h>

namespace oxu::platform {

// While it lives, these are errors for this thread, not signals that end the process: making a file
// longer than the process's limit for the size of files (kFileTooLarge), and writing to a pipe that
// nobody reads any more (kBrokenPipe).
class WriteSignalsHeld {
 public:
  WriteSignalsHeld();
  WriteSignalsHeld(const WriteSignalsHeld&) = delete;
  WriteSignalsHeld& operator=(const WriteSignalsHeld&) = delete;
  ~WriteSignalsHeld();

 private:
  sigset_t former_;
};

}  // namespace oxu::platform
