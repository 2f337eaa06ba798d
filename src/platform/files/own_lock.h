// Share modes that end with the process that opened the file.
#pragma once

#include "platform/files/file.h"

namespace oxu::platform {

// A forked process inherits open files and with them their share modes, which then last until both
// processes have ended. Not so those of a file that has an OwnLock: a child has that file open too,
// but keeps nobody out.
class OwnLock {
 public:
  OwnLock() = default;
  OwnLock(const OwnLock&) = delete;
  OwnLock& operator=(const OwnLock&) = delete;
  ~OwnLock() { End(); }

  void Begin(const File& file);
  // Before the file is closed.
  void End();

 private:
  static void OnForkInChild();

  int descriptor_ = -1;
  OwnLock* next_ = nullptr;
};

}  // namespace oxu::platform
