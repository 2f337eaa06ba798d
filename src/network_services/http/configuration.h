// What the factories of both stacks do with a configuration before they make a client of it.
#pragma once

#include <oxu/network_services/http/http_client.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

namespace network_services::http_client {

// Features that are on when their text is "true".
inline constexpr char kDisableStrictCertificateFeature[] = "HttpClient.DisableStrictCetificate";
inline constexpr char kDisableNegotiateProxyAuthFeature[] = "HttpClient.DisableNegotiateProxyAuth";
inline constexpr char kDisableFallbackFeature[] = "HttpClient.DisableFallbackToSystemResolver";

// What IHttpClientFactory reads: nothing from `flags` on.
HttpClientConfig FromOldestConfig(const HttpClientConfig& config);

// What IHttpClientFactory2 reads: the same, and its two flags.
HttpClientConfig FromOlderConfig(const HttpClientConfig& config);

HttpClientConfig FromShortTlsConfig(const ShortTlsConfig& config);

// That of CreateQvInfrastructureCompatibleHttpClient.
ShortTlsConfig QvInfrastructureTlsConfig();

// Raises eInvalidArgument unless the bytes are none, or an object identifier in DER.
void CheckCertificateOidFormat(oxu::ITracer* tracer, oxu::byte_range_t oid);

// The DER certificates of the host's ITestRootCertificateProvider, if it has one and that has some.
oxu::vector_t<oxu::vector_t<std::uint8_t>> GetTestRootCertificates(oxu::IServiceLocator* locator,
                                                                   oxu::ITracer* tracer);

}  // namespace network_services::http_client
