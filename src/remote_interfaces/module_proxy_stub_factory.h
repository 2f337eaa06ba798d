// The proxies and stubs of the components' interfaces, and of some that run in other processes.
#pragma once

#include <oxu/remoting/connection.h>

#include "oxu/remoting/proxy_stub/proxy_stub_table_provider.h"

namespace oxu::remoting {

class ModuleProxyStubFactory : public ProxyStubTableProvider {
 public:
  explicit ModuleProxyStubFactory(IServiceLocator* locator);
};

}  // namespace oxu::remoting
