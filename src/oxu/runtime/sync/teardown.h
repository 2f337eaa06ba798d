// How the owners of threads die.
//
// A pool, a monitor or a client waits for its threads and requests when it dies. When its last
// reference goes on one of those very threads, or in a callback that such a request waits for, that
// wait would never end. So an owner never dies on a thread of the module: there the last release
// returns at once, and another thread destroys the owner. Its destructor then waits as it likes.
//
//   class Monitor : public ObjectBase, public Implements<IMonitor>, public ThreadOwner { ... };
//   std::shared_ptr<IoPool> pool = MakeThreadOwner<IoPool>(arguments...);
//
// After such a release the owner may live on for a while: what has to be free at once, like a file
// lock, is given up by an operation of its own. The module counts the owner as a living object
// until it is gone. When the system has no thread for it, that may take until the host ends.
#pragma once

#include <memory>
#include <utility>

#include <oxu/runtime/services.h>

#include "platform/threads/thread.h"

namespace oxu {

// Calls `destroy(object)`: here, or on another thread when this is a thread of the module.
// `locator` is the one that the object was made for and holds, if any.
void TearDown(void* object, void (*destroy)(void*), IServiceLocator* locator = nullptr) noexcept;

// Base of a counted class whose destructor waits for threads.
class ThreadOwner {
 public:
  template <class Owner>
  static void OnLastRelease(Owner* owner, void (*destroy)(void*)) noexcept {
    if constexpr (requires { owner->GetServiceLocator(); }) {
      TearDown(owner, destroy, owner->GetServiceLocator());
    } else {
      TearDown(owner, destroy);
    }
  }

 protected:
  ~ThreadOwner() = default;
};

// The same for a class whose references are std::shared_ptr.
template <class T, class... Arguments>
std::shared_ptr<T> MakeThreadOwner(Arguments&&... arguments) {
  return std::shared_ptr<T>(new T(std::forward<Arguments>(arguments)...), [](T* owner) {
    TearDown(owner, [](void* object) { delete static_cast<T*>(object); });
  });
}

// Makes the calling thread one of the module's until the scope ends. Thread and JoiningThread do it
// by themselves; it is for work of the module that runs on someone else's thread.
class ModuleThreadScope {
 public:
  ModuleThreadScope();
  ModuleThreadScope(const ModuleThreadScope&) = delete;
  ModuleThreadScope& operator=(const ModuleThreadScope&) = delete;
  ~ModuleThreadScope();

 private:
  const bool outer_;
};

bool OnModuleThread();

// Waits until every owner that was handed to another thread is gone; for a host that ends, which
// names its root locator, all but those of other hosts. Returns at once on a thread of the module
// and on one that destroys an owner, for which it might wait.
void WaitForTeardowns(const IServiceLocator* root = nullptr);

// Has a thread awaited by whoever waits for the teardowns: for a thread that can't wait for itself.
void JoinLater(platform::Thread thread) noexcept;

}  // namespace oxu
