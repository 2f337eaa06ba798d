// The host's provider and prompt for older callers, who get credentials in the clear.
#pragma once

#include <oxu/network_services/proxy/proxy_settings_compatible.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/runtime/crypto.h>

#include "network_services/proxy_settings/bare_interface.h"
#include "oxu/runtime/object/object.h"

namespace network_services {

class ProxySettingsProviderAdapter
    : public oxu::ObjectBase,
      public oxu::ImplementsNulling<IProxySettingsProviderCompatible, BareInterface<0x219BD025>,
                                    BareInterface<0x4D1789F3>, BareInterface<0x8BAC76D5>,
                                    BareInterface<0xBA763A50>> {
 public:
  explicit ProxySettingsProviderAdapter(oxu::IServiceLocator* locator);

  oxu::result_t ResolveProxy(const compatible::Endpoint& target, std::uint32_t mode,
                             oxu::vector_t<compatible::ProxySettings>* proxies) override;
  oxu::result_t PromptProxyAuth(compatible::ProxySettings* proxy) override;

 private:
  compatible::ProxySettings ToCompatible(const ProxySettings& proxy) const;
  ProxySettings FromCompatible(const compatible::ProxySettings& old) const;

  const oxu::ObjectPtr<IProxySettingsProvider> provider_;
  const oxu::ObjectPtr<IProxyAuthenticationCallback> prompt_;
  const oxu::ObjectPtr<oxu::IMemoryCryptor> cryptor_;
};

}  // namespace network_services
