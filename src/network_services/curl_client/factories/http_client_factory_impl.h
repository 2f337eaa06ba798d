// The oldest factory. Its clients know no proxy but the one that they or it were told.
#pragma once

#include <oxu/runtime/shutdown.h>

#include "network_services/curl_client/factories/factory_dns_client.h"

namespace network_services::http_client {

class HttpClientFactoryImpl
    : public oxu::ObjectBase,
      public oxu::ImplementsNulling<IDeprecatedHttpClientFactory, IHttpClientFactoryConstruct,
                                    oxu::IShutdown> {
 public:
  explicit HttpClientFactoryImpl(oxu::IServiceLocator* locator);
  ~HttpClientFactoryImpl();

  oxu::result_t CreateHttpClient(IHttpClient** client) override;
  oxu::result_t SetProxySettings(const HttpProxySettings* settings) override;
  oxu::result_t SetErrorHandler(IHttpErrorHandler* handler) override;
  oxu::result_t Construct(const HttpClientFactorySettings& settings) override;
  oxu::result_t Shutdown() override { return oxu::sOk; }

 private:
  const std::shared_ptr<FactorySettingsHolder> holder_ = std::make_shared<FactorySettingsHolder>();
  const Facades facades_;
  FactoryDnsClient dns_;
};

}  // namespace network_services::http_client
