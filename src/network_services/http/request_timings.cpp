#include "network_services/http/request_timings.h"

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services::http_client {

using oxu::Trace;

namespace {

const char* NameOf(RequestPhase phase) {
  constexpr const char* kNames[] = {"DnsResolve", "ProxyConnect", "ServerConnect",
                                    "RevocationCheck", "RequestTransfer"};
  return kNames[static_cast<std::size_t>(phase)];
}

}  // namespace

void HttpRequestTimings::OnStart(RequestPhase phase) {
  Trace(tracer_, oxu::kTraceDebug) << "HttpRequestTimings OnStart" << NameOf(phase);
  Of(phase).start = Clock::now();
}

void HttpRequestTimings::OnStop(RequestPhase phase) {
  Measurement& measurement = Of(phase);
  if (!measurement.start) {
    Trace(tracer_, oxu::kTraceError)
        << "HttpRequestTimings OnStop" << NameOf(phase) << " : no current measurement";
    return;
  }
  const std::uint32_t elapsed = MillisecondsSince(*measurement.start);
  measurement.start.reset();
  measurement.total = measurement.total.value_or(0) + elapsed;
  Trace(tracer_, oxu::kTraceDebug)
      << "HttpRequestTimings OnStop" << NameOf(phase) << " " << elapsed << " ms";
}

void HttpRequestTimings::FillErrorInfo(HttpErrorInfo& info) const {
  info.requestDurationMs = ElapsedMilliseconds();
  info.dnsResolveDuration = Of(RequestPhase::kDnsResolve).total;
  info.proxyConnectDuration = Of(RequestPhase::kProxyConnect).total;
  info.serverConnectDuration = Of(RequestPhase::kServerConnect).total;
  info.certificateRevocationCheckDuration = Of(RequestPhase::kRevocationCheck).total;
  info.httpRequestDuration = Of(RequestPhase::kTransfer).total;
}

std::uint32_t HttpRequestTimings::MillisecondsSince(Clock::time_point start) {
  return static_cast<std::uint32_t>((Clock::now() - start) / std::chrono::milliseconds(1));
}

}  // namespace network_services::http_client
