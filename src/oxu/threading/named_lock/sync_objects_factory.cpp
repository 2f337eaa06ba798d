/*
 * Makes a named lock, initializes it and hands it over only when both steps have worked; after a
 * failure of either, *out stays null.
 */
#include "oxu/threading/named_lock/sync_objects_factory.h"

#include "oxu/threading/named_lock/named_lock.h"

namespace oxu {

result_t SyncObjectsFactory::CreateNamedLock(const char16_t* name, INamedReadWriteLock** out) {
  if (!name || !out) return eInvalidArgument;
  *out = nullptr;
  ObjectPtr<NamedReadWriteLock> lock;
  result_t result = Object<NamedReadWriteLock>::CreateInstance(GetServiceLocator(), lock);
  if (Succeeded(result)) result = lock->Init(name);
  if (Succeeded(result)) *out = lock.relinquish();
  return result;
}

}  // namespace oxu
