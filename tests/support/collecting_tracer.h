// A tracer that keeps its lines.
#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/tracer.h>

namespace oxu {

// Lines above the given level get no buffer and so never reach the list.
class CollectingTracer : public Implements<ITracer, ILevelReference> {
 public:
  explicit CollectingTracer(std::uint32_t level = kTraceAny) : level_(level) {}

  result_t GetBuffer(std::uint32_t level, TraceBuffer* line, std::uint32_t size) override;
  result_t Commit(char* buffer, std::uint32_t length) override;
  // The pointer is valid as long as the tracer. The level is const, so it can be read without the
  // lock.
  const std::uint32_t* GetLevel() override { return &level_; }

  struct Line {
    std::uint32_t level;
    std::string text;
  };
  // A copy, so that it can be searched while other threads go on tracing.
  std::vector<Line> lines() const;
  bool Contains(std::string_view text) const;
  void Clear();

  // Prints every line to standard error as it arrives.
  void Echo(bool on) { echo_ = on; }

 private:
  const std::uint32_t level_;
  std::atomic<bool> echo_{false};
  // Guards lines_ alone, also in the const readers.
  mutable std::mutex mutex_;
  std::vector<Line> lines_;
};

}  // namespace oxu
