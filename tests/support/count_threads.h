// How many threads of this process are running.
#pragma once

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

// The kernel still lists a thread for a moment after it was joined, but marks it as exiting.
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
