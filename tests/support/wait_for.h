// Waiting for a condition that nobody signals.
#pragma once

#include <cstdint>
#include <fstream>
#include <string>

#include "platform/threads/thread.h"

namespace oxu {

template <class Condition>
void WaitFor(Condition condition) {
  while (!condition()) platform::SleepFor(1);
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
