// What the HTTP clients tell the host's telemetry about requests that went wrong.
#pragma once

#include <array>
#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/record.h>
#include <oxu/serialization/address_records.h>

namespace network_services::http_client {

// Needs ITelemetryClient, or else IThreadPoolFactory and IStatisticsSendChecker. The clients find
// it when the host offers it as a service.
inline constexpr oxu::FactoryClass CLSID_HttpQualityStatSender{0x3677E27A};

struct RequestInfo {
  std::uint8_t requestType = 0;  // 1 GET, 2 POST, 3 PUT, 4 DELETE, 5 HEAD
  oxu::string_t host;
  std::array<std::uint8_t, 16> path = {};  // its MD5 digest
  oxu::ip_endpoint_t serverEndpoint;       // empty behind a proxy
};
OXU_RECORD(RequestInfo, 0x12440C03, requestType, host, path, serverEndpoint);

enum RequestInfoFlags : std::uint32_t {
  kRequestOverPlainHttp = 0x1,
  kRequestOverHttp2 = 0x2,
  kRequestOverAnyTls = 0x4,
  kRequestOverTls12OrLater = 0x8,
  kRequestChecksRevocation = 0x10,
};

enum HttpStack : std::uint16_t {
  kHttpStackLibcurl = 1,
  kHttpStackOwn = 2,
};

// Whose numbering an error code belongs to.
enum UnderlyingLibrary : std::uint32_t {
  kLibraryLibcurl = 1,
  kLibraryNghttp2 = 2,
  kLibrarySocket = 3,
};

// Durations are milliseconds; that of a phase is absent when the request did not go through it.
struct HttpErrorInfo {
  RequestInfo requestInfo;
  std::uint16_t httpClientFeaturesFlags = 0;  // HttpStack
  std::uint64_t versionId = 0;                // four numbers of 16 bits, the first one highest
  std::uint32_t overallErrorCode = static_cast<std::uint32_t>(oxu::eNotInitialized);
  std::uint16_t resultHttpStatusCode = 0;
  std::uint8_t proxyAuth = 0;  // 0 no proxy, 1 any scheme, 2 Basic, 3 NTLM, 4 Negotiate
  std::uint64_t requestDurationMs = 0;
  std::uint32_t requestInfoFlags = 0;
  std::uint64_t underlyingLibraryErrorCode = 0;
  std::uint32_t underlyingLibraryErrorType = 0;  // UnderlyingLibrary
  std::uint32_t sslErrorCode = 0;
  oxu::optional_t<std::uint32_t> dnsResolveDuration;
  oxu::optional_t<std::uint32_t> proxyConnectDuration;
  oxu::optional_t<std::uint32_t> serverConnectDuration;
  oxu::optional_t<std::uint32_t> certificateRevocationCheckDuration;
  oxu::optional_t<std::uint32_t> httpRequestDuration;
};
OXU_RECORD(HttpErrorInfo, 0xA38E5722, requestInfo, httpClientFeaturesFlags, versionId,
           overallErrorCode, resultHttpStatusCode, proxyAuth, requestDurationMs, requestInfoFlags,
           underlyingLibraryErrorCode, underlyingLibraryErrorType, sslErrorCode, dnsResolveDuration,
           proxyConnectDuration, serverConnectDuration, certificateRevocationCheckDuration,
           httpRequestDuration);

struct IHttpQualityStatSender : oxu::Interface<0xDEA3DAAD> {
  // Sends a copy, at most once, and perhaps later. From any thread.
  virtual oxu::result_t SendHttpErrorInfoStat(const HttpErrorInfo& info) = 0;
};

}  // namespace network_services::http_client
