#include "network_services/http_factory/dispatcher.h"

#include "network_services/curl_client/factories/advanced_factory.h"
#include "network_services/curl_client/factories/http_client_factory_impl.h"
#include "network_services/curl_client/factories/updater_factory.h"
#include "network_services/http_factory/quality_stat_sender.h"
#include "oxu/runtime/object/factory.h"

namespace network_services::http_client {

namespace {

using oxu::kComponentFactory;

constexpr oxu::ClassEntry kClasses[] = {
    {CLSID_HttpClientFactoryImpl, kComponentFactory<HttpClientFactoryImpl>},
    {CLSID_AdvancedHttpClientFactoryOld, oxu::kSerializerFactory<AdvancedHttpClientFactoryImpl>},
    {CLSID_AdvancedHttpClientFactoryForUpdaterOld,
     kComponentFactory<AdvancedHttpClientFactoryForUpdaterImpl>},
    {CLSID_HttpQualityStatSender, kComponentFactory<HttpQualityStatSender>},
};

}  // namespace

oxu::result_t GetObjectFactory(oxu::IServiceLocator* locator, oxu::clsid_t id,
                               oxu::IObjectFactory** factory) {
  return oxu::DispatchClass(kClasses, locator, id, factory);
}

}  // namespace network_services::http_client
