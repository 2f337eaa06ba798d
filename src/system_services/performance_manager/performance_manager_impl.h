// Switches the restrictions of all threads that are in a scenario.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include <oxu/system_services/performance_manager.h>

#include "oxu/runtime/object/object.h"
#include "system_services/performance_manager/performance_scope.h"

namespace oxu {

class PerformanceManagerImpl
    : public ObjectBase,
      public Implements<IPerformanceManager, IThreadPerformanceControl, IProcessPerformanceControl,
                        IPerformanceScopeRegistry> {
 public:
  explicit PerformanceManagerImpl(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t EnableRestrictions() override;
  result_t DisableRestrictions() override;

  IObject* Reserved1(void*, void*) override { return nullptr; }
  result_t EnterScenario(void* unused, IPerformanceScope** out) override;
  IObject* Reserved2(void*, void*) override { return nullptr; }
  result_t FreezeCurrentThread(IPerformanceRevertScope** out) override;

  result_t GetProcessIoPriority(std::uint32_t* priority) override;
  result_t SetProcessIoPriority(std::uint32_t priority) override;

  result_t Unregister(const ThreadRestrictions* restrictions) override;

 private:
  enum class ControlUnits { kUnknown, kThread, kProcess };

  struct Registered {
    const ThreadRestrictions* restrictions;  // alive while it is in the list
    std::weak_ptr<ScenarioStay> stay;
  };

  // Whether the manager controls these units; if it controls none yet, from now on.
  bool ChooseMode(ControlUnits units);
  result_t RefuseMode(ControlUnits units, SourcePosition at = SourcePosition::Here()) const;

  std::shared_ptr<ScenarioStay> FindStayOfCallingThread();
  result_t CheckProcessIo(const char* action, platform::Error error) const;

  std::atomic<std::int32_t> counter_{0};
  std::atomic<ControlUnits> mode_{ControlUnits::kUnknown};

  // Held from the lowering of the counter to the end of the sweep that may follow.
  platform::CriticalSection disabling_;

  std::mutex list_mutex_;          // nothing is called or destroyed under it
  std::vector<Registered> stays_;  // in the order of entering
};

}  // namespace oxu
