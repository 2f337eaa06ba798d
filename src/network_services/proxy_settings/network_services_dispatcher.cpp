#include "network_services/proxy_settings/network_services_dispatcher.h"

#include "network_services/proxy_settings/async_proxy_settings_provider.h"
#include "network_services/proxy_settings/proxy_detector.h"
#include "network_services/proxy_settings/proxy_settings_provider.h"
#include "network_services/proxy_settings/proxy_settings_provider_adapter.h"
#include "oxu/runtime/object/factory.h"

namespace network_services {

using namespace oxu;

result_t GetObjectFactory(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  static constexpr ClassEntry kClasses[] = {
      {CLSID_ProxySettingsProvider, kComponentFactory<ProxySettingsProvider>},
      {CLSID_ProxyDetector, kComponentFactory<ProxyDetector>},
      {CLSID_AsyncProxySettingsProvider, kComponentFactory<AsyncProxySettingsProvider>},
      {CLSID_ProxySettingsProviderAdapter, kComponentFactory<ProxySettingsProviderAdapter>},
  };
  return DispatchClass(kClasses, locator, id, out);
}

}  // namespace network_services
