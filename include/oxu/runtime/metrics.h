// Metrics: what a host's code counts and measures, and the registry through which a scrape reads
// it.
//
//   registry->CreateMetric("http.requests", nullptr,
//                          [] { return std::make_unique<ValueMetric>("http.requests"); });
//   auto* requests = std::get<ValueMetric*>(registry->FindMetric("http.requests", nullptr));
//   requests->value.fetch_add(1);
//
// The registry owns the metrics; the host's code updates them, and the module only reads them.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <forward_list>
#include <functional>
#include <memory>
#include <shared_mutex>
#include <utility>
#include <variant>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/quantiles.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/fixed_string.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/typed_value.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

inline constexpr DirectClass CLSID_MetricsRegistry{0x6DD4FC44};

struct MetricLabel {
  fixed_string_t<31> name;
  types::any_t value;
  std::uint32_t type;  // what the value means
};

// The clock of all metrics, in nanoseconds.
inline std::int64_t MetricTime() {
  return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

struct Metric {
  explicit Metric(string_view_t name, vector_t<MetricLabel> labels = {})
      : name(name), labels(std::move(labels)) {}

  string_t name;
  vector_t<MetricLabel> labels;
};

// The six kinds follow. Values without a lock are changed atomically; a metric that has one is
// changed only while that is held.

struct TimedValueMetric : Metric {
  using Metric::Metric;

  std::int64_t creation_time = MetricTime();
  std::atomic<std::int64_t> value{0};
};

struct ValueMetric : Metric {
  using Metric::Metric;

  std::atomic<std::int64_t> value{0};
};

struct EntryListMetric : Metric {
  using Metric::Metric;

  struct Entry {
    std::uint64_t values[3];  // what they are is between the host's writers and its visitor
  };

  std::int64_t creation_time = MetricTime();
  mutable std::shared_mutex lock;
  vector_t<Entry> entries;
};

struct OpaqueMetric : Metric {
  using Metric::Metric;

  std::uint64_t data[4] = {};  // for the host's visitor alone
};

struct SummaryMetric : Metric {
  // The estimates cover up to `bucket_count` intervals.
  SummaryMetric(string_view_t name, vector_t<TargetQuantile> quantiles, std::size_t bucket_count,
                std::chrono::nanoseconds rotation_interval, vector_t<MetricLabel> labels = {})
      : Metric(name, std::move(labels)),
        quantiles(std::move(quantiles)),
        window(this->quantiles, bucket_count, MetricTime(), rotation_interval.count()) {}

  std::uint64_t count = 0;
  std::int64_t sum = 0;
  std::shared_mutex lock;
  const vector_t<TargetQuantile> quantiles;
  TimeWindowQuantiles window;
};

// Metrics that belong together and are read at one moment.
struct MetricGroup : Metric {
  using Metric::Metric;

  std::int64_t creation_time = MetricTime();
  std::shared_mutex lock;
  std::forward_list<SummaryMetric> summaries;
  std::forward_list<EntryListMetric> entry_lists;
  std::forward_list<ValueMetric> values;
  std::forward_list<TimedValueMetric> timed_values;
  std::forward_list<OpaqueMetric> opaques;
};

// A metric of any kind. The index is the number of its kind.
template <template <class> class Pointer>
using AnyMetric =
    std::variant<Pointer<TimedValueMetric>, Pointer<ValueMetric>, Pointer<EntryListMetric>,
                 Pointer<OpaqueMetric>, Pointer<SummaryMetric>, Pointer<MetricGroup>>;
template <class T>
using OwnedPointer = std::unique_ptr<T>;
using OwnedMetric = AnyMetric<OwnedPointer>;
using MetricRef = AnyMetric<std::add_pointer_t>;

// What a scrape hands out. Ages are whole seconds.

struct TimedValueSnapshot {
  const TimedValueMetric* metric;
  std::int64_t age;
  std::int64_t value;
};

struct ValueSnapshot {
  const ValueMetric* metric;
  std::int64_t value;
};

struct EntryListSnapshot {
  const EntryListMetric* metric;
  std::int64_t age;
  vector_t<EntryListMetric::Entry> entries;
};

struct SummarySnapshot {
  struct Quantile {
    double q;
    std::int64_t estimate;
  };

  const SummaryMetric* metric;
  std::uint64_t count;
  std::int64_t sum;
  vector_t<Quantile> quantiles;  // empty when there are no values
};

struct GroupSnapshot {
  const MetricGroup* metric;
  std::int64_t age;
  vector_t<SummarySnapshot> summaries;
  vector_t<EntryListSnapshot> entry_lists;
  vector_t<ValueSnapshot> values;
  vector_t<TimedValueSnapshot> timed_values;
  vector_t<const OpaqueMetric*> opaques;
};

// Each operation answers whether the scrape shall go on. None may create metrics.
struct IMetricVisitor {
  virtual bool VisitGroup(const GroupSnapshot& group) = 0;
  virtual bool VisitSummary(const SummarySnapshot& summary) = 0;
  virtual bool VisitOpaque(const OpaqueMetric& opaque) = 0;
  virtual bool VisitEntryList(const EntryListSnapshot& entry_list) = 0;
  virtual bool VisitValue(const ValueSnapshot& value) = 0;
  virtual bool VisitTimedValue(const TimedValueSnapshot& timed_value) = 0;

 protected:
  ~IMetricVisitor() = default;
};

// The values that a scrape ends with and that describe itself are metrics of this type.
struct ScrapeMetric : ValueMetric {
  ScrapeMetric(string_view_t name, std::uint32_t id) : ValueMetric(name), id(id) {}

  std::uint32_t id;
};

struct IMetricsRegistry : Interface<0x1D40F599> {
  using Handler = std::function<void(const MetricRef&)>;  // may be empty

  // Runs the collect callbacks, then hands every metric to the visitor, kind by kind.
  virtual result_t Collect(IMetricVisitor* visitor) = 0;

  // The callback runs at the beginning of each scrape. It must not register or unregister any.
  virtual std::int64_t RegisterCollectCallback(const std::function<void()>& callback) = 0;
  // When it returns, the callback doesn't run any more. An unknown id changes nothing.
  virtual void UnregisterCollectCallback(std::int64_t id) = 0;

  // Metrics are known by their names alone, whatever their kind. The handler is given a metric that
  // exists; else the creator makes it. Neither may use the registry. Raises exception when the
  // creator returns none.
  virtual void CreateMetric(string_view_t name, const Handler& handler,
                            const std::function<OwnedMetric()>& creator) = 0;
  // Raises exception when there is none of this name.
  virtual MetricRef FindMetric(string_view_t name, const Handler& handler) = 0;
};

}  // namespace oxu
