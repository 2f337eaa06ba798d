// The process's limit for the size of files.
#pragma once

#include <signal.h>

namespace oxu::platform {

// While it lives, making a file longer than the limit is an error for this thread (kFileTooLarge),
// not a signal that ends the process.
class FileSizeSignalHeld {
 public:
  FileSizeSignalHeld();
  FileSizeSignalHeld(const FileSizeSignalHeld&) = delete;
  FileSizeSignalHeld& operator=(const FileSizeSignalHeld&) = delete;
  ~FileSizeSignalHeld();

 private:
  sigset_t former_;
};

}  // namespace oxu::platform
