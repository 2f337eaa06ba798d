#pragma once

#include <pthread.h>

namespace oxu::platform {

// The one T of the process. It is never destroyed, for threads may use it while the process ends.
// A forked process begins with a new one: of the old one's threads it has none, and their locks
// would stay locked.
template <class T>
T& ProcessWide() {
  static T* instance = new T;
  static const int registered = pthread_atfork(nullptr, nullptr, [] { instance = new T; });
  (void)registered;
  return *instance;
}

}  // namespace oxu::platform
