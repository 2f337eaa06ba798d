// How the end of a request reaches its caller: controllers know one form of callback, and a wrapper
// turns it into the caller's, with the result codes that callers of that form know.
#pragma once

#include <oxu/network_services/http/http_request.h>
#include <oxu/runtime/tracer.h>

namespace network_services::http_client {

// `controller` only names the request in the trace.
struct IHttpRequestCallback : oxu::Interface<0x76C57344> {
  virtual oxu::result_t OnCompleted(const void* controller, oxu::result_t result,
                                    const HttpRequestInfo& request,
                                    const HttpResponseParams& response, TextRange redirect_url,
                                    TextRange effective_url) = 0;
  // Called first.
  virtual oxu::result_t OnConnectionInfo(const void* controller,
                                         const ConnectionInfo& connection) = 0;
};

// Null for null.
oxu::ObjectPtr<IHttpRequestCallback> WrapCallback(oxu::ITracer* tracer,
                                                  IHttpClientRequestCallback* callback);
oxu::ObjectPtr<IHttpRequestCallback> WrapCallback(oxu::ITracer* tracer,
                                                  IHttpRequestCallbackA* callback);
oxu::ObjectPtr<IHttpRequestCallback> WrapCallback(oxu::ITracer* tracer,
                                                  IHttpRequestCallbackB* callback);
oxu::ObjectPtr<IHttpRequestCallback> WrapCallback(oxu::ITracer* tracer,
                                                  IHttpRequestCallbackC* callback);

}  // namespace network_services::http_client
