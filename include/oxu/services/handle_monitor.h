// Waiting for many things on one thread.
//
//   ObjectPtr<IHandleMonitor> monitor;  // CLSID_HandleMonitor
//   monitor->AddHandle({socket}, [=] { Receive(socket); });
//
// A monitor has a thread, which calls back whenever a handle is signalled: one callback at a time,
// so a long one delays all others. What a callback raises is dropped. Callbacks may use the monitor
// too, and release it for the last time.
//
// Operations come back when the thread has carried them out, and raise what it ran into.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/key_change.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>
#include <oxu/serialization/storage.h>

namespace oxu {

namespace platform {
class Waitable;
}

inline constexpr DirectClass CLSID_HandleMonitor{0xB685344B};

// A descriptor, which is signalled as long as it can be read or is broken: of a socket, a pipe, an
// eventfd, a pidfd. Or one of the module's own events and threads.
struct WaitHandle {
  int descriptor = -1;
  std::shared_ptr<platform::Waitable> object = {};

  bool operator==(const WaitHandle&) const = default;
};

struct IHandleMonitor;
struct IRegistryChangeMonitor;

struct HandleRegistration {
  ObjectPtr<IHandleMonitor> monitor;
  WaitHandle handle;
};

struct KeyWatch {
  ObjectPtr<IRegistryChangeMonitor> monitor;
  WaitHandle event;
};

struct IHandleMonitor : Interface<0x58FAD148> {
  // A descriptor stays the caller's, who keeps it open until it is removed. Raises
  // std::runtime_error when the monitor has 63 handles.
  virtual HandleRegistration AddHandle(const WaitHandle& handle,
                                       std::function<void()> callback) = 0;
  // After it the callback isn't called again. Of a handle that was added twice, the first goes.
  // Answers sOk in any case.
  virtual result_t RemoveHandle(const WaitHandle& handle) = 0;
};

struct IRegistryChangeMonitor : Interface<0xB1FF4871> {
  // Calls back after changes of a node of the registry storage, and with `watch_subtree` of all
  // below it. `changes` is made of KeyChange. Takes the place of a handle.
  virtual KeyWatch WatchKey(IStorage* key, bool watch_subtree, std::uint32_t changes,
                            std::function<void()> callback) = 0;
  // Answers whether there was such a watch.
  virtual bool CloseWatch(const WaitHandle& event) = 0;
};

}  // namespace oxu
