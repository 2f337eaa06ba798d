#include "oxu/runtime/metrics/metrics_registry.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <type_traits>
#include <utility>

#include <oxu/runtime/get_interface.h>
#include <oxu/runtime/value/crc32.h>

#include "oxu/runtime/metrics/snapshot.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu {
namespace {

#define OXU_SCRAPE_METRIC(name) "oxu.telemetry.metrics_registry." name
constexpr char kCallbacksDuration[] = OXU_SCRAPE_METRIC("callbacks_exec_duration_milliseconds");
constexpr char kCallbacks[] = OXU_SCRAPE_METRIC("registered_callbacks");
constexpr char kCallbacksIdName[] = OXU_SCRAPE_METRIC("callbacks_count");
constexpr char kScrapeDuration[] = OXU_SCRAPE_METRIC("scrape_duration_milliseconds");
#undef OXU_SCRAPE_METRIC

bool Visit(IMetricVisitor& visitor, TimedValueMetric& metric) {
  return visitor.VisitTimedValue(TakeSnapshot(metric));
}
bool Visit(IMetricVisitor& visitor, ValueMetric& metric) {
  return visitor.VisitValue(TakeSnapshot(metric));
}
bool Visit(IMetricVisitor& visitor, EntryListMetric& metric) {
  return visitor.VisitEntryList(TakeSnapshot(metric));
}
bool Visit(IMetricVisitor& visitor, OpaqueMetric& metric) { return visitor.VisitOpaque(metric); }
bool Visit(IMetricVisitor& visitor, SummaryMetric& metric) {
  return visitor.VisitSummary(TakeSnapshot(metric));
}
bool Visit(IMetricVisitor& visitor, MetricGroup& metric) {
  return visitor.VisitGroup(TakeSnapshot(metric));
}

}  // namespace

result_t MetricsRegistry::Collect(IMetricVisitor* visitor) {
  if (!visitor) return eInvalidArgument;
  return Guarded(tracer_, "MetricsRegistry::Collect", [&] {
    ScrapeMetric callbacks_duration(kCallbacksDuration, Crc32Of(kCallbacksDuration));
    ScrapeMetric callbacks(kCallbacks, Crc32Of(kCallbacksIdName));
    ScrapeMetric scrape_duration(kScrapeDuration, Crc32Of(kScrapeDuration));

    const Stopwatch callbacks_watch;
    callbacks.value = RunCallbacks();
    callbacks_duration.value = callbacks_watch.ElapsedMilliseconds();

    const Stopwatch scrape_watch;
    {
      const std::shared_lock guard(metrics_lock_);
      if (!VisitAll(*visitor)) return;
    }
    scrape_duration.value = scrape_watch.ElapsedMilliseconds();

    for (ScrapeMetric* metric : {&callbacks_duration, &callbacks, &scrape_duration}) {
      if (!Visit(*visitor, *metric)) break;
    }
    Trace(tracer_, kTraceInfo) << "collect metrics finished: callbacks=" << callbacks.value.load()
                               << ", callbacksDuration=" << callbacks_duration.value.load()
                               << "ms, collectDuration=" << scrape_duration.value.load() << "ms";
  });
}

std::int64_t MetricsRegistry::RunCallbacks() {
  std::int64_t count = 0;
  const std::shared_lock guard(callbacks_lock_);
  for (const auto& callback : callbacks_) {
    if (!callback) continue;
    ++count;
    (void)Guarded(tracer_, nullptr, [&] { callback->run(); });
  }
  return count;
}

bool MetricsRegistry::VisitAll(IMetricVisitor& visitor) const {
  for (const auto& collection : metrics_) {
    for (const OwnedMetric& owned : collection) {
      if (!std::visit([&](const auto& metric) { return Visit(visitor, *metric); }, owned)) {
        return false;
      }
    }
  }
  return true;
}

std::int64_t MetricsRegistry::RegisterCollectCallback(const std::function<void()>& callback) {
  auto added = std::make_unique<Callback>(Callback{0, callback});
  std::int64_t id;
  {
    const std::unique_lock guard(callbacks_lock_);
    id = added->id = ++last_callback_id_;
    const auto free = std::find(callbacks_.begin(), callbacks_.end(), nullptr);
    if (free != callbacks_.end()) {
      *free = std::move(added);
    } else {
      callbacks_.push_back(std::move(added));
    }
  }
  Trace(tracer_, kTraceInfo) << "registered collect callback id=" << id;
  return id;
}

void MetricsRegistry::UnregisterCollectCallback(std::int64_t id) {
  std::unique_ptr<Callback> removed;  // ends outside the lock, for it may hold anything
  {
    const std::unique_lock guard(callbacks_lock_);
    const auto found =
        std::find_if(callbacks_.begin(), callbacks_.end(),
                     [&](const auto& callback) { return callback && callback->id == id; });
    if (found != callbacks_.end()) removed = std::move(*found);
  }
  Trace(tracer_, kTraceInfo) << "unregistered collect callback id=" << id;
}

std::optional<MetricRef> MetricsRegistry::Find(string_view_t name) const {
  for (const auto& collection : metrics_) {
    for (const OwnedMetric& owned : collection) {
      const MetricRef metric =
          std::visit([](const auto& pointer) { return MetricRef(pointer.get()); }, owned);
      if (std::visit([&](const Metric* known) { return known->name == name; }, metric)) {
        return metric;
      }
    }
  }
  return std::nullopt;
}

void MetricsRegistry::CreateMetric(string_view_t name, const Handler& handler,
                                   const std::function<OwnedMetric()>& creator) {
  const std::unique_lock guard(metrics_lock_);
  if (const auto existing = Find(name)) {
    if (handler) handler(*existing);
    return;
  }
  if (!creator) return;
  Trace(tracer_, kTraceInfo) << "creating new metrics: name='" << name << "'";
  OwnedMetric metric = creator();
  if (!std::visit([](const auto& pointer) { return pointer != nullptr; }, metric)) {
    throw exception("Create metric callback returned nullptr");
  }
  auto& collection = metrics_[metric.index()];
  collection.push_back(std::move(metric));
}

MetricRef MetricsRegistry::FindMetric(string_view_t name, const Handler& handler) {
  const std::shared_lock guard(metrics_lock_);
  const auto metric = Find(name);
  if (!metric) throw exception("Metric not found");
  if (handler) handler(*metric);
  return *metric;
}

IObject* CreateMetricsRegistry(const ConstructionContext& context) {
  return Object<MetricsRegistry>::New(GetTracer(context)).relinquish();
}

}  // namespace oxu
