// Makes clients that use the host's services, through the deprecated interfaces and for the factory
// of the current ones.
#pragma once

#include <oxu/runtime/shutdown.h>

#include "network_services/curl_client/factories/factory_dns_client.h"

namespace network_services::http_client {

class HttpClientImpl;

class AdvancedHttpClientFactoryImpl
    : public oxu::ObjectBase,
      public oxu::ImplementsNulling<IDeprecatedHttpClientFactory, IDeprecatedHttpClientFactory2,
                                    IHttpClientFactoryConstruct, IDeprecatedTlsHttpClientFactory,
                                    oxu::IShutdown> {
 public:
  explicit AdvancedHttpClientFactoryImpl(oxu::IServiceLocator* locator,
                                         std::uint32_t impersonation_strategy = 0);
  ~AdvancedHttpClientFactoryImpl();

  oxu::result_t CreateHttpClient(IHttpClient** client) override;
  oxu::result_t CreateHttpClient(std::uint32_t creator_id, IHttpClient** client) override;
  oxu::result_t CreateHttpClient(const ShortTlsConfig& config, IHttpClient** client) override;
  oxu::result_t CreateQvInfrastructureCompatibleHttpClient(IHttpClient** client) override;
  oxu::result_t SetProxySettings(const HttpProxySettings*) override { return oxu::eInvalidState; }
  oxu::result_t SetErrorHandler(IHttpErrorHandler*) override { return oxu::eInvalidState; }
  oxu::result_t Construct(const HttpClientFactorySettings& settings) override;
  oxu::result_t Shutdown() override { return oxu::sOk; }

  // Applies the flags, the DNS usage, the proxy and what the short TLS record can say. Raises.
  oxu::ObjectPtr<HttpClientImpl> CreateConfiguredClient(const HttpClientConfig& config);

  void SetMaxConnections(std::uint32_t limit) {
    facades_.transfers->processor().SetMaxConnections(limit);
  }

 private:
  oxu::ObjectPtr<HttpClientImpl> CreateClient(const HttpClientConfig& config);
  oxu::ObjectPtr<dns_client::IHostResolver2> ChooseDnsClient(std::uint32_t dns_usage) const;

  oxu::ObjectPtr<IProxySettingsProvider> proxy_provider_;
  const Facades facades_;
  FactoryDnsClient dns_;
};

}  // namespace network_services::http_client
