#include "system_services/performance_manager/performance_manager_impl.h"

#include <ios>

#include "oxu/runtime/sync/guards.h"

namespace oxu {

result_t PerformanceManagerImpl::EnableRestrictions() {
  const std::int32_t counter = ++counter_;
  Trace(tracer(), kTraceNotable) << kPerformanceTag
                                 << "Performance restrictions enabled: counter=" << counter;
  return sOk;
}

result_t PerformanceManagerImpl::DisableRestrictions() {
  const CriticalSectionGuard guard(disabling_);
  const std::int32_t counter = --counter_;
  Trace(tracer(), kTraceNotable) << kPerformanceTag << "Performance restrictions "
                                 << (counter > 0 ? "enabled" : "disabled")
                                 << ": counter=" << counter;
  if (counter != 0) return sOk;

  std::vector<Registered> swept;
  {
    const std::lock_guard list(list_mutex_);
    swept.swap(stays_);
  }
  for (const Registered& entry : swept) {
    if (const auto stay = entry.stay.lock()) stay->restrictions.Disable();
  }
  return sOk;
}

result_t PerformanceManagerImpl::EnterScenario(void*, IPerformanceScope** out) {
  *out = nullptr;
  if (!ChooseMode(ControlUnits::kThread)) return RefuseMode(ControlUnits::kThread);
  if (counter_ < 1) {
    Trace(tracer(), kTraceDanger) << kPerformanceTag
                                  << "Restrictions disabled: don't enter performance scenario";
    return sFalse;
  }
  return Guarded(tracer(), "perf\tCan't enter performance scenario", [&] {
    const auto stay = std::make_shared<ScenarioStay>(this, tracer());
    ObjectPtr<PerformanceScope> scope = Object<PerformanceScope>::New(stay);
    if (const result_t result = stay->restrictions.Apply(); Failed(result)) return result;
    ScopeGuard roll_back([&] { scope->Leave(); });
    {
      const std::lock_guard list(list_mutex_);
      stays_.push_back({&stay->restrictions, stay});
    }
    if (counter_ < 1) {
      Trace(tracer(), kTraceDanger)
          << kPerformanceTag << "Restrictions disabled: rollback performance scenario";
      return sFalse;
    }
    roll_back.Dismiss();
    *out = scope.relinquish();
    return sOk;
  });
}

result_t PerformanceManagerImpl::FreezeCurrentThread(IPerformanceRevertScope** out) {
  *out = nullptr;
  if (mode_ == ControlUnits::kProcess) return RefuseMode(ControlUnits::kThread);
  if (mode_ == ControlUnits::kUnknown) return eNotFound;  // no thread has ever entered

  if (const std::shared_ptr<ScenarioStay> stay = FindStayOfCallingThread()) {
    return Guarded(tracer(), kPerformanceTag, [&] {
      *out = Object<PerformanceScope>::New(stay).relinquish();
      stay->restrictions.Freeze();
    });
  }
  // A sweep may have taken the thread off the list and not yet reached it.
  const CriticalSectionGuard sweep_has_ended(disabling_);
  return eNotFound;
}

result_t PerformanceManagerImpl::GetProcessIoPriority(std::uint32_t* priority) {
  return CheckProcessIo("get", platform::GetProcessIoPriority(priority));
}

result_t PerformanceManagerImpl::SetProcessIoPriority(std::uint32_t priority) {
  if (!ChooseMode(ControlUnits::kProcess)) return RefuseMode(ControlUnits::kProcess);
  return Guarded(tracer(), kPerformanceTag,
                 [&] { return CheckProcessIo("set", platform::SetProcessIoPriority(priority)); });
}

result_t PerformanceManagerImpl::Unregister(const ThreadRestrictions* restrictions) {
  const std::lock_guard list(list_mutex_);
  std::erase_if(stays_,
                [&](const Registered& entry) { return entry.restrictions == restrictions; });
  return sOk;
}

bool PerformanceManagerImpl::ChooseMode(ControlUnits units) {
  ControlUnits mode = ControlUnits::kUnknown;
  return mode_.compare_exchange_strong(mode, units) || mode == units;
}

result_t PerformanceManagerImpl::RefuseMode(ControlUnits units, SourcePosition at) const {
  const char* const condition =
      units == ControlUnits::kThread
          ? "(detail::control_units::Unknown == mode) || (detail::control_units::Thread == mode)"
          : "(detail::control_units::Unknown == mode) || (detail::control_units::Process == mode)";
  Trace(tracer(), kTraceError) << CheckFailureLocation{at.file, at.line, condition, "bool"}
                               << "result = false";
  return eInvalidState;
}

std::shared_ptr<ScenarioStay> PerformanceManagerImpl::FindStayOfCallingThread() {
  const std::lock_guard list(list_mutex_);
  for (auto entry = stays_.rbegin(); entry != stays_.rend(); ++entry) {
    if (!entry->restrictions->IsOfCallingThread()) continue;
    if (std::shared_ptr<ScenarioStay> stay = entry->stay.lock()) return stay;
  }
  return nullptr;
}

result_t PerformanceManagerImpl::CheckProcessIo(const char* action, platform::Error error) const {
  if (error) {
    Trace(tracer(), kTraceError) << kPerformanceTag << "Failed to " << action
                                 << " process IO priority: " << std::hex << std::uint32_t{error};
  }
  return Win32ErrorToResult(error);
}

}  // namespace oxu
