// What the channels with a level limit have in common.
#pragma once

#include <atomic>
#include <cstdint>

#include <oxu/runtime/implements.h>
#include <oxu/tracing/trace_channel.h>

namespace oxu {

class LevelLimit {
 public:
  void Set(std::uint32_t level) { level_.store(level, std::memory_order_relaxed); }
  std::uint32_t Get() const { return level_.load(std::memory_order_relaxed); }
  bool Admits(const TraceChannelRecord& record) const { return record.level <= Get(); }

 private:
  std::atomic<std::uint32_t> level_{kTraceAny};
};

// Base of a channel that offers ITraceChannelLevel, ITraceChannel and `More`.
template <class... More>
class LevelChannel : public Implements<ITraceChannelLevel, ITraceChannel, More...> {
 public:
  result_t SetLevel(std::uint32_t level) final {
    limit_.Set(level);
    return sOk;
  }
  std::uint32_t GetLevel() final { return limit_.Get(); }

  result_t Write(const TraceChannelRecord* record) final {
    return limit_.Admits(*record) ? WriteLine(*record) : sFalse;
  }

 protected:
  ~LevelChannel() = default;

  // Called for the lines within the limit only, by many threads at once.
  virtual result_t WriteLine(const TraceChannelRecord& record) = 0;

 private:
  LevelLimit limit_;
};

// What ends a line in files and for debuggers.
inline constexpr std::string_view kLineEnd = "\r\n";

}  // namespace oxu
