/*
 * Keeps services in a map under mutex_, but lets go of the lock before it calls or ends one.
 */
#include <oxu/host/service_locator.h>

namespace oxu::host {

void ServiceLocator::Set(iid_t id, std::uint32_t key, ObjectPtr<IObject> service) {
  std::lock_guard lock(mutex_);
  // The old service ends with the parameter, after the lock. A null one counts as missing in
  // GetInterface.
  services_[{id, key}].swap(service);
}

void ServiceLocator::Clear() {
  decltype(services_) gone;  // outlives the lock: a service's end may look for others
  std::lock_guard lock(mutex_);
  services_.swap(gone);
}

result_t ServiceLocator::GetInterface(iid_t id, std::uint32_t key, void** out) {
  *out = nullptr;
  ObjectPtr<IObject> service;
  {
    std::lock_guard lock(mutex_);
    const auto found = services_.find({id, key});
    if (found != services_.end()) service = found->second;
  }
  return service ? service->QueryInterface(id, out) : eNoInterface;
}

}  // namespace oxu::host
