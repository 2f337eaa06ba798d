// From the arguments of a request operation to the request of the stack.
#pragma once

#include "network_services/asio_client/request/request_settings.h"
#include "network_services/asio_wrapper/client_environment.h"

namespace network_services::http_client {

using network_casablanca::RequestSettings;

// What both generations of operations have. Timeouts are milliseconds, and 0 is the default.
struct RequestArguments {
  oxu::string_view_t url;
  RequestType type;
  std::uint32_t connectTimeout;
  std::uint32_t requestTimeout;
  oxu::IIO* requestBody;   // may be null
  oxu::IIO* responseBody;  // null: the answer's body is thrown away
};

// Raises eNotSupported for a type that is no method, eInvalidArgument for a scheme other than http
// and https, and UrlSyntaxError.
RequestSettings MakeRequestSettings(const ClientEnvironment& environment, oxu::ITracer* tracer,
                                    const RequestArguments& arguments,
                                    const oxu::optional_t<ProxySettings>& proxy);

// Adds the header, unless the text is empty.
void AddAcceptEncoding(RequestSettings& request, std::string_view encodings);

// The decoders for the encodings that the text names.
std::uint32_t GetContentDecoders(std::string_view encodings);

// Raises eNotSupported without a cryptor, and for an unknown kind.
network_casablanca::HttpAuthorization ConvertAuthorization(oxu::IMemoryCryptor* cryptor,
                                                           const HttpAuthorizationView& view);

}  // namespace network_services::http_client
