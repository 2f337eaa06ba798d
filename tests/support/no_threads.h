// While it lives, the system refuses to start threads.
#pragma once

#include <pthread.h>

#include <cstddef>

namespace oxu {

// Sets the default stack size for new threads to 2 to the power of 60 bytes, which no system can
// map, so pthread_create with default attributes fails. The destructor puts the saved defaults
// back.
class NoThreads {
 public:
  NoThreads() {
    pthread_getattr_default_np(&former_);
    pthread_attr_t impossible;
    pthread_attr_init(&impossible);
    pthread_attr_setstacksize(&impossible, std::size_t{1} << 60);
    pthread_setattr_default_np(&impossible);
    pthread_attr_destroy(&impossible);
  }
  NoThreads(const NoThreads&) = delete;
  NoThreads& operator=(const NoThreads&) = delete;
  ~NoThreads() {
    pthread_setattr_default_np(&former_);
    pthread_attr_destroy(&former_);
  }

 private:
  pthread_attr_t former_;
};

}  // namespace oxu
