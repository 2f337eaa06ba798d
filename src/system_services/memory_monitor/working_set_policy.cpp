#include "system_services/memory_monitor/working_set_policy.h"

#include <algorithm>
#include <utility>

namespace oxu {
namespace {

constexpr std::uint64_t kActivityThreshold = 1;  // percent
constexpr std::uint64_t kDetailsPeriod = 60'000;
// A process that needs a trim again so soon needs a higher limit.
constexpr std::uint64_t kRaiseWindow = 300'000;
constexpr std::uint64_t kLoweringPause = 600'000;
constexpr std::uint64_t kRaiseGranularity = 0x100000;
constexpr std::uint64_t kLoweringGranularity = 0x80000;

// Keeps the time since which a condition has held.
void Track(std::uint64_t& since, bool holds, std::uint64_t now) {
  if (!holds) {
    since = 0;
  } else if (since == 0) {
    since = now;
  }
}

}  // namespace

void WorkingSetPolicy::Statistics::Add(std::uint64_t value) {
  current = value;
  minimum = count == 0 ? value : std::min(minimum, value);
  maximum = std::max(maximum, value);
  sum += static_cast<double>(value);
  average = static_cast<std::uint64_t>(sum / static_cast<double>(++count));
}

void WorkingSetPolicy::Judge(const ProcessSample& sample, const MemoryMonitorSettings& settings,
                             Process& process) {
  Learn(sample);
  if (last_details_ == 0 || Since(last_details_) >= kDetailsPeriod) TraceDetails(sample);

  const std::uint64_t old_limit = limit_.current;
  const bool over_limit = sample.size > old_limit;
  Track(over_limit_since_, over_limit, now_);
  const std::uint64_t undisturbed = std::min(Since(last_trim_), Since(idle_since_));
  const bool too_large =
      over_limit && std::min(undisturbed, Since(over_limit_since_)) >= settings.conditionTime &&
      process.HasSettled();
  if (!over_limit) LowerLimit();
  if (too_large) RaiseLimit();

  if (too_large || undisturbed >= settings.idleTrimTime) {
    Trace(tracer_, kTraceInfo) << kMemoryMonitorTag
                               << "WS trimming is needed; current size: " << sample.size
                               << ", limit: " << old_limit << ", idle time: " << Since(idle_since_);
    process.Trim();
    base_.current = 0;  // the next sample tells the new one
  }
  if (limit_.current != old_limit) {
    Trace(tracer_, kTraceInfo) << kMemoryMonitorTag << "Adjusting WS limit: " << old_limit << " -> "
                               << limit_.current;
  }
}

void WorkingSetPolicy::Learn(const ProcessSample& sample) {
  now_ = sample.time;
  size_.Add(sample.size);
  if (base_.current == 0) {
    base_.Add(sample.size);
    Trace(tracer_, kTraceInfo) << kMemoryMonitorTag << "Updated WS base: " << base_.current;
  }
  if (limit_.current == 0) {
    limit_.Add(base_.average);
    Trace(tracer_, kTraceInfo) << kMemoryMonitorTag << "Updated WS limit: " << limit_.current;
  } else {
    limit_.Add(limit_.current);
  }
  Track(idle_since_, sample.cpu_percent <= kActivityThreshold, now_);
}

void WorkingSetPolicy::TraceDetails(const ProcessSample& sample) {
  Trace(tracer_, kTraceDebug) << kMemoryMonitorTag << "Activity = " << sample.cpu_percent
                              << ", idle time = " << Since(idle_since_);
  for (const auto& [name, figures] :
       {std::pair{"size", &size_}, std::pair{"base", &base_}, std::pair{"limit", &limit_}}) {
    Trace(tracer_, kTraceDebug) << kMemoryMonitorTag << "WS " << name << ": " << figures->current
                                << " (" << figures->average << ", " << figures->minimum << ", "
                                << figures->maximum << ")";
  }
  last_details_ = now_;
}

void WorkingSetPolicy::LowerLimit() {
  if (Since(last_trim_) < kLoweringPause) return;
  if (last_lowering_ != 0 && Since(last_lowering_) < kLoweringPause) return;
  const std::uint64_t step = Step(limit_.current - size_.current, kLoweringGranularity);
  if (step == 0) return;
  limit_.current -= std::min(step, limit_.current);
  last_lowering_ = now_;
}

void WorkingSetPolicy::RaiseLimit() {
  if (Since(last_trim_) >= kRaiseWindow) return;
  limit_.current += Step(size_.current - limit_.current, kRaiseGranularity);
}

// Half the way, rounded up; a way counts as no longer than the average base.
std::uint64_t WorkingSetPolicy::Step(std::uint64_t gap, std::uint64_t granularity) const {
  return (std::min(gap, base_.average) / 2 + granularity - 1) / granularity * granularity;
}

std::uint64_t WorkingSetPolicy::Since(std::uint64_t time) const {
  return time == 0 || time > now_ ? 0 : now_ - time;
}

}  // namespace oxu
