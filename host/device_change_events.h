// Tells the module when the kernel announces that a block device has come or gone.
#pragma once

#include <mutex>
#include <thread>
#include <vector>

#include <oxu/host/descriptor.h>
#include <oxu/runtime/implements.h>
#include <oxu/system_services/drives/device_change.h>

namespace oxu::host {

// Sinks are called on a thread of its own, on which it must not be released for the last time.
class DeviceChangeEvents : public Implements<IDeviceChangeEventsSubscription> {
 public:
  // Both raise oxu::exception.
  DeviceChangeEvents();
  // Takes over a socket whose datagrams are like the kernel's.
  explicit DeviceChangeEvents(Descriptor socket);
  ~DeviceChangeEvents();

  result_t Subscribe(IDeviceChangeEventsSink* sink) override;
  // Waits for a call that is under way on another thread.
  result_t Unsubscribe(IDeviceChangeEventsSink* sink) override;

 private:
  void Listen();

  const Descriptor socket_;
  const Descriptor stop_;
  std::recursive_mutex mutex_;
  std::vector<ObjectPtr<IDeviceChangeEventsSink>> sinks_;
  std::thread listener_;
};

}  // namespace oxu::host
