// A provider for callers that must not block. The one behind it, which may, runs on its thread.
#pragma once

#include <memory>

#include <oxu/network_services/proxy/proxy_settings_provider.h>

#include "oxu/runtime/object/object.h"
#include "oxu/threading/io_context/io_context_provider.h"

namespace network_services {

class AsyncProxySettingsProvider
    : public oxu::ObjectBase,
      public oxu::ImplementsNulling<proxy_settings_provider::IProxySettingsProvider,
                                    proxy_settings_provider::ProxySettingsProviderCompatible> {
 public:
  explicit AsyncProxySettingsProvider(oxu::IServiceLocator* locator);

  oxu::Task<ProxyList> ResolveProxy(oxu::string_view_t url, const oxu::CancellationToken& token,
                                    std::uint32_t mode) override;
  oxu::result_t Reserved() override { return oxu::eNotImplemented; }
  oxu::result_t UpdateProxy(oxu::string_view_t url, const ProxySettings& proxy,
                            oxu::result_t outcome) override;
  oxu::Task<ProxySettings> GetProxyAuthentication(const ProxySettings& proxy,
                                                  const oxu::CancellationToken& token) override;

 private:
  const oxu::ObjectPtr<network_services::IProxySettingsProvider> provider_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
};

}  // namespace network_services
