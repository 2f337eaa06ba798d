#include "network_services/proxy_settings/proxy_settings_provider_adapter.h"

#include <string>

#include "network_services/proxy_settings/credential_encryption.h"

namespace network_services {

using namespace oxu;

namespace {

constexpr std::uint16_t kHttpsPort = 443;

template <class Service>
ObjectPtr<Service> Require(IServiceLocator* locator, const char* failure) {
  ObjectPtr<Service> service;
  const result_t result = GetInterface(locator, service);
  if (!service) ThrowCheckResultFailedWithMessage(Failed(result) ? result : eNoInterface, failure);
  return service;
}

wstring_t ToUrl(const compatible::Endpoint& target) {
  const bool bare_ipv6 = target.host.contains(u':') && !target.host.starts_with(u'[');
  wstring_t url = target.prot == kHttpsPort ? u"https://" : u"http://";
  if (bare_ipv6) url += u'[';
  url += target.host;
  if (bare_ipv6) url += u']';
  if (target.prot != 0) url += text::ToWide(":" + std::to_string(target.prot));
  return url;
}

}  // namespace

ProxySettingsProviderAdapter::ProxySettingsProviderAdapter(IServiceLocator* locator)
    : ObjectBase(locator),
      provider_(Require<IProxySettingsProvider>(
          locator, "Cant get network_services::IProxySettingsProvider")),
      prompt_(Require<IProxyAuthenticationCallback>(
          locator, "Cant get network_services::IProxyAuthenticationCallback")),
      cryptor_(Require<IMemoryCryptor>(locator, "Cant get IMemoryCryptor")) {}

result_t ProxySettingsProviderAdapter::ResolveProxy(const compatible::Endpoint& target,
                                                    std::uint32_t mode,
                                                    vector_t<compatible::ProxySettings>* proxies) {
  if (!proxies) return eInvalidArgument;
  return Guarded(tracer(), "proxysp\tResolveProxy ", [&] {
    ProxyList found;
    const result_t result =
        provider_->ResolveProxy(ToUrl(target), mode, kResolveProxyTimeoutMs, &found);
    if (Failed(result)) return result;
    vector_t<compatible::ProxySettings> converted;
    for (const ProxySettings& proxy : found) converted.push_back(ToCompatible(proxy));
    *proxies = std::move(converted);
    return result;
  });
}

result_t ProxySettingsProviderAdapter::PromptProxyAuth(compatible::ProxySettings* proxy) {
  if (!proxy) return eInvalidArgument;
  return Guarded(tracer(), "proxysp\tPromptProxyAuth ", [&] {
    ProxySettings asked = FromCompatible(*proxy);
    const result_t result = prompt_->PromptAuthentication(kPromptReason, &asked);
    if (Succeeded(result)) *proxy = ToCompatible(asked);
    return result;
  });
}

compatible::ProxySettings ProxySettingsProviderAdapter::ToCompatible(
    const ProxySettings& proxy) const {
  const ProxyAuthentication plain = DecryptCredentials(*cryptor_, proxy.proxyAuth);
  return {{proxy.proxyHost, proxy.proxyPort}, {plain.userName, plain.password}, proxy.proxyType};
}

ProxySettings ProxySettingsProviderAdapter::FromCompatible(
    const compatible::ProxySettings& old) const {
  ProxySettings proxy;
  proxy.proxyHost = old.proxyEndpoint.host;
  proxy.proxyPort = old.proxyEndpoint.prot;
  proxy.proxyAuth.userName = old.proxyAuth.username;
  proxy.proxyAuth.password = old.proxyAuth.password;
  proxy.proxyType = old.proxyType;
  EncryptCredentials(cryptor_.get(), proxy.proxyAuth);
  return proxy;
}

}  // namespace network_services
