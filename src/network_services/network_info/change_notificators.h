// Two ways to have a function called after each change of an interface, an address or a route.
// Changes that follow each other closely share a call. Destruction waits for one that is running.
#pragma once

#include <atomic>
#include <functional>

#include <oxu/runtime/services.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/sync/thread.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "platform/network/network_changes.h"
#include "platform/threads/event.h"

namespace network_services {

using ChangeCallback = std::function<void()>;

// Calls on a pool of one thread. Raises when there is no pool, or routes can't be watched.
class NetworkChangeNotificatorVista {
 public:
  NetworkChangeNotificatorVista(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                                ChangeCallback callback);
  ~NetworkChangeNotificatorVista();

 private:
  class SendNotificationTask;

  void Listen();
  void QueueNotification();

  const oxu::TracerRef tracer_;
  const ChangeCallback callback_;
  oxu::ObjectPtr<oxu::IThreadPool2> pool_;
  std::atomic<bool> queued_{false};  // one waiting task sees all changes up to its start
  oxu::platform::NetworkChanges interfaces_;
  oxu::platform::NetworkChanges routes_;
  oxu::platform::Event quit_{oxu::platform::Event::kManualReset};
  oxu::Thread listener_;
};

// Calls on the thread that listens, and needs nothing else. Stays silent when it can't watch.
class NetworkChangeNotificatorXp {
 public:
  NetworkChangeNotificatorXp(oxu::TracerRef tracer, ChangeCallback callback);
  ~NetworkChangeNotificatorXp();

 private:
  void NotificationWorkerThreadRoutine();

  const oxu::TracerRef tracer_;
  const ChangeCallback callback_;
  oxu::platform::NetworkChanges addresses_;
  oxu::platform::NetworkChanges routes_;
  oxu::platform::Event quit_{oxu::platform::Event::kManualReset};
  oxu::Thread worker_;
};

}  // namespace network_services
