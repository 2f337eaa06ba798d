// The module's own stack behind the current request interfaces.
#pragma once

#include "network_services/asio_wrapper/client_environment.h"

namespace network_services::http_client {

// The client is every IHttpRequestSender. Its end cancels its requests and waits until their
// callbacks have returned. Raises for a configuration that can't be used.
oxu::ObjectPtr<IHttpRequestSender> CreateHttpClientWrapper(ClientEnvironment environment,
                                                           const HttpClientConfig& config);

}  // namespace network_services::http_client
