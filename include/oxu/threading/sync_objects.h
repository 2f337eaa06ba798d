// Locks, condition variables and cancellation that a host and the module share by interface.
//
// They come from the SyncPrimitivesFactory: oxuCreateObject with CLSID_SyncPrimitivesFactory. Every
// operation may be called from any thread. The locks are not recursive, have no order among those
// who wait, and detect no misuse. Each Create operation drops what `out` held, then stores the new
// object in it; it answers eOutOfMemory when there is no memory.
#pragma once

#include <atomic>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>

namespace oxu {

inline constexpr DirectClass CLSID_SyncPrimitivesFactory{0x7E97CBD7};

struct IMutex : Interface<0x18CCE1CB> {
  virtual void Lock() = 0;
  virtual bool TryLock() = 0;  // never waits
  virtual void Unlock() = 0;
};

// Begins with the operations of IMutex, which hold it exclusively, but does not answer its id.
struct ISharedMutex : IMutex {
  static constexpr iid_t Id = 0x334C0220;
  using Continues = IObject;

  virtual void LockShared() = 0;
  virtual bool TryLockShared() = 0;
  virtual void UnlockShared() = 0;
};

// The module's note of a callback. It belongs to the caller and stays in place until RemoveCallback
// has returned for it. Embedded in a larger object, its address leads the callback to that object.
// The module fills all of it.
struct CancellationCallbackRecord {
  CancellationCallbackRecord* next = nullptr;
  CancellationCallbackRecord* previous = nullptr;
  void (*callback)(CancellationCallbackRecord* record) = nullptr;
  void* reserved = nullptr;
  std::atomic<bool> done = false;
};

struct ICancellationToken : Interface<0x5DB325C5> {
  virtual bool IsStopRequested() = 0;

  // Whether stop has been requested or still can be.
  virtual bool IsStopPossible() = 0;

  // Has `callback` called once, on the thread that requests stop; it must not raise. False when
  // nothing was added: stop can't come any more, or it has come, and then the callback has just run
  // on this thread.
  virtual bool AddCallback(CancellationCallbackRecord* record,
                           void (*callback)(CancellationCallbackRecord* record)) = 0;

  // When it returns, the callback is not running and will not run. Within the callback itself it
  // returns at once.
  virtual void RemoveCallback(CancellationCallbackRecord* record) = 0;
};

struct ICancellationSource : Interface<0x058D24EC> {
  // True for the one call that stopped it; the callbacks have then run, in the order in which they
  // were added. The last release of a source does not request stop.
  virtual bool RequestStop() = 0;

  // Always the same object.
  virtual result_t GetToken(ObjectPtr<ICancellationToken>& out) = 0;

  virtual bool IsStopRequested() = 0;
  virtual bool IsStopPossible() = 0;
};

struct IConditionVariable : Interface<0xD9FCD978> {
  virtual void NotifyOne() = 0;
  virtual void NotifyAll() = 0;

  // Gives `lock` up, sleeps until it is notified or the token's stop is requested, and takes `lock`
  // again. Returns at once when the token has stopped, and now and then without a reason: call it
  // in a loop. `lock` is held exclusively by the caller; `token` may be null. A stop wakes all who
  // wait.
  virtual void Wait(IMutex* lock, ICancellationToken* token) = 0;
};

struct IMutexFactory : Interface<0x9EC15E99> {
  virtual result_t CreateSlimMutex(ObjectPtr<IMutex>& out) = 0;
};

struct ISharedMutexFactory : Interface<0xC9635DF5> {
  virtual result_t CreateSharedMutex(ObjectPtr<ISharedMutex>& out) = 0;
};

struct IConditionVariableFactory : Interface<0x08A5BF81> {
  virtual result_t CreateConditionVariable(ObjectPtr<IConditionVariable>& out) = 0;
};

struct ICancellationSourceFactory : Interface<0x121E2837> {
  virtual result_t CreateCancellationSource(ObjectPtr<ICancellationSource>& out) = 0;
};

}  // namespace oxu
