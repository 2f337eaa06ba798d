#include "platform/machine/process_meter.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <string>

#include "platform/files/whole_file.h"
#include "platform/process/clock.h"

namespace oxu::platform {
namespace {

class OwnMeter final : public ProcessMeter {
 public:
  std::uint64_t Milliseconds() override { return UptimeTicks() / (kTicksPerSecond / 1000); }

  std::uint32_t ProcessorCount() override {
    return static_cast<std::uint32_t>(std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L));
  }

  Error GetProcessorTime(std::uint64_t* ticks) override {
    timespec time;
    if (clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time) != 0) return LastError().number();
    *ticks = time.tv_sec * kTicksPerSecond + time.tv_nsec / 100;
    return kNoError;
  }

  Error GetResidentSize(std::uint64_t* bytes) override {
    std::string sizes;
    if (const Error error = ReadWholeFile(u"/proc/self/statm", &sizes)) return error;
    std::uint64_t pages;
    if (std::sscanf(sizes.c_str(), "%*u %" SCNu64, &pages) != 1) return kInvalidData;
    *bytes = pages * sysconf(_SC_PAGESIZE);
    return kNoError;
  }

  Error Trim() override {
    malloc_trim(0);
    std::ifstream mappings("/proc/self/maps");
    if (!mappings) return kFileNotFound;
    // The advice changes no contents, so it does no harm where a mapping has changed meanwhile.
    for (std::string line; std::getline(mappings, line);) {
      std::uintptr_t first, last;
      char rights[5] = {};
      if (std::sscanf(line.c_str(), "%" SCNxPTR "-%" SCNxPTR " %4s", &first, &last, rights) == 3 &&
          rights[1] == 'w' && rights[3] == 'p') {
        madvise(reinterpret_cast<void*>(first), last - first, MADV_PAGEOUT);
      }
    }
    return kNoError;
  }

  void FlushModifiedPages() override { sync(); }
};

}  // namespace

ProcessMeter& OwnProcessMeter() {
  static constinit OwnMeter meter;
  return meter;
}

}  // namespace oxu::platform
