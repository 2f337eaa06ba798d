// For how long the system has been running.
#pragma once

#include <ctime>

#include <oxu/runtime/implements.h>
#include <oxu/system_services/memory_monitor.h>

namespace oxu::host {

class SystemUptime : public Implements<ISystemUptime> {
 public:
  result_t GetTimeSinceStart(std::uint64_t* time) override {
    timespec uptime;
    if (clock_gettime(CLOCK_BOOTTIME, &uptime) != 0) return eUnspecified;
    *time = static_cast<std::uint64_t>(uptime.tv_sec) * 10'000'000 + uptime.tv_nsec / 100;
    return sOk;
  }

  // The system keeps no such time. A host that hears of its waking provides a service of its own.
  result_t GetTimeSinceResume(std::uint64_t* time) override {
    *time = 0;
    return sOk;
  }
};

}  // namespace oxu::host
