#include "system_services/drives/system/drive_session.h"

#include "system_services/drives/pages/drive_trace.h"
#include "system_services/drives/system/cancellation.h"

namespace oxu::drives {

result_t DriveSession::Open(platform::StorageTransport& transport) {
  if (cancelled()) return eCancelled;
  const std::uint32_t error = transport.Open({drive_.path.begin(), drive_.path.end()}, &device_);
  if (error) {
    DriveTrace(tracer_, kTraceError)
        << "Open physical drive '" << drive_.path << "' failed: " << error;
  }
  return Win32ErrorToResult(error);
}

result_t DriveSession::Exhausted(result_t otherwise) const {
  return cancelled() ? eCancelled : denied_ ? eAccessDenied : otherwise;
}

bool DriveSession::cancelled() const { return IsCancelled(cancellation_); }

result_t DriveSession::Conclude(const Query& query, std::string_view detail,
                                platform::Error error) {
  if (!error) {
    DriveTrace(tracer_, kTraceDebug)
        << "IoControlHelper: query 0x" << ShortHex(query.code) << " succeeded";
    return sOk;
  }
  denied_ |= error == platform::kAccessDenied;
  DriveTrace(tracer_, kTraceError) << "IoControlHelper: cannot execute query 0x"
                                   << ShortHex(query.code) << ": error 0x" << ShortHex(error);
  DriveTrace(tracer_, kTraceError) << "Cannot execute " << query.name << detail;
  return Win32ErrorToResult(error);
}

}  // namespace oxu::drives
