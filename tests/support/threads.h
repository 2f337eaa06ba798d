// The threads of this process.
#pragma once

#include <pthread.h>

#include <cstddef>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

namespace oxu {

// How many are running. The kernel still lists a thread for a moment after it was joined, but marks
// it as exiting.
inline int CountThreads() {
  // The thread sanitizer begins a thread of its own with the program's first.
  [[maybe_unused]] static const bool has_begun = (std::thread([] {}).join(), true);
  constexpr unsigned kExiting = 4;
  int count = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string status;
    if (!std::getline(std::ifstream(thread.path() / "stat"), status)) continue;  // gone by now
    unsigned flags = 0;
    std::sscanf(status.c_str() + status.rfind(')'), ") %*c %*d %*d %*d %*d %*d %u", &flags);
    count += !(flags & kExiting);
  }
  return count;
}

// While it lives, the system refuses to start any.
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
