// The proxies and stubs of the older framework's data sources.
#pragma once

#include <oxu/legacy/data_source.h>

#include "oxu/remoting/proxy_stub/proxy_stub_table_provider.h"

namespace oxu::remoting {

class LegacyProxyStubFactory : public ProxyStubTableProvider {
 public:
  explicit LegacyProxyStubFactory(IServiceLocator* locator);
};

}  // namespace oxu::remoting
