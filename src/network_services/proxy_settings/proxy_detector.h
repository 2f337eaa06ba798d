// The user's proxies, as they are set.
#pragma once

#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/runtime/crypto.h>

#include "network_services/proxy_settings/bare_interface.h"
#include "oxu/runtime/object/object.h"

namespace network_services {

class ProxyDetector : public oxu::ObjectBase,
                      public oxu::ImplementsNulling<IProxyDetector, BareInterface<0x93ADC311>,
                                                    BareInterface<0x25A4DA49>> {
 public:
  explicit ProxyDetector(oxu::IServiceLocator* locator);

  oxu::result_t DetectProxy(const oxu::wstring_t& url, ProxyList* proxies) override;
  oxu::result_t IsAutoConfigurationUsed() override { return oxu::sFalse; }

 private:
  oxu::ObjectPtr<oxu::IMemoryCryptor> cryptor_;  // may be null
};

}  // namespace network_services
