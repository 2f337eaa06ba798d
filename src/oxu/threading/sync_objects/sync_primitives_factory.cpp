/*
 * Puts mutexes, a condition variable and cancellation behind the library's interfaces, and makes
 * them all through one factory object. The mutexes and the cancellation objects pass their calls
 * on to what they wrap. The condition variable has its own logic: a queue of sleeping threads,
 * each with an event, from which a notification or a stop takes them in order of arrival.
 */
#include "oxu/threading/sync_objects/sync_primitives_factory.h"

#include <mutex>
#include <new>
#include <utility>

#include <oxu/threading/sync_objects.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/cancellation.h"
#include "platform/threads/critical_section.h"
#include "platform/threads/event.h"

namespace oxu {
namespace {

// The rules of std::mutex hold: the thread that locked it unlocks it, and must not lock it again
// before that.
class SlimMutex : public Implements<IMutex> {
 public:
  void Lock() override { mutex_.lock(); }
  bool TryLock() override { return mutex_.try_lock(); }
  void Unlock() override { mutex_.unlock(); }

 private:
  std::mutex mutex_;
};

class SlimSharedMutex : public Implements<ISharedMutex> {
 public:
  void Lock() override { mutex_.lock(); }
  bool TryLock() override { return mutex_.try_lock(); }
  void Unlock() override { mutex_.unlock(); }
  void LockShared() override { mutex_.lock_shared(); }
  bool TryLockShared() override { return mutex_.try_lock_shared(); }
  void UnlockShared() override { mutex_.unlock_shared(); }

 private:
  platform::FairSlimLock mutex_;
};

// The internal lock is taken before the caller's is given up, and to notify: so nothing that is
// signalled after the caller's last look is lost. It is never held while the caller's is waited
// for.
//
// Not built on std::condition_variable, for the C library's loses a notify_one now and then (its
// bug 25847).
class ConditionVariableObject : public Implements<IConditionVariable> {
 public:
  // Wakes the thread that has waited longest. With nobody in the queue nothing is remembered, and
  // a later Wait sleeps all the same.
  void NotifyOne() override {
    const std::lock_guard guard(mutex_);
    if (first_) WakeFirst();
  }

  // Holds mutex_ until the queue is empty, so a thread that is woken and waits again at once isn't
  // woken twice by one call.
  void NotifyAll() override {
    const std::lock_guard guard(mutex_);
    while (first_) WakeFirst();
  }

  // The caller holds `lock` on entry and again on return. A stop ends the wait without saying so,
  // so the caller must look at the token and at its own condition afterwards.
  void Wait(IMutex* lock, ICancellationToken* token) override {
    // The token must last until RemoveCallback, even if its owner drops it during the sleep.
    const ObjectPtr<ICancellationToken> held(token);
    StopRecord on_stop;
    on_stop.condition = this;
    // Comes before mutex_ is taken: the callback takes it too, and would lock it twice if it were
    // called on this thread from within AddCallback.
    const bool registered = token && token->AddCallback(&on_stop, [](auto* record) {
      static_cast<StopRecord*>(record)->condition->NotifyAll();
    });
    std::unique_lock internal(mutex_);
    // A stop that this look misses can't be lost: its NotifyAll has to wait for mutex_, and by
    // then the sleeper is in the queue.
    if (!token || !token->IsStopRequested()) {
      // Lies on this thread's stack, so it must be out of the queue before the wait ends.
      // WakeFirst sees to that before it sets the event.
      Sleeper sleeper;
      *end_ = &sleeper;
      end_ = &sleeper.next;
      lock->Unlock();
      internal.unlock();
      sleeper.woken.Wait();
      lock->Lock();
    } else {
      internal.unlock();
    }
    // The record lies on the stack too and must be taken out before the return. mutex_ is free
    // here, so a NotifyAll under way can finish.
    if (registered) token->RemoveCallback(&on_stop);
  }

 private:
  struct StopRecord : CancellationCallbackRecord {
    ConditionVariableObject* condition = nullptr;
  };
  struct Sleeper {
    platform::Event woken{platform::Event::kAutoReset};
    Sleeper* next = nullptr;
  };

  // Needs mutex_ and a queue that isn't empty. All links are read before Set, for the woken thread
  // may then leave Wait. After the last sleeper end_ goes back to first_, or the next Wait would
  // write into one that no longer exists.
  void WakeFirst() {
    Sleeper& sleeper = *first_;
    first_ = sleeper.next;
    if (!first_) end_ = &first_;
    sleeper.woken.Set();  // and it is gone
  }

  std::mutex mutex_;
  Sleeper* first_ = nullptr;
  // Where the next sleeper is linked in: first_ while the queue is empty, otherwise the `next` of
  // the last one. With A and B waiting, first_ is A, A.next is B and end_ points to B.next.
  Sleeper** end_ = &first_;
};

class CancellationTokenObject : public Implements<ICancellationToken> {
 public:
  explicit CancellationTokenObject(CancellationToken token) : token_(std::move(token)) {}

  bool IsStopRequested() override { return token_.IsStopRequested(); }
  bool IsStopPossible() override { return token_.IsStopPossible(); }

  bool AddCallback(CancellationCallbackRecord* record,
                   void (*callback)(CancellationCallbackRecord*)) override {
    return token_.object()->AddCallback(record, callback);
  }

  void RemoveCallback(CancellationCallbackRecord* record) override {
    token_.object()->RemoveCallback(record);
  }

 private:
  const CancellationToken token_;
};

class CancellationSourceObject : public Implements<ICancellationSource> {
 public:
  bool RequestStop() override { return source_.RequestStop(); }

  result_t GetToken(ObjectPtr<ICancellationToken>& out) override {
    out = token_;
    return sOk;
  }

  bool IsStopRequested() override { return source_.IsStopRequested(); }
  bool IsStopPossible() override { return true; }

 private:
  const CancellationSource source_;
  // Made from source_, so it must be declared after it. Each GetToken gives this same object.
  const ObjectPtr<CancellationTokenObject> token_ =
      Object<CancellationTokenObject>::New(source_.GetToken());
};

class SyncPrimitivesFactory
    : public Implements<IMutexFactory, ISharedMutexFactory, IConditionVariableFactory,
                        ICancellationSourceFactory> {
 public:
  result_t CreateSlimMutex(ObjectPtr<IMutex>& out) override { return Create<SlimMutex>(out); }
  result_t CreateSharedMutex(ObjectPtr<ISharedMutex>& out) override {
    return Create<SlimSharedMutex>(out);
  }
  result_t CreateConditionVariable(ObjectPtr<IConditionVariable>& out) override {
    return Create<ConditionVariableObject>(out);
  }
  result_t CreateCancellationSource(ObjectPtr<ICancellationSource>& out) override {
    return Create<CancellationSourceObject>(out);
  }

 private:
  template <class T, class I>
  static result_t Create(ObjectPtr<I>& out) {
    // Lack of memory becomes a result code, and `out` then keeps what it held.
    try {
      out = Object<T>::New();
      return sOk;
    } catch (const std::bad_alloc&) {
      return eOutOfMemory;
    }
  }
};

}  // namespace

IObject* CreateSyncPrimitivesFactory(const ConstructionContext&) {
  // The cast picks one of the four interfaces as the way to IObject. The caller takes over the
  // reference.
  return static_cast<IMutexFactory*>(Object<SyncPrimitivesFactory>::New().relinquish());
}

}  // namespace oxu
