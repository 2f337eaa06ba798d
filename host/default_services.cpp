/*
 * Finds services by interface id and key in a fixed set of slots and makes each on first demand.
 * Instance makes a service with its slot's lock held and appends the slot to made_ only once the
 * making has returned, so whatever was fetched meanwhile stands earlier. Close takes slots from
 * the back of that list. mutex_ guards withheld_ and made_, and each slot's own mutex guards its
 * instance.
 */
#include <oxu/host/default_services.h>

#include <algorithm>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/shutdown.h>

namespace oxu::host {

DefaultServices::DefaultServices(const Host& host) : host_(host) {
  for (const DefaultService& service : DefaultServiceTable()) slots_.emplace_back(service);
  made_.reserve(slots_.size());
}

result_t DefaultServices::GetInterface(iid_t id, std::uint32_t key, void** out) {
  *out = nullptr;
  Slot* const slot = id != IObject::Id ? Find(id, key) : nullptr;
  if (!slot) return eNoInterface;
  try {
    const ObjectPtr<IObject> instance = Instance(*slot);
    return instance ? instance->QueryInterface(id, out) : eNoInterface;
  } catch (const exception& error) {
    return error.GetResultCode();
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  } catch (const std::exception&) {
    return eUnspecified;
  }
}

void DefaultServices::Withhold(iid_t id) {
  std::lock_guard lock(mutex_);
  withheld_.insert(id);
}

void DefaultServices::Close() {
  closed_ = true;
  // Waits for makings that had still seen closed_ as false: they are in made_ before the loop
  // below starts. Later ones see it as true.
  for (Slot& slot : slots_) std::lock_guard made_or_not(slot.mutex);
  while (Slot* const slot = TakeLatest()) {
    ObjectPtr<IObject> instance;
    {
      std::lock_guard lock(slot->mutex);
      instance.swap(slot->instance);
    }
    ObjectPtr<IShutdown> end;
    if (Succeeded(oxu::QueryInterface(instance.get(), end))) end->Shutdown();
  }
}

DefaultServices::Slot* DefaultServices::Find(iid_t id, std::uint32_t key) {
  std::lock_guard lock(mutex_);
  if (withheld_.contains(id)) return nullptr;
  for (Slot& slot : slots_) {
    if (slot.service.key == key && std::ranges::count(slot.service.interfaces, id) != 0)
      return &slot;
  }
  return nullptr;
}

ObjectPtr<IObject> DefaultServices::Instance(Slot& slot) {
  std::lock_guard lock(slot.mutex);
  // The recursive mutex lets the making thread in again. It then gets null, which GetInterface
  // answers as eNoInterface.
  if (slot.instance || slot.making || closed_) return slot.instance;
  slot.making = true;
  try {
    slot.instance = slot.service.make(host_);
  } catch (...) {
    slot.making = false;
    throw;
  }
  slot.making = false;
  std::lock_guard order(mutex_);
  made_.push_back(&slot);
  return slot.instance;
}

DefaultServices::Slot* DefaultServices::TakeLatest() {
  std::lock_guard lock(mutex_);
  if (made_.empty()) return nullptr;
  Slot* const slot = made_.back();
  made_.pop_back();
  return slot;
}

}  // namespace oxu::host
