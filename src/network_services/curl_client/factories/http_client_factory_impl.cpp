#include "network_services/curl_client/factories/http_client_factory_impl.h"

#include "network_services/curl_client/http_client_impl.h"

namespace network_services::http_client {

using namespace oxu;

HttpClientFactoryImpl::HttpClientFactoryImpl(IServiceLocator* locator)
    : ObjectBase(locator), facades_(locator, 0) {
  Trace(tracer(), kTraceInfo) << kTag << "HttpClientFactoryImpl " << this;
}

HttpClientFactoryImpl::~HttpClientFactoryImpl() {
  Trace(tracer(), kTraceDebug) << kTag << "~HttpClientFactoryImpl " << this;
}

result_t HttpClientFactoryImpl::CreateHttpClient(IHttpClient** client) {
  if (!client) return eInvalidArgument;
  Trace(tracer(), kTraceInfo) << kTag
                              << "HttpClientFactoryImpl -> CreateOldClientWithoutProxySupport ";
  return Guarded(tracer(), kTag, [&] {
    ClientSettings settings;
    settings.holder = holder_;
    IDeprecatedHttpClientFactory* const self = this;
    *client = Object<HttpClientImpl>::New(GetServiceLocator(), self, facades_, std::move(settings),
                                          dns_.resolver.get())
                  .relinquish();
  });
}

result_t HttpClientFactoryImpl::SetProxySettings(const HttpProxySettings* settings) {
  if (!settings) return eInvalidArgument;
  return Guarded(tracer(), kTag, [&] { holder_->SetProxySettings(*settings); });
}

result_t HttpClientFactoryImpl::SetErrorHandler(IHttpErrorHandler* handler) {
  holder_->SetErrorHandler(ObjectPtr(handler));
  return sOk;
}

result_t HttpClientFactoryImpl::Construct(const HttpClientFactorySettings& settings) {
  return Guarded(tracer(), kTag, [&] { dns_.Construct(GetServiceLocator(), tracer(), settings); });
}

}  // namespace network_services::http_client
