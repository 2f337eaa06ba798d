#include "network_services/network_info/change_notificators.h"

#include "oxu/runtime/object/object.h"

namespace network_services {

using namespace oxu;
using platform::NetworkChanges;

class NetworkChangeNotificatorVista::SendNotificationTask : public Implements<IRunnable> {
 public:
  explicit SendNotificationTask(NetworkChangeNotificatorVista& owner)
      : tracer_(owner.tracer_.get()), owner_(owner) {
    Trace(tracer_, kTraceDebug) << "SendNotificationTask " << this;
  }
  ~SendNotificationTask() { Trace(tracer_, kTraceDebug) << "~SendNotificationTask " << this; }

  result_t Run(void*) override {
    Trace(tracer_, kTraceDebug) << "SendNotificationTask run " << this;
    owner_.queued_ = false;
    owner_.callback_();
    return sOk;
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  NetworkChangeNotificatorVista& owner_;
};

NetworkChangeNotificatorVista::NetworkChangeNotificatorVista(IServiceLocator* locator,
                                                             TracerRef tracer,
                                                             ChangeCallback callback)
    : tracer_(tracer), callback_(std::move(callback)) {
  Trace(tracer_, kTraceDebug) << "NetworkChangeNotificatorVista " << this;
  constexpr ThreadPoolSettings kOneThread{0, 1, 0xFFFFFFFF, 0, true};
  ThrowIfFailed(GetInterfaceOrThrow<IThreadPoolFactory>(locator)->CreateThreadPool(
      &kOneThread, nullptr, pool_.Ref()));

  if (const std::uint32_t error = interfaces_.Open(NetworkChanges::kInterfaces)) {
    Trace(tracer_, kTraceWarning) << "Error registering notifyIpInterfaceChange err = " << error;
  }
  if (const std::uint32_t error = routes_.Open(NetworkChanges::kRoutes)) {
    Trace(tracer_, kTraceWarning) << "Error registering m_notifyRouteChange2 err = " << error;
    ThrowCheckResultFailedWithMessage(eNotSupported, "No api is available. Exiting");
  }
  listener_ = oxu::Thread([this] { Listen(); });
}

NetworkChangeNotificatorVista::~NetworkChangeNotificatorVista() {
  Trace(tracer_, kTraceDebug) << "~ NetworkChangeNotificatorVista " << this << " {";
  quit_.Set();
  listener_.Join();
  pool_->CancelAllTasks();
  pool_->WaitForAllTasks();
  Trace(tracer_, kTraceDebug) << "~ NetworkChangeNotificatorVista " << this << "}";
}

void NetworkChangeNotificatorVista::Listen() {
  platform::Waitable* const all[] = {&quit_, routes_.signal(), interfaces_.signal()};
  const std::span things(all, interfaces_.signal() ? 3 : 2);
  for (std::size_t which = 0;;) {
    if (const std::uint32_t error = WaitForAny(things, &which)) {
      Trace(tracer_, kTraceError) << "Unexpected ret " << error;
      return;
    }
    if (which == 0) return;
    (which == 1 ? routes_ : interfaces_).Reset();
    QueueNotification();
  }
}

void NetworkChangeNotificatorVista::QueueNotification() {
  Trace(tracer_, kTraceDebug) << "OnNetworkConfigurationChanged " << this;
  if (queued_.exchange(true)) return;
  const result_t result = Guarded(tracer_, nullptr, [&] {
    ThrowIfFailed(pool_->AddTask(Object<SendNotificationTask>::New(*this).get(), nullptr));
  });
  if (Failed(result)) queued_ = false;
}

NetworkChangeNotificatorXp::NetworkChangeNotificatorXp(TracerRef tracer, ChangeCallback callback)
    : tracer_(tracer), callback_(std::move(callback)) {
  Trace(tracer_, kTraceDebug) << "NetworkChangeNotificatorXp " << this << "{";
  // Not on the worker, which would miss what changes until it runs.
  if (const std::uint32_t error = addresses_.Open(NetworkChanges::kInterfaces)) {
    Trace(tracer_, kTraceError) << "NotifyAddrChange returned " << error;
  } else if (const std::uint32_t error = routes_.Open(NetworkChanges::kRoutes)) {
    Trace(tracer_, kTraceError) << "NotifyRouteChange returned " << error;
  }
  worker_ = oxu::Thread([this] { NotificationWorkerThreadRoutine(); });
  Trace(tracer_, kTraceDebug) << "NetworkChangeNotificatorXp " << this << "}";
}

NetworkChangeNotificatorXp::~NetworkChangeNotificatorXp() {
  Trace(tracer_, kTraceDebug) << "~NetworkChangeNotificatorXp " << this << "{";
  quit_.Set();
  worker_.Join();
  Trace(tracer_, kTraceDebug) << "NetworkChangeNotificatorXp " << this << "}";
}

void NetworkChangeNotificatorXp::NotificationWorkerThreadRoutine() {
  Trace(tracer_, kTraceInfo) << "NotificationWorkerThreadRoutine {";
  if (!routes_.signal()) {
    Trace(tracer_, kTraceInfo) << "NotificationWorkerThreadRoutine }";
    return;
  }
  // The end comes first, or it would wait for a pause in the changes.
  platform::Waitable* const things[] = {&quit_, addresses_.signal(), routes_.signal()};
  for (std::size_t which = 0;;) {
    if (const std::uint32_t error = WaitForAny(things, &which)) {
      Trace(tracer_, kTraceInfo) << "Unexpected ret " << error;
      return;
    }
    if (which == 0) {
      Trace(tracer_, kTraceInfo) << "Quit Event Signaled";
      return;
    }
    Trace(tracer_, kTraceInfo) << (which == 1 ? "addr change event signaled"
                                              : "route change event signaled");
    addresses_.Reset();
    routes_.Reset();
    callback_();
  }
}

}  // namespace network_services
