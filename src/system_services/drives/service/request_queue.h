// The threads on which the drive information service does what is asked asynchronously.
#pragma once

#include <functional>

#include <oxu/runtime/services.h>
#include <oxu/system_services/drives/system_drive_information.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::drives {

class RequestQueue {
 public:
  // The cancellation object may be null. What the work raises is traced.
  using Work = std::function<void(ISystemDriveCancellation* cancellation)>;

  // Raises eNotSupported when there is no pool for it.
  RequestQueue(IServiceLocator* locator, TracerRef tracer, ISystemDriveInformation& system);
  RequestQueue(const RequestQueue&) = delete;
  RequestQueue& operator=(const RequestQueue&) = delete;
  // Drops the work that has not begun, and waits for the rest.
  ~RequestQueue();

  // `handle` may be null.
  result_t Add(Work work, ITaskHandle** handle);

 private:
  const TracerRef tracer_;
  ISystemDriveInformation& system_;
  ObjectPtr<IThreadPool2> pool_;
};

}  // namespace oxu::drives
