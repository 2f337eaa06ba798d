// A lock that processes share by its name.
#pragma once

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>

namespace oxu {

// Held by any number of readers or by one writer, in whatever processes they are. What a process
// holds is free when it ends. A forked process makes locks of its own: those from before the fork
// are its parent's too, and what they hold is free when both have ended.
//
// Not re-entrant: a thread that holds the lock in any way and asks for it again waits for itself,
// save for two read locks.
struct INamedReadWriteLock : Interface<0xD8F8F033> {
  virtual result_t Reserved1() = 0;  // eNotImplemented
  virtual result_t LockShared() = 0;
  virtual result_t Reserved2() = 0;  // eNotImplemented
  virtual result_t Lock() = 0;
  // Ends the write lock when this object holds it, else one read lock. eInvalidState when it holds
  // neither.
  virtual result_t Unlock() = 0;
};

// Needs IDataFolder or IEnvironment.
inline constexpr FactoryClass CLSID_SyncObjectsFactory{0xCFC85774};

struct INamedLockFactory : Interface<0x4ECB4CA0> {
  // eInvalidArgument for a name with a separator of paths in it.
  virtual result_t CreateNamedLock(const char16_t* name, INamedReadWriteLock** out) = 0;
};

}  // namespace oxu
