// The user's proxies, with the credentials that have worked for them.
#pragma once

#include <map>
#include <mutex>
#include <utility>

#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/runtime/crypto.h>

#include "network_services/proxy_settings/bare_interface.h"
#include "network_services/proxy_settings/credentials_prompt.h"
#include "oxu/runtime/object/object.h"

namespace network_services {

class ProxySettingsProvider
    : public oxu::ObjectBase,
      public oxu::ImplementsNulling<IProxySettingsProvider, IProxySettingsCache,
                                    BareInterface<0x70CC5244>, BareInterface<0x00BF4877>,
                                    BareInterface<0x83B126DE>> {
 public:
  explicit ProxySettingsProvider(oxu::IServiceLocator* locator);

  oxu::result_t ResolveProxy(const oxu::wstring_t& url, std::uint32_t mode,
                             std::uint32_t timeout_ms, ProxyList* proxies) override;
  oxu::result_t ResolveProxyAsync(const oxu::wstring_t&, std::uint32_t, IResolveProxyCallback*,
                                  oxu::ITaskHandle**) override {
    return oxu::eNotImplemented;
  }
  oxu::result_t GetProxyAuthenticationAsync(const ProxySettings& proxy,
                                            IAsyncPromptCallbacks* callbacks,
                                            oxu::ITaskHandle** operation) override;
  oxu::result_t UpdateProxy(const oxu::wstring_t& url, const ProxySettings& proxy,
                            oxu::result_t outcome) override;
  oxu::result_t ConfirmProxy(const oxu::wstring_t& url, const ProxySettings& proxy) override {
    return UpdateProxy(url, proxy, oxu::sOk);
  }

  oxu::result_t InvalidateCache() override;

 private:
  using ProxyAddress = std::pair<oxu::wstring_t, std::uint16_t>;

  void Remember(const ProxySettings& proxy);
  void Forget(const ProxySettings& proxy);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  oxu::ObjectPtr<oxu::IMemoryCryptor> cryptor_;  // may be null
  CredentialsPrompts prompts_;

  std::mutex mutex_;
  std::map<ProxyAddress, ProxyAuthentication> credentials_;
};

}  // namespace network_services
