#include "network_services/http_selector/deprecated_factory_selector.h"

#include "network_services/http/request_trace.h"
#include "network_services/http_selector/feature_choice.h"

namespace network_services::http_client {

using namespace oxu;

HttpFactorySelectorForDeprecatedFactory::HttpFactorySelectorForDeprecatedFactory(
    IServiceLocator* locator, Dispatcher classes)
    : ObjectBase(locator),
      use_ppl_(DrawFeature(locator, tracer(), "HttpClient.DeprecatedFactoriesUsePplInProduction")) {
  Trace(tracer(), kTraceInfo) << kTag << "HttpFactorySelectorForDeprecatedFactory selector " << this
                              << " usePPl " << use_ppl_;
  try {
    const clsid_t id =
        use_ppl_ ? CLSID_HttpClientFactoryPplImpl : CLSID_AdvancedHttpClientFactoryOld;
    shared_ = Succeeded(GetInterface(locator, factory_, id));
    if (!shared_) {
      Trace(tracer(), kTraceWarning)
          << kTag << "cant get deprecated http iface with clsid "
          << (use_ppl_ ? "CLSID_HttpClientFactoryPplImpl" : "CLSID_AdvancedHttpClientFactoryOld")
          << " from sl. creating instances";
      factory_ = CreateChosen<IDeprecatedHttpClientFactory>(classes, locator, id);
    }
    factory2_ = QueryInterfaceOrThrow<IDeprecatedHttpClientFactory2>(factory_.get());
    tls_factory_ = QueryInterfaceOrThrow<IDeprecatedTlsHttpClientFactory>(factory_.get());
  } catch (...) {
    TraceCurrentException(tracer(), "httpcli");
    throw;
  }
}

HttpFactorySelectorForDeprecatedFactory::~HttpFactorySelectorForDeprecatedFactory() {
  Trace(tracer(), kTraceInfo) << kTag << "~HttpFactorySelectorForDeprecatedFactory " << this;
}

result_t HttpFactorySelectorForDeprecatedFactory::Construct(
    const HttpClientFactorySettings& settings) {
  if (shared_) return sOk;
  ObjectPtr<IHttpClientFactoryConstruct> construct;
  if (const result_t result = oxu::QueryInterface(factory_.get(), construct); Failed(result)) {
    Trace(tracer(), kTraceError) << kTag
                                 << "Cant query network_services::IHttpClientFactoryConstruct"
                                 << ResultCodeWithText{result};
    return result;
  }
  return construct->Construct(settings);
}

result_t HttpFactorySelectorForDeprecatedFactory::Shutdown() {
  if (use_ppl_) {
    Trace(tracer(), kTraceWarning)
        << kTag << "oxu::IShutdown is deprecated and not supported in new impl";
    return sOk;
  }
  ObjectPtr<IShutdown> shutdown;
  if (const result_t result = oxu::QueryInterface(factory_.get(), shutdown); Failed(result)) {
    Trace(tracer(), kTraceWarning)
        << kTag << "Cant query oxu::IShutdown" << ResultCodeWithText{result};
    return result;
  }
  return shutdown->Shutdown();
}

}  // namespace network_services::http_client
