// A drive that is open for the time of one operation.
#pragma once

#include <memory>

#include <oxu/system_services/drives/system_drive_information.h>

#include "oxu/runtime/trace/trace_stream.h"
#include "platform/drives/storage_transport.h"

namespace oxu::drives {

// A kind of request, as trace lines know it.
struct Query {
  std::uint32_t code;
  const char* name;
};

class DriveSession {
 public:
  DriveSession(TracerRef tracer, const SystemDriveRecord& drive,
               ISystemDriveCancellation* cancellation)
      : tracer_(tracer), drive_(drive), cancellation_(cancellation) {}

  // Once, before any query.
  result_t Open(platform::StorageTransport& transport);

  // Runs `send(device)` unless the operation is cancelled. `detail` ends the line about a failure.
  template <class Send>
  result_t Run(const Query& query, std::string_view detail, Send send) {
    return cancelled() ? eCancelled : Conclude(query, detail, send(*device_));
  }

  // What an operation answers when all its ways have failed: `otherwise`, unless it was cancelled
  // or the user is not allowed.
  result_t Exhausted(result_t otherwise) const;

  TracerRef tracer() const { return tracer_; }
  std::uint32_t hints() const { return drive_.hints; }

 private:
  bool cancelled() const;
  result_t Conclude(const Query& query, std::string_view detail, platform::Error error);

  const TracerRef tracer_;
  const SystemDriveRecord& drive_;
  ISystemDriveCancellation* const cancellation_;
  std::unique_ptr<platform::StorageDevice> device_;
  bool denied_ = false;
};

}  // namespace oxu::drives
