#include "host/service_locator.h"

namespace host {

void ServiceLocator::Set(oxu::iid_t id, std::uint32_t key, oxu::ObjectPtr<oxu::IObject> service) {
  std::lock_guard lock(mutex_);
  services_[{id, key}].swap(service);
}

oxu::result_t ServiceLocator::GetInterface(oxu::iid_t id, std::uint32_t key, void** out) {
  *out = nullptr;
  oxu::ObjectPtr<oxu::IObject> service;
  {
    std::lock_guard lock(mutex_);
    const auto found = services_.find({id, key});
    if (found != services_.end()) service = found->second;
  }
  return service ? service->QueryInterface(id, out) : oxu::eNoInterface;
}

Services::Services()
    : allocator(oxu::MakeObject<CountingAllocator>()),
      tracer(oxu::MakeObject<CollectingTracer>()),
      environment(oxu::MakeObject<Environment>()),
      flags(oxu::MakeObject<FeatureFlags>()),
      locator(oxu::MakeObject<ServiceLocator>()) {
  locator->Set<oxu::IAllocator>(allocator);
  locator->Set<oxu::ITracer>(tracer);
  locator->Set<oxu::IEnvironment>(environment);
  locator->Set<oxu::IFeatureFlags>(flags);
}

}  // namespace host
