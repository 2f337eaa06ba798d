// How the sessions tell of a condition that did not hold.
#pragma once

#include <oxu/network_services/secure_transport/security_settings.h>
#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/failed_call.h"

namespace oxu::secure_transport {

using namespace remoting;

// A failed check in a trace line, which may go on:
//
//   Trace(tracer, kTraceError) << FailedCheck{"cipher"} << ", none was chosen";
struct FailedCheck {
  const char* expression;
  SourcePosition at = SourcePosition::Here();
};

inline TraceStream& operator<<(TraceStream& line, const FailedCheck& check) {
  return line << CheckFailureLocation{check.at.file, check.at.line, check.expression, "bool"}
              << "result = false";
}

// Traces the check and answers `result`.
inline result_t Refuse(TracerRef tracer, const char* expression, result_t result,
                       SourcePosition at = SourcePosition::Here()) {
  Trace(tracer, kTraceError) << FailedCheck{expression, at};
  return result;
}

// Raises CheckFailedException.
inline void Require(bool holds, SourcePosition at = SourcePosition::Here()) {
  if (!holds) ThrowCheckFailed(at);
}

// ISecureSession::SetClientInfo.
inline result_t CopyClientInfo(TracerRef tracer, const RecordRef& info, TcpClientInfo* copy) {
  const auto* record = info.get_if<TcpClientInfo>();
  if (!record) {
    return Refuse(tracer,
                  "info.GetSerId() == (static_cast<oxu::types::serid_t>("
                  "oxu::SerObjId_Unqualified<oxu::remoting::TcpClientInfo>::eIID))",
                  eInvalidArgument);
  }
  *copy = *record;
  return sOk;
}

}  // namespace oxu::secure_transport
