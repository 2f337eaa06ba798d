// Reading a metric for a scrape.
#pragma once

#include <oxu/runtime/metrics.h>

namespace oxu {

// Each holds the metric's lock, when it has one, while it reads.
TimedValueSnapshot TakeSnapshot(const TimedValueMetric& metric);
ValueSnapshot TakeSnapshot(const ValueMetric& metric);
EntryListSnapshot TakeSnapshot(const EntryListMetric& metric);
SummarySnapshot TakeSnapshot(SummaryMetric& metric);  // forgets the values whose time is over
GroupSnapshot TakeSnapshot(MetricGroup& metric);

}  // namespace oxu
