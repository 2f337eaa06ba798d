// The host's feature flags. Each call asks the host anew, and none fails.
#pragma once

#include <cstdint>

#include <oxu/network_services/tls/tls_services.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/text/basic_string.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// Empty when the service, the feature or its value is missing.
oxu::string_t GetFeatureValue(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                              oxu::string_view_t key);

// Only "true" is.
bool IsFeatureTrue(oxu::IServiceLocator* locator, oxu::TracerRef tracer, oxu::string_view_t key);

bool IsZevChecksDisabled(oxu::IServiceLocator* locator, oxu::TracerRef tracer);

// Bits of RevocationPolicy; all of them without the feature.
std::uint32_t GetCertRevokeCheckPolicyFeature(oxu::IServiceLocator* locator, oxu::TracerRef tracer);

// The same, narrowed by the host's policy, which may be null.
std::uint32_t GetCertRevokeCheckPolicy(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                                       ICertificateVerificationPolicy* policy);

// In a trace line: "7 : Full", "5 : Crl;Ocsp;".
struct RevocationPolicyText {
  std::uint32_t policy;
};
oxu::TraceStream& operator<<(oxu::TraceStream& stream, RevocationPolicyText text);

}  // namespace network_services
