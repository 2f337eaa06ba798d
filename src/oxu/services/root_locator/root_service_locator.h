// The service locator of <oxu/services/root_locator.h>.
#pragma once

#include <atomic>
#include <initializer_list>

#include <oxu/services/root_locator.h>

#include "oxu/runtime/object/factory.h"
#include "oxu/services/factory_registries/root_factory_registry.h"
#include "oxu/services/root_locator/service_providers.h"
#include "oxu/services/root_locator/service_table.h"

namespace oxu {

class RootServiceLocator : public ImplementsNulling<IServiceLocator, IShutdown> {
 public:
  // `parent` may be null.
  explicit RootServiceLocator(IServiceLocator* parent) : parent_(parent) {}

  // Once, before anything else. When it fails, Shutdown is still due.
  result_t Init();

  // Calls whatever it calls without a lock.
  result_t GetInterface(iid_t id, std::uint32_t key, void** out) override;

  result_t Shutdown() override;

 private:
  struct BuiltInService;
  class TimerAttempt;
  enum class State { kOpen, kShuttingDown, kServicesClosed, kShutDown };
  enum class TimerState { kNone, kMade, kFailed };

  static const BuiltInService kBuiltInServices[];
  static const BuiltInService kTimer;

  void FindAllocatorAndTracer();
  ObjectPtr<IObject> CreateCoreService(clsid_t id, std::initializer_list<iid_t> interfaces);
  void StartBuiltInServices();
  void ConstructThreadPool();
  void CloseBuiltInServices();
  result_t CreateServiceInstance(const BuiltInService& service, bool register_factory);
  result_t EnsureTimerService();

  const ObjectPtr<IServiceLocator> parent_;
  std::atomic<State> state_{State::kOpen};
  std::atomic<TimerState> timer_state_{TimerState::kNone};

  ObjectPtr<IAllocator> allocator_;
  ServiceTable core_services_;  // answered whatever the key is, and until the last of them are gone
  ServiceTable built_in_services_;
  RootFactoryRegistry factories_;
  ServiceProviders providers_{static_cast<IServiceLocator&>(*this)};
  ServiceTable open_services_;
};

// A Dispatcher. The factory's objects take the locator that it is given, or none, as their parent.
result_t GetRootServiceLocatorFactory(IServiceLocator* locator, clsid_t id, IObjectFactory** out);

}  // namespace oxu
