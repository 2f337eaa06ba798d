// The records of the HTTP clients in trace lines. None of them shows a credential.
#pragma once

#include <oxu/network_services/http/http_client.h>
#include <oxu/network_services/http/http_statistics.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services::http_client {

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const HttpClientConfig& config);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, const HttpErrorInfo& info);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, const ConnectionInfo& connection);

// Types that are also written in other forms.
struct ProgressText {
  const HttpProgressInfo& progress;
};
struct ProxyText {
  const ProxySettings& proxy;
};
struct SignatureAlgorithmText {
  CertificateSignatureAlgorithm algorithm;
};
oxu::TraceStream& operator<<(oxu::TraceStream& stream, ProgressText text);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, ProxyText text);
oxu::TraceStream& operator<<(oxu::TraceStream& stream, SignatureAlgorithmText text);

}  // namespace network_services::http_client
