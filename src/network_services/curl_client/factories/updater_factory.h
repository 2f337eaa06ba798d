// The factory of the current interfaces. Clients with the same limit of connections and the same
// strategy of impersonation share one advanced factory, and so its threads and connections.
#pragma once

#include <map>
#include <mutex>
#include <utility>

#include <oxu/network_services/http/http_client_factory.h>

#include "oxu/runtime/object/object.h"

namespace network_services::http_client {

class AdvancedHttpClientFactoryImpl;
class HttpClientImpl;

class AdvancedHttpClientFactoryForUpdaterImpl
    : public oxu::ObjectBase,
      public oxu::ImplementsNulling<IHttpClientFactory, IHttpClientFactory2, IHttpClientFactory3,
                                    ISubComponentVersion, IHttpClientFactoryConstruct> {
 public:
  explicit AdvancedHttpClientFactoryForUpdaterImpl(oxu::IServiceLocator* locator);
  ~AdvancedHttpClientFactoryForUpdaterImpl();

  oxu::result_t CreateHttpClient(const HttpClientConfig& config,
                                 IHttpRequestSender** client) override;
  oxu::result_t CreateHttpClient2(const HttpClientConfig& config,
                                  IHttpRequestSender** client) override;
  oxu::result_t CreateHttpClient(const HttpClientConfig& config,
                                 IHttpRequestSender3** client) override;
  oxu::result_t CreateHttpClientEx(const HttpClientConfig& config,
                                   IHttpRequestSender4** client) override;
  oxu::result_t GetVersionString(std::uint32_t component, TextRange* version) override;
  oxu::result_t Construct(const HttpClientFactorySettings& settings) override;

 private:
  using Advanced = oxu::ObjectPtr<AdvancedHttpClientFactoryImpl>;

  template <class Sender>
  oxu::result_t Create(const HttpClientConfig& config, Sender** client);
  Advanced ChooseFactory(const HttpClientConfig& config);
  Advanced MakeFactory(std::uint32_t impersonation_strategy) const;
  void ConfigureTrust(HttpClientImpl& client, const HttpClientConfig& config) const;
  void ConfigureRequests(HttpClientImpl& client, const HttpClientConfig& config) const;

  const oxu::string_t version_;
  HttpClientFactorySettings settings_;
  std::mutex mutex_;
  std::map<std::pair<std::uint32_t, std::uint32_t>, Advanced> factories_;
};

}  // namespace network_services::http_client
