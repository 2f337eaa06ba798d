// From the host's word that some device has changed, to the subscribers' word which drives have.
#pragma once

#include <oxu/system_services/drives/device_change.h>
#include <oxu/threading/timer.h>

#include "oxu/runtime/sync/subscriber_list.h"
#include "system_services/drives/service/drive_cache.h"

namespace oxu::drives {

class DriveConnectEventsTask;

class DriveConnectEvents {
 public:
  // Raises when there is no timer, or when the host has device change events and refuses them.
  DriveConnectEvents(IServiceLocator* locator, TracerRef tracer, DriveCache& cache);
  DriveConnectEvents(const DriveConnectEvents&) = delete;
  DriveConnectEvents& operator=(const DriveConnectEvents&) = delete;
  // Waits for a scan that is under way.
  ~DriveConnectEvents();

  result_t Subscribe(IDriveConnectEventsSink* sink);
  result_t Unsubscribe(IDriveConnectEventsSink* sink);

 private:
  friend class DriveConnectEventsTask;

  void SendDriveConnectEvents();

  const TracerRef tracer_;
  DriveCache& cache_;
  SubscriberList<IDriveConnectEventsSink> subscribers_;
  ObjectPtr<IDeviceChangeEventsSubscription> changes_;
  ObjectPtr<DriveConnectEventsTask> task_;
};

}  // namespace oxu::drives
