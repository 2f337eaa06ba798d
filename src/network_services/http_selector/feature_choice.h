// The feature flags by which a host moves its users from one HTTP stack to the other.
#pragma once

#include <oxu/runtime/services.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services::http_client {

inline constexpr char kUsePplFeature[] = "HttpClient.UsePplInProduction";
inline constexpr char kProductFilterFeature[] = "HttpClient.PplIsSupportedByProductFilter";
inline constexpr char kNotSupportedByFilter[] =
    "HttpClient.PplIsSupportedByProductFilter is not set. Product is not supported by filter";

// The number that the feature's text begins with, in no locale; 0 when there is none.
float GetFeatureProbability(oxu::IServiceLocator* locator, oxu::TracerRef tracer, const char* key);

// True with that probability, drawn anew for each call.
bool DrawFeature(oxu::IServiceLocator* locator, oxu::TracerRef tracer, const char* key);

}  // namespace network_services::http_client
