#include "network_services/http_factory/dispatcher.h"

#include "network_services/asio_wrapper/client_factory.h"
#include "network_services/curl_client/factories/advanced_factory.h"
#include "network_services/curl_client/factories/http_client_factory_impl.h"
#include "network_services/curl_client/factories/updater_factory.h"
#include "network_services/http_factory/quality_stat_sender.h"
#include "network_services/http_selector/deprecated_factory_selector.h"
#include "network_services/http_selector/factory_selector.h"
#include "network_services/http_selector/revocation_selector.h"
#include "network_services/revocation/async_facade/async_cert_revoke_facade.h"
#include "network_services/revocation/cache/cert_revoke_cache.h"
#include "network_services/revocation/facade/cert_revoke_facade.h"
#include "oxu/runtime/object/factory.h"

namespace network_services::http_client {

namespace {

using oxu::kComponentFactory;
namespace revocation = certificate_revocation_checker;

constexpr oxu::ClassEntry kClasses[] = {
    {CLSID_HttpClientFactoryImpl, kComponentFactory<HttpClientFactoryImpl>},
    {CLSID_AdvancedHttpClientFactoryOld, oxu::kProcessHeapFactory<AdvancedHttpClientFactoryImpl>},
    {CLSID_AdvancedHttpClientFactoryForUpdaterOld,
     kComponentFactory<AdvancedHttpClientFactoryForUpdaterImpl>},
    {CLSID_HttpClientFactoryPplImpl, kComponentFactory<HttpClientFactoryPplImpl>},
    {CLSID_HttpFactorySelector, kSelectorFactory<HttpFactorySelector, GetObjectFactory>},
    {CLSID_HttpFactorySelectorForDeprecatedFactory,
     kSelectorFactory<HttpFactorySelectorForDeprecatedFactory, GetObjectFactory>},
    {revocation::CLSID_CertRevokeFacadeSelector,
     kSelectorFactory<revocation::CertRevokeFacadeSelector, GetObjectFactory>},
    {revocation::CLSID_CertRevokeFacade,
     kComponentFactory<revocation::CertRevokeFacadeOf<GetObjectFactory>>},
    {revocation::CLSID_AsyncCertRevokeFacade, kComponentFactory<revocation::AsyncCertRevokeFacade>},
    {revocation::CLSID_CertRevokeCacheInKeyValueStorage,
     kComponentFactory<revocation::CertRevokeCacheInKeyValueStorage>},
    {CLSID_HttpQualityStatSender, kComponentFactory<HttpQualityStatSender>},
};

}  // namespace

oxu::result_t GetObjectFactory(oxu::IServiceLocator* locator, oxu::clsid_t id,
                               oxu::IObjectFactory** factory) {
  return oxu::DispatchClass(kClasses, locator, id, factory);
}

}  // namespace network_services::http_client
