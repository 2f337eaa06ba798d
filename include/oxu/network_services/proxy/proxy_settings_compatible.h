// The proxy settings provider as older callers know it.
#pragma once

#include <cstdint>

#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/runtime/class_id.h>

namespace network_services {

// Needs IProxySettingsProvider, IProxyAuthenticationCallback and IMemoryCryptor.
inline constexpr oxu::FactoryClass CLSID_ProxySettingsProviderAdapter{0xD5119343};

namespace compatible {

struct Endpoint {
  oxu::wstring_t host;
  std::uint16_t prot = 0;  // the port; peers know it by this name
};
OXU_RECORD(Endpoint, 0x9AFE36F1, host, prot);

struct ProxyAuth {
  oxu::wstring_t username;
  Password password;
};
OXU_RECORD(ProxyAuth, 0xE20966F4, username, password);

struct ProxySettings {
  Endpoint proxyEndpoint;
  ProxyAuth proxyAuth;
  std::uint32_t proxyType = kProxyTypeServer;
};
OXU_RECORD(ProxySettings, 0xE05B823D, proxyEndpoint, proxyAuth, proxyType);

}  // namespace compatible

struct IProxySettingsProviderCompatible : oxu::Interface<0xDD4C14C3> {
  // Port 443 means https, any other http. Replaces what `proxies` held.
  virtual oxu::result_t ResolveProxy(const compatible::Endpoint& target, std::uint32_t mode,
                                     oxu::vector_t<compatible::ProxySettings>* proxies) = 0;
  // Blocks while the host's prompt does.
  virtual oxu::result_t PromptProxyAuth(compatible::ProxySettings* proxy) = 0;
};

}  // namespace network_services
