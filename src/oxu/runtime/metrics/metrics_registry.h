// The metrics of one host and what runs before they are read.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/metrics.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

#include "platform/threads/critical_section.h"

namespace oxu {

class MetricsRegistry : public Implements<IMetricsRegistry> {
 public:
  explicit MetricsRegistry(ObjectPtr<ITracer> tracer) : tracer_(std::move(tracer)) {}

  result_t Collect(IMetricVisitor* visitor) override;
  std::int64_t RegisterCollectCallback(const std::function<void()>& callback) override;
  void UnregisterCollectCallback(std::int64_t id) override;
  void CreateMetric(string_view_t name, const Handler& handler,
                    const std::function<OwnedMetric()>& creator) override;
  MetricRef FindMetric(string_view_t name, const Handler& handler) override;

 private:
  struct Callback {
    std::int64_t id;  // never used again
    std::function<void()> run;
  };

  // These need their lock.
  std::optional<MetricRef> Find(string_view_t name) const;
  bool VisitAll(IMetricVisitor& visitor) const;
  std::int64_t RunCallbacks();

  const ObjectPtr<ITracer> tracer_;

  platform::SlimLock metrics_lock_;
  std::array<std::vector<OwnedMetric>, std::variant_size_v<OwnedMetric>> metrics_;  // by kind

  platform::SlimLock callbacks_lock_;
  std::vector<std::unique_ptr<Callback>> callbacks_;  // emptied slots are used again
  std::int64_t last_callback_id_ = 0;
};

// For the module's table of classes.
IObject* CreateMetricsRegistry(const ConstructionContext& context);

}  // namespace oxu
