#include "network_services/proxy_settings/proxy_detector.h"

#include "network_services/proxy_settings/credential_encryption.h"
#include "network_services/proxy_settings/user_proxy_settings.h"

namespace network_services {

using namespace oxu;

ProxyDetector::ProxyDetector(IServiceLocator* locator) : ObjectBase(locator) {
  GetInterface(locator, cryptor_);
}

result_t ProxyDetector::DetectProxy(const wstring_t& url, ProxyList* proxies) {
  if (!proxies) return eInvalidArgument;
  return Guarded(tracer(), "proxysp\tDetectProxy ", [&] {
    ProxyList found = FindUserProxies(url);
    for (ProxySettings& proxy : found) EncryptCredentials(cryptor_.get(), proxy.proxyAuth);
    *proxies = std::move(found);
  });
}

}  // namespace network_services
