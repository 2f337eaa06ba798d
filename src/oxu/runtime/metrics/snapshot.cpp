/*
 * Copies metrics into snapshots that point back to the metric they came from. A group's snapshot
 * is built from the snapshots of its members, all taken under the group's lock. Lists and
 * summaries take their own lock inside it.
 */
#include "oxu/runtime/metrics/snapshot.h"

#include <mutex>

namespace oxu {
namespace {

std::int64_t AgeSince(std::int64_t creation_time) {
  // Integer division drops the remainder: a difference of 2'999'999'999 gives 2.
  return (MetricTime() - creation_time) / 1'000'000'000;
}

template <class Metrics, class Snapshots>
void TakeSnapshots(Metrics& metrics, Snapshots& snapshots) {
  for (auto& metric : metrics) snapshots.push_back(TakeSnapshot(metric));
}

}  // namespace

TimedValueSnapshot TakeSnapshot(const TimedValueMetric& metric) {
  return {&metric, AgeSince(metric.creation_time), metric.value.load()};
}

ValueSnapshot TakeSnapshot(const ValueMetric& metric) { return {&metric, metric.value.load()}; }

EntryListSnapshot TakeSnapshot(const EntryListMetric& metric) {
  const std::int64_t age = AgeSince(metric.creation_time);
  const std::unique_lock guard(metric.lock);
  return {&metric, age, metric.entries};
}

SummarySnapshot TakeSnapshot(SummaryMetric& metric) {
  const std::unique_lock guard(metric.lock);
  // Count and sum are copied before the window turns, so an empty bucket still reports them, with
  // no quantiles.
  SummarySnapshot snapshot{&metric, metric.count, metric.sum, {}};
  CkmsQuantiles& bucket = metric.window.Rotate(MetricTime());
  bucket.InsertBatch();
  bucket.Compress();
  if (bucket.samples.empty()) return snapshot;
  for (const TargetQuantile& target : metric.quantiles) {
    snapshot.quantiles.push_back({target.q, bucket.Get(target.q)});
  }
  return snapshot;
}

GroupSnapshot TakeSnapshot(MetricGroup& metric) {
  const std::unique_lock guard(metric.lock);
  GroupSnapshot snapshot{&metric, AgeSince(metric.creation_time), {}, {}, {}, {}, {}};
  // Opaque metrics are only pointed to, so their contents are not read here.
  for (const OpaqueMetric& opaque : metric.opaques) snapshot.opaques.push_back(&opaque);
  TakeSnapshots(metric.timed_values, snapshot.timed_values);
  TakeSnapshots(metric.values, snapshot.values);
  TakeSnapshots(metric.entry_lists, snapshot.entry_lists);
  TakeSnapshots(metric.summaries, snapshot.summaries);
  return snapshot;
}

}  // namespace oxu
