// What kept threads waiting for a trace file. Nothing in the module reads it: it is for whoever
// looks into the memory of a process that was slow or hung.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>

namespace oxu {

// Times are ticks of 100 nanoseconds since 1601-01-01 UTC.
class WaitRecords {
 public:
  enum Kind { kForLock, kForSpace, kKinds };

  // On the thread that has waited. Only waits of a millisecond and more count.
  void Add(Kind kind, std::uint64_t begin, std::uint64_t end);

  enum class Phase : std::uint32_t { kWaiting, kIdle, kWriting, kFlushing };

  // On the thread that writes the file: what it does from now on. Each round begins with kWaiting.
  void Note(Phase phase, std::uint32_t bytes = 0);

 private:
  struct PhaseNote {
    std::uint64_t time;
    Phase phase;
    std::uint32_t bytes;
  };
  using Phases = std::array<PhaseNote, 78>;

  struct Wait {
    std::uint64_t begin;
    std::uint64_t end;
    std::uint32_t thread_id;
    std::int32_t cpu_priority;
    std::uint32_t io_priority;
    std::uint32_t memory_priority;
    Phases phases;  // of the writing thread, up to its next round
  };
  struct Waits {
    std::uint64_t total = 0;
    std::uint64_t count = 0;
    std::uint64_t longest = 0;
    std::size_t records = 0;
    std::array<Wait, 5> last_longest{};  // each was the longest so far
  };

  std::mutex mutex_;
  Waits waits_[kKinds];
  Wait* newest_ = nullptr;  // until it has its phases
  std::size_t notes_ = 0;
  Phases phases_{};
};

}  // namespace oxu
