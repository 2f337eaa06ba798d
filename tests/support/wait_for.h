// Waiting for a condition that nobody signals.
#pragma once

#include <chrono>
#include <cstdint>
#include <fstream>
#include <string>
#include <thread>

#include <gtest/gtest.h>

namespace oxu {

// Long enough for a busy machine; only a failing test waits it out.
inline constexpr std::chrono::seconds kPatience{60};

// When the condition has not come about in time, fails the test at the caller's line and answers
// false.
template <class Condition>
bool WaitFor(Condition condition, const char* file = __builtin_FILE(),
             int line = __builtin_LINE()) {
  const auto deadline = std::chrono::steady_clock::now() + kPatience;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) {
      ADD_FAILURE_AT(file, line) << "Waited in vain";
      return false;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

// Until the system says that a thread of this process sleeps: it waits for a lock or an event.
inline void WaitUntilAsleep(std::uint32_t thread_id) {
  WaitFor([thread_id] {
    std::ifstream file("/proc/self/task/" + std::to_string(thread_id) + "/stat");
    std::string line;
    std::getline(file, line);
    const std::size_t name_end = line.rfind(')');
    return name_end != std::string::npos && line.compare(name_end, 3, ") S") == 0;
  });
}

}  // namespace oxu
