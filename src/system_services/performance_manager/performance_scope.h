// A caller's hold on the restrictions of a thread.
#pragma once

#include <memory>
#include <utility>

#include <oxu/runtime/implements.h>
#include <oxu/system_services/thread_performance.h>

#include "system_services/performance_manager/thread_restrictions.h"

namespace oxu {

struct IPerformanceScopeRegistry : Interface<0xE5D895C5> {
  // Nothing happens for restrictions that aren't registered.
  virtual result_t Unregister(const ThreadRestrictions* restrictions) = 0;
};

// One stay in a scenario: registered for as long as any scope holds it.
struct ScenarioStay {
  ScenarioStay(IPerformanceScopeRegistry* registry, ITracer* tracer)
      : registry(registry), restrictions(tracer) {}
  ~ScenarioStay() { Unregister(); }

  void Unregister() { registry->Unregister(&restrictions); }

  const ObjectPtr<IPerformanceScopeRegistry> registry;
  ThreadRestrictions restrictions;
};

class PerformanceScope : public Implements<IPerformanceScope, IPerformanceRevertScope> {
 public:
  explicit PerformanceScope(std::shared_ptr<ScenarioStay> stay) : stay_(std::move(stay)) {}

  result_t Reserved() override { return eNotImplemented; }
  result_t Leave() override {
    stay_->Unregister();
    return stay_->restrictions.Leave();
  }

  result_t EndFreeze() override { return stay_->restrictions.EndFreeze(); }

 private:
  const std::shared_ptr<ScenarioStay> stay_;
};

}  // namespace oxu
