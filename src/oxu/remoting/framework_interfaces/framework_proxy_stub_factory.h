// The proxies and stubs of the framework's own interfaces.
#pragma once

#include <oxu/remoting/connection.h>

#include "oxu/remoting/proxy_stub/proxy_stub_table_provider.h"

namespace oxu::remoting {

class FrameworkProxyStubFactory : public ProxyStubTableProvider {
 public:
  explicit FrameworkProxyStubFactory(IServiceLocator* locator);
};

}  // namespace oxu::remoting
