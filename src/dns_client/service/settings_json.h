// Settings as text for the trace.
#pragma once

#include <oxu/dns_client/settings.h>
#include <oxu/runtime/services.h>

namespace dns_client {

// One line of JSON. Raises CheckResultFailedException, also when the locator lacks
// IJsonStorageFactory or IStorageSerializer2.
oxu::string_t SettingsToJson(oxu::IServiceLocator* locator, const ConstructParameters& settings);

}  // namespace dns_client
