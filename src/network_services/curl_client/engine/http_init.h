// Keeps libcurl, and the OpenSSL below it, initialised for as long as it lives.
#pragma once

#include <oxu/runtime/object.h>
#include <oxu/runtime/tracer.h>

#include "openssl/module_ref.h"

namespace network_services::http_client {

class HttpInit {
 public:
  // The first one takes SSLKEYLOGFILE out of the environment. Raises RuntimeError.
  explicit HttpInit(oxu::ITracer* tracer);
  HttpInit(const HttpInit&) = delete;
  HttpInit& operator=(const HttpInit&) = delete;
  ~HttpInit();

  // A transfer has ended while a thread of libcurl may still be resolving its host. For 20 seconds
  // libcurl then stays initialised without a holder.
  static void MarkCanceledRequest();

 private:
  oxu::ObjectPtr<oxu::ITracer> tracer_;
  oxu::ScopedCryptoSslModule openssl_;
};

}  // namespace network_services::http_client
