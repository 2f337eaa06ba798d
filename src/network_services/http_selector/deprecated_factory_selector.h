// The selector for the deprecated interfaces. It chooses once, and passes every call on.
#pragma once

#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/runtime/shutdown.h>

#include "network_services/http_selector/classes.h"
#include "oxu/runtime/object/object.h"

namespace network_services::http_client {

class HttpFactorySelectorForDeprecatedFactory
    : public oxu::ObjectBase,
      public oxu::ImplementsNulling<IDeprecatedHttpClientFactory, IDeprecatedHttpClientFactory2,
                                    IDeprecatedTlsHttpClientFactory, IHttpClientFactoryConstruct,
                                    oxu::IShutdown> {
 public:
  HttpFactorySelectorForDeprecatedFactory(oxu::IServiceLocator* locator, oxu::Dispatcher classes);
  ~HttpFactorySelectorForDeprecatedFactory();

  oxu::result_t CreateHttpClient(IHttpClient** client) override {
    return factory_->CreateHttpClient(client);
  }
  oxu::result_t SetProxySettings(const HttpProxySettings* settings) override {
    return factory_->SetProxySettings(settings);
  }
  oxu::result_t SetErrorHandler(IHttpErrorHandler* handler) override {
    return factory_->SetErrorHandler(handler);
  }
  oxu::result_t CreateHttpClient(std::uint32_t creator_id, IHttpClient** client) override {
    return factory2_->CreateHttpClient(creator_id, client);
  }
  oxu::result_t CreateHttpClient(const ShortTlsConfig& config, IHttpClient** client) override {
    return tls_factory_->CreateHttpClient(config, client);
  }
  oxu::result_t CreateQvInfrastructureCompatibleHttpClient(IHttpClient** client) override {
    return tls_factory_->CreateQvInfrastructureCompatibleHttpClient(client);
  }

  // Doesn't reach a factory that came from the locator.
  oxu::result_t Construct(const HttpClientFactorySettings& settings) override;
  oxu::result_t Shutdown() override;

 private:
  const bool use_ppl_;
  bool shared_ = true;
  oxu::ObjectPtr<IDeprecatedHttpClientFactory> factory_;
  oxu::ObjectPtr<IDeprecatedHttpClientFactory2> factory2_;
  oxu::ObjectPtr<IDeprecatedTlsHttpClientFactory> tls_factory_;
};

}  // namespace network_services::http_client
