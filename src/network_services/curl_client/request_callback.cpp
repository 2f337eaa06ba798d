#include "network_services/curl_client/request_callback.h"

#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/http/request_trace.h"
#include "network_services/http/result_codes.h"
#include "oxu/runtime/object/object.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

template <class Callback>
class CallbackWrapper : public Implements<IHttpRequestCallback> {
 public:
  CallbackWrapper(ITracer* tracer, Callback* callback, const char* name)
      : tracer_(tracer), callback_(callback) {
    Trace(tracer, kTraceDebug) << kTag << " " << name << " for " << callback;
  }

  result_t OnConnectionInfo(const void* controller, const ConnectionInfo& connection) override {
    ObjectPtr<IExtendedRequestInfoCallback> extended;
    if (Failed(oxu::QueryInterface(callback_.get(), extended))) return sOk;
    Line(controller) << " OnExtendedRequestInfo ";
    const ConnectionInfo copy = connection;
    return extended->OnExtendedRequestInfo(&copy);
  }

 protected:
  RequestLine Line(const void* controller) const { return {tracer_, kTraceInfo, controller}; }

  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<Callback> callback_;
};

class AsyncHttpRequestCallbackWrapper : public CallbackWrapper<IHttpClientRequestCallback> {
 public:
  AsyncHttpRequestCallbackWrapper(ITracer* tracer, IHttpClientRequestCallback* callback)
      : CallbackWrapper(tracer, callback, "AsyncHttpRequestCallbackWrapper") {}

  result_t OnCompleted(const void* controller, result_t result, const HttpRequestInfo& request,
                       const HttpResponseParams& response, TextRange, TextRange) override {
    if (result != sOk) {
      result = MapFailureFor(callback_.get(), result);
      Line(controller) << " <- OnRequestFailed " << HttpsResultCodeWithText(result);
      return callback_->OnRequestFailed(request, result);
    }
    Line(controller) << " <- OnRequestCompleted " << result;
    return callback_->OnRequestCompleted(request, response, 0);
  }
};

template <class Callback>
class RequestCallbackWrapper : public CallbackWrapper<Callback> {
 public:
  RequestCallbackWrapper(ITracer* tracer, Callback* callback)
      : CallbackWrapper<Callback>(tracer, callback, "RequestCallbackWrapper") {}

  result_t OnCompleted(const void* controller, result_t result, const HttpRequestInfo&,
                       const HttpResponseParams& response, TextRange redirect_url,
                       TextRange effective_url) override {
    if (result != sOk) {
      return ReportFailure(controller, MapFailureFor(this->callback_.get(), result));
    }

    HttpResponseView view{
        {}, response.DataContentType, response.StatusCode, redirect_url, effective_url};
    const result_t built = Guarded(this->tracer_, kTag, [&] {
      view.headers.reserve(response.HeaderFields.size());
      for (const auto& [name, value] : response.HeaderFields) view.headers.push_back({name, value});
    });
    if (Failed(built)) return ReportFailure(controller, built);

    this->Line(controller) << " <- RequestCompleted started " << result << " : " << view.statusCode
                           << " redirectUrl : " << MaskedUrl{ToView(redirect_url)}
                           << " effectiveUrl: " << MaskedUrl{ToView(effective_url)};
    const result_t answer = this->callback_->RequestCompleted(sOk, &view);
    this->Line(controller) << " <- RequestCompleted ended ";
    return answer;
  }

 private:
  result_t ReportFailure(const void* controller, result_t result) {
    const ResultCodeWithText text = HttpsResultCodeWithText(result);
    this->Line(controller) << " <- RequestCompleted " << text << " started";
    const result_t answer = this->callback_->RequestCompleted(result, nullptr);
    this->Line(controller) << " <- RequestCompleted " << text << " ended";
    return answer;
  }
};

template <class Callback>
ObjectPtr<IHttpRequestCallback> Wrap(ITracer* tracer, Callback* callback) {
  if (!callback) return nullptr;
  return Object<RequestCallbackWrapper<Callback>>::New(tracer, callback);
}

}  // namespace

ObjectPtr<IHttpRequestCallback> WrapCallback(ITracer* tracer,
                                             IHttpClientRequestCallback* callback) {
  if (!callback) return nullptr;
  return Object<AsyncHttpRequestCallbackWrapper>::New(tracer, callback);
}

ObjectPtr<IHttpRequestCallback> WrapCallback(ITracer* tracer, IHttpRequestCallbackA* callback) {
  return Wrap(tracer, callback);
}

ObjectPtr<IHttpRequestCallback> WrapCallback(ITracer* tracer, IHttpRequestCallbackB* callback) {
  return Wrap(tracer, callback);
}

ObjectPtr<IHttpRequestCallback> WrapCallback(ITracer* tracer, IHttpRequestCallbackC* callback) {
  return Wrap(tracer, callback);
}

}  // namespace network_services::http_client
