// What all requests of one client share, put together when the client is made.
#pragma once

#include <memory>

#include <oxu/network_services/tls/https_errors.h>

#include "network_services/asio_client/client/host_resolution.h"
#include "network_services/asio_client/client/http_client.h"
#include "network_services/auth/impersonation.h"
#include "network_services/http/system_resolver_fallback_cache.h"
#include "network_services/revocation/contract/async_checker.h"
#include "network_services/tls/verification_context.h"

namespace network_casablanca {

// Nothing but the fallback cache changes afterwards. The host's services may be null.
struct ClientServices {
  ClientServices(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                 std::shared_ptr<oxu::IIoContextProvider> io, const HttpClientSettings& settings,
                 ClientConnections& connections);

  bool HasFlag(http::HttpClientFlags flag) const { return settings.flags & flag; }

  const oxu::ObjectPtr<oxu::ITracer> tracer;
  const oxu::ObjectPtr<oxu::IServiceLocator> locator;
  const std::shared_ptr<oxu::IIoContextProvider> io;
  const HttpClientSettings settings;  // of its ranges only the sizes are left to use
  ClientConnections& connections;

  const network_services::ImpersonationHelper proxy_impersonation;
  oxu::ObjectPtr<dns_client::IDnsResolver> dns_client;
  oxu::ObjectPtr<proxy_settings_provider::IProxySettingsProvider> proxy_provider;
  oxu::ObjectPtr<network_services::IHttpsErrorSink> error_sink;
  oxu::ObjectPtr<oxu::IMemoryCryptor> cryptor;
  oxu::ObjectPtr<network_services::ITrustedTimeProvider> trusted_time;
  oxu::ObjectPtr<
      network_services::certificate_revocation_checker::IAsyncCertificatesRevocationChecker>
      revocation_checker;
  network_services::TlsRequestPolicy tls_policy;  // without what each request adds
  bool trace_protected = false;                   // whether bodies may go to the trace
  http::SystemResolverFallbackCache fallback_cache;
};

}  // namespace network_casablanca
