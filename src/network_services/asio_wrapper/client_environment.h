// What a factory of the module's own stack gives each of its clients.
#pragma once

#include <memory>

#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/runtime/crypto.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

#include "oxu/threading/io_context/io_context_provider.h"

namespace network_services::http_client {

struct ClientEnvironment {
  oxu::ObjectPtr<oxu::IObject> factory;  // first, so that it is let go last
  oxu::ObjectPtr<oxu::IServiceLocator> locator;
  oxu::ObjectPtr<oxu::ITracer> tracer;
  oxu::ObjectPtr<oxu::IMemoryCryptor> cryptor;  // may be null
  oxu::ObjectPtr<oxu::IThreadPool2> deliveryPool;
  std::shared_ptr<oxu::IIoContextProvider> io;
  HttpClientFactorySettings settings;
};

}  // namespace network_services::http_client
