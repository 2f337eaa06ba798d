// Translation of errno, for the sources of this folder only.
#pragma once

#include <cerrno>

#include "platform/errors/error.h"

namespace oxu::platform {

Error TranslateErrno(int native);

// For a failed operation on a path: tells a missing file from a missing folder.
Error TranslatePathErrno(int native, const char* path);

// Repeats a system call that a signal interrupted.
template <class Call>
auto RetryInterrupted(Call call) {
  auto result = call();
  while (result == -1 && errno == EINTR) result = call();
  return result;
}

}  // namespace oxu::platform
