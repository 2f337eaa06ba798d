// The DNS client that a factory hands to its clients, by its HttpClientFactorySettings.
#pragma once

#include <oxu/network_services/http/http_client_factory.h>

#include "network_services/curl_client/client_settings.h"

namespace network_services::http_client {

struct FactoryDnsClient {
  void Construct(oxu::IServiceLocator* locator, oxu::ITracer* tracer,
                 const HttpClientFactorySettings& settings) {
    using oxu::kTraceNotable;
    required = settings.useSystemDnsResolver == kDnsResolverObtainedFromServiceLocator;
    if (required) {
      oxu::Trace(tracer, kTraceNotable)
          << kTag << "Construct::dns_client is not used. "
          << "HttpClientFactorySettings::useSystemDnsResolver is " << settings.useSystemDnsResolver;
      return;
    }
    oxu::GetInterface(locator, resolver);
    oxu::Trace(tracer, kTraceNotable)
        << kTag << "Construct::dns_client is " << (resolver ? "used" : "not used (no interface)");
  }

  oxu::ObjectPtr<dns_client::IHostResolver2> resolver;  // may be null
  bool required = false;                                // it is looked for with each client
};

}  // namespace network_services::http_client
