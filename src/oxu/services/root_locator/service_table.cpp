#include "oxu/services/root_locator/service_table.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/boundary.h"

namespace oxu {

result_t ServiceTable::RegisterService(clsid_t id, range_t<const iid_t*> interfaces,
                                       IObject* instance) {
  return Guarded([&] {
    if (!instance) ThrowCheckFailed();
    Services added;
    for (const iid_t interface : interfaces) added.try_emplace({interface, id}, instance);

    const std::lock_guard guard(lock_);
    if (closed_) return eInvalidState;
    if (FindClass(id) != services_.end()) return eAlreadyDone;
    services_.merge(added);
    return sOk;
  });
}

result_t ServiceTable::UnregisterService(clsid_t id) {
  Services removed;  // outlives the lock
  const std::lock_guard guard(lock_);
  for (auto found = FindClass(id); found != services_.end(); found = FindClass(id)) {
    removed.insert(services_.extract(found));
  }
  return removed.empty() ? sFalse : sOk;
}

result_t ServiceTable::GetInterface(iid_t id, std::uint32_t key, void** out) {
  if (key == 0 && Succeeded(QueryInterface(id, out))) return sOk;
  return Find(id, key, out);
}

result_t ServiceTable::Find(iid_t id, std::uint32_t key, void** out) {
  *out = nullptr;
  const ObjectPtr<IObject> instance = FindInstance(id, key);
  return instance ? instance->QueryInterface(id, out) : eNoInterface;
}

void ServiceTable::Close() {
  Services released;  // outlives the lock
  const std::lock_guard guard(lock_);
  released.swap(services_);
  closed_ = true;
}

ServiceTable::Services::const_iterator ServiceTable::FindClass(clsid_t id) const {
  return std::ranges::find(services_, id, [](const auto& entry) { return entry.first.second; });
}

ObjectPtr<IObject> ServiceTable::FindInstance(iid_t id, std::uint32_t key) {
  const std::shared_lock guard(lock_);
  Services::const_iterator found = services_.lower_bound({id, key});
  if (found != services_.end() && found->first.first == id &&
      (key == 0 || found->first.second == key)) {
    return found->second;
  }
  if (id != IObject::Id || key == 0) return nullptr;
  found = FindClass(key);
  return found == services_.end() ? nullptr : found->second;
}

}  // namespace oxu
