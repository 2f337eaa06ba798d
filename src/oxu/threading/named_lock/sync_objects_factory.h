// Makes named locks.
#pragma once

#include <oxu/threading/named_lock.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

// Passes its own service locator to each lock it makes, which finds the data folder through that.
class SyncObjectsFactory : public ObjectBase, public Implements<INamedLockFactory> {
 public:
  explicit SyncObjectsFactory(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t CreateNamedLock(const char16_t* name, INamedReadWriteLock** out) override;
};

}  // namespace oxu
