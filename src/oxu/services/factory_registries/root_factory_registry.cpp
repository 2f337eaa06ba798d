#include "oxu/services/factory_registries/root_factory_registry.h"

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/boundary.h"

namespace oxu {

result_t RootFactoryRegistry::QueryInterface(iid_t id, void** out) {
  if (id != IObject::Id && id != Id) return eNoInterface;
  *out = static_cast<IFactoryRegistry*>(this);
  return sOk;
}

result_t RootFactoryRegistry::Init(IServiceLocator*) { return lock_.Init(); }

result_t RootFactoryRegistry::Register(clsid_t id, IObjectFactory* factory) {
  return Guarded([&] {
    if (!factory || id == 0) ThrowCheckFailed();
    const ExclusiveLockGuard guard(lock_);
    return factories_.try_emplace(id, factory).second ? sOk : eAlreadyExists;
  });
}

result_t RootFactoryRegistry::Unregister(clsid_t id) {
  return Guarded([&] {
    if (id == 0) ThrowCheckFailed();
    Factories::node_type removed;  // outlives the lock
    const ExclusiveLockGuard guard(lock_);
    removed = factories_.extract(id);
    return removed.empty() ? eNotFound : sOk;
  });
}

result_t RootFactoryRegistry::GetFactory(clsid_t id, IObjectFactory** out) {
  return Guarded([&] {
    if (!out || id == 0) ThrowCheckFailed();
    const SharedLockGuard guard(lock_);
    const auto found = factories_.find(id);
    if (found == factories_.end()) return eNotFound;
    *out = ObjectPtr(found->second).relinquish();
    return sOk;
  });
}

void RootFactoryRegistry::Shutdown() {
  Factories released;  // outlives the lock
  const ExclusiveLockGuard guard(lock_);
  released.swap(factories_);
}

}  // namespace oxu
