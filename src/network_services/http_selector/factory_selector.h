// The factory that hands out clients of either stack, as the host's feature flags said when it was
// made. It prefers the factories that the host's locator has under their class ids to its own.
#pragma once

#include <mutex>
#include <optional>

#include <oxu/network_services/http/http_client_factory.h>

#include "network_services/http_selector/classes.h"
#include "oxu/runtime/object/object.h"

namespace network_services::http_client {

class HttpFactorySelector
    : public oxu::ObjectBase,
      public oxu::ImplementsNulling<IHttpClientFactory, IHttpClientFactory2, IHttpClientFactory3,
                                    ISubComponentVersion, IHttpClientFactoryConstruct> {
 public:
  HttpFactorySelector(oxu::IServiceLocator* locator, oxu::Dispatcher classes);
  ~HttpFactorySelector();

  oxu::result_t CreateHttpClient(const HttpClientConfig& config,
                                 IHttpRequestSender** client) override;
  oxu::result_t CreateHttpClient2(const HttpClientConfig& config,
                                  IHttpRequestSender** client) override;
  // Only these two tell statistics clients from others.
  oxu::result_t CreateHttpClient(const HttpClientConfig& config,
                                 IHttpRequestSender3** client) override;
  oxu::result_t CreateHttpClientEx(const HttpClientConfig& config,
                                   IHttpRequestSender4** client) override;
  oxu::result_t GetVersionString(std::uint32_t component, TextRange* version) override;
  // Reaches the factories of its own, now or when they are made.
  oxu::result_t Construct(const HttpClientFactorySettings& settings) override;

 private:
  struct Implementation {
    oxu::ObjectPtr<IHttpClientFactory3> factory;
    bool shared = true;
  };

  // Makes it when it is missing.
  IHttpClientFactory3* GetImplementation(bool ppl);
  IHttpClientFactory3* ChooseForOrdinary(const HttpClientConfig& config);
  IHttpClientFactory3* ChooseForStatistics(const HttpClientConfig& config);
  void Configure(IHttpClientFactory3* factory) const;

  const oxu::Dispatcher classes_;
  bool use_ppl_;
  bool use_ppl_http2_;
  bool use_ppl_for_statistic_;
  bool use_ppl_http2_for_statistic_;

  std::recursive_mutex mutex_;
  std::optional<HttpClientFactorySettings> settings_;
  Implementation new_;  // the module's own stack
  Implementation old_;  // libcurl
};

}  // namespace network_services::http_client
