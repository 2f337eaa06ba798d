// The errors of one check, which the host hears of once, when the check ends.
#pragma once

#include <oxu/network_services/tls/https_errors.h>
#include <oxu/runtime/services.h>

#include "network_services/revocation/contract/trace_forms.h"
#include "network_services/tls/certificates/chain_info.h"

namespace network_services::certificate_revocation_checker {

class ErrorReports {
 public:
  // Only the errors of a check that knows its URL go to the host.
  ErrorReports(IServiceLocator* locator, TracerRef tracer, string_view_t url) {
    if (!url.empty()) GetInterface(locator, sink_);
    Trace(tracer, kTraceInfo) << (sink_ ? "Using IHttpsErrorSink" : "Dont use IHttpsErrorSink");
  }

  void Add(HttpsErrorReport report) { errors_.revocation.push_back(std::move(report)); }

  // `check` tells the line's readers whose errors they are.
  void Deliver(TracerRef tracer, const void* check) {
    const ObjectPtr<IHttpsErrorSink> sink = std::move(sink_);
    if (errors_.empty()) return;
    Line(tracer, kTraceInfo) << "Req " << check << " <- HttpsErrorOccurs: " << errors_
                             << " : canReport: " << (sink ? "true" : "false");
    if (sink) sink->HttpsErrorOccurs(errors_);
  }

 private:
  ObjectPtr<IHttpsErrorSink> sink_;
  VerificationErrors errors_;
};

}  // namespace network_services::certificate_revocation_checker
