/*
 * Keeps the outcome of a request for the URL getters and passes it on to the caller's callback.
 * Report is where the outcome arrives: it stores the result and URLs under the mutex, then calls
 * either OnRequestFailed or OnRequestCompleted. The getters share CopyUrl, which takes the same
 * mutex and refuses while the stored result is a failure.
 */
#include "network_services/asio_wrapper/async_http_request_controller_deprecated.h"

#include "network_services/http/masked_trace.h"
#include "network_services/http/result_codes.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_services::http_client {

using namespace oxu;

AsyncHttpRequestControllerDeprecated::AsyncHttpRequestControllerDeprecated(
    ITracer* tracer, const network_casablanca::RequestSettings& request,
    IHttpClientRequestCallback* callback)
    : RequestController(tracer, request), callback_(callback) {
  Trace(tracer_, kTraceInfo) << "AsyncHttpRequestControllerDeprecated ";
}

AsyncHttpRequestControllerDeprecated::~AsyncHttpRequestControllerDeprecated() {
  Trace(tracer_, kTraceInfo) << "~AsyncHttpRequestControllerDeprecated ";
}

result_t AsyncHttpRequestControllerDeprecated::GetRedirectUrl(string_t* url) {
  return CopyUrl("-> GetRedirectUrl ", redirect_url_, url);
}

result_t AsyncHttpRequestControllerDeprecated::GetEffectiveUrl(string_t* url) {
  return CopyUrl("-> GetEffectiveUrl ", effective_url_, url);
}

result_t AsyncHttpRequestControllerDeprecated::CopyUrl(const char* operation,
                                                       const string_t& stored, string_t* url) {
  return Guarded(tracer_, nullptr, [&] {
    const std::lock_guard guard(mutex_);
    Trace(tracer_, kTraceInfo) << operation << MaskedUrl{stored};
    if (Failed(result_)) return eInvalidState;
    *url = stored;
    return sOk;
  });
}

result_t AsyncHttpRequestControllerDeprecated::MapFailure(result_t result) const {
  return MapRevocationNetworkErrors(result);
}

// The outcome is stored first, so a callback can already ask for the URLs. The lock ends before
// the call, because std::mutex is not recursive and such a getter would block on it.
void AsyncHttpRequestControllerDeprecated::Report(result_t result, const Response* response) {
  {
    const std::lock_guard guard(mutex_);
    result_ = result;
    if (response && response->redirectUrl) redirect_url_ = *response->redirectUrl;
    if (response && response->effectiveUrl) effective_url_ = *response->effectiveUrl;
  }
  if (!callback_) return;

  const HttpRequestInfo request{text::ToWideLossy(url_), method_, {}};
  if (!response) {
    // The exchange empties the member before the call, so the callback hears of one outcome at
    // most, and its reference is dropped when the call returns.
    std::exchange(callback_, nullptr)->OnRequestFailed(request, result);
    return;
  }
  const TextRange type = GetContentType(*response);
  HttpResponseParams answer{
      response->headers, string_t(type.data(), type.size()), response->statusCode, {}};
  // Without a known endpoint the address stays empty.
  if (response->serverEndpoint)
    answer.ServerAddress = network::IpEndpointToString(*response->serverEndpoint);
  std::exchange(callback_, nullptr)->OnRequestCompleted(request, answer, 0);
}

}  // namespace network_services::http_client
