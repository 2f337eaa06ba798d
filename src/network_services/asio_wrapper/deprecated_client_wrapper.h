// The module's own stack behind IHttpClient and its setters.
#pragma once

#include "network_services/asio_wrapper/client_environment.h"

namespace network_services::http_client {

// The client trusts no server before it is given roots or a handler.
// It sends no credentials, and of the configuration's objects it uses none. Its end cancels
// its requests and waits until their callbacks have returned. Raises for a configuration that can't
// be used.
oxu::ObjectPtr<IHttpClient> CreateDeprecatedHttpClientWrapper(ClientEnvironment environment,
                                                              const HttpClientConfig& config);

}  // namespace network_services::http_client
