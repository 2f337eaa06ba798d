/*
 * Offers the request sender interfaces over one network_casablanca::HttpClient. The
 * SendRequestAsync overloads lead through MakeRequest, which builds the request, to Start, which
 * creates a controller for it, lists it in the pending requests and hands it to the client. The
 * controller is also the operation object for the caller, and its Report turns the outcome into a
 * call of the callback. The stack calls back into the wrapper for connection events and
 * certificate chains, so the destructor waits for all pending requests before any member goes.
 */
#include "network_services/asio_wrapper/client_wrapper.h"

#include <optional>

#include "network_services/asio_client/client/http_client.h"
#include "network_services/asio_wrapper/client_settings.h"
#include "network_services/asio_wrapper/custom_dns_resolver_wrapper.h"
#include "network_services/asio_wrapper/request_arguments.h"
#include "network_services/asio_wrapper/request_controller.h"
#include "network_services/http/argument_conversions.h"
#include "network_services/http/connection_observer.h"
#include "network_services/http/headers.h"
#include "network_services/http/result_codes.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

// The operation object of one request, made for each of the three callback types. Waiting,
// cancelling and progress are left to RequestController, which in turn asks this class about the
// callback and gives it the outcome through Report.
template <class Callback>
class AsyncHttpRequestController : public Implements<IHttpAsyncOperation2>,
                                   public RequestController {
 public:
  AsyncHttpRequestController(ITracer* tracer, const RequestSettings& request, Callback* callback)
      : RequestController(tracer, request), callback_(callback) {}
  ~AsyncHttpRequestController() { Trace(tracer_, kTraceInfo) << "~AsyncHttpRequestController"; }

  // Pure again, so that the class Object<> derives from this one supplies the counting.
  std::uint32_t AddRef() override = 0;
  std::uint32_t Release() override = 0;

  result_t Wait() override { return WaitUntilDone(); }
  result_t TimedWait(std::uint32_t milliseconds) override { return WaitUntilDone(milliseconds); }
  result_t Cancel() override { return RequestCancel(); }
  result_t GetRequestProgress(HttpProgressInfo* progress) override {
    return ReadProgress(progress);
  }
  // Points into this object, so it is good for as long as the caller holds the operation.
  Value* GetValue() override { return &value_; }

 private:
  bool HasCallback() const override { return static_cast<bool>(callback_); }
  result_t MapFailure(result_t result) const override {
    return MapFailureFor(callback_.get(), result);
  }

  // Builds a view on the stack for this single call, so a callback must copy what it wants to
  // keep. Without a callback there is nobody to tell, and the work is skipped.
  void Report(result_t result, const Response* response) override {
    if (!callback_) return;
    HttpResponseView view;
    if (response) {
      for (const auto& [name, value] : response->headers) view.headers.push_back({name, value});
      view.contentType = GetContentType(*response);
      view.statusCode = response->statusCode;
      if (response->redirectUrl) view.redirectUrl = *response->redirectUrl;
      // A response that names no effective URL gets the one the request was made with. The
      // redirect URL has no such substitute and stays unset.
      view.effectiveUrl = response->effectiveUrl ? *response->effectiveUrl : url_;
    }
    // Result and response are passed on independently: a failure may come with a response, and
    // without one the view is null. The exchange makes sure that the callback isn't called twice,
    // and drops its reference after the call.
    std::exchange(callback_, nullptr)->RequestCompleted(result, response ? &view : nullptr);
  }

  ObjectPtr<Callback> callback_;
  Value value_;
};

// Lives from its settings to its last request: the constructor converts the configuration and
// creates the client, and the destructor ends what is still running. In between, the configuration
// doesn't change, so the sending methods share just `pending_` and the client as changing state.
class HttpClientWrapperPpl : public Implements<IHttpRequestSender, IHttpRequestSender3,
                                               IHttpRequestSender4, IHttpRequestSender2>,
                             public ThreadOwner {
 public:
  HttpClientWrapperPpl(ClientEnvironment environment, const HttpClientConfig& config)
      : environment_(std::move(environment)),
        tracer_(MakePrefixTracer("httpcli ppl", environment_.tracer)),
        proxy_(config.proxySettings),
        keeps_connections_(config.connectionIdleTimeout != 0u),
        observer_(config.connectionObserver),
        certificate_handler_(config.certificateHandler) {
    Trace(tracer_, kTraceInfo) << "HttpClientWrapperPpl " << this;
    IServiceLocator* const locator = environment_.locator.get();
    ConvertedConfig converted = ConvertClientConfig(environment_, tracer_.get(), config);
    network_casablanca::HttpClientSettings& settings = converted.settings;
    // Where CA certificates are not used at all, the host's test roots are not added either.
    if (settings.serverAuthenticationStrategy != kDontUseCaCertificates) {
      converted.caCertificates.AddTestRoots(locator, tracer_.get());
    }
    // The blobs refer to `converted`. Both live until the constructor ends, and so outlast the
    // creation of the client below.
    const std::vector<CertificateBlob> certificates = converted.caCertificates.GetBlobs();
    settings.caCertificates = certificates;
    if (config.clientCertificateAuth)
      settings.clientCertificateAuth = *config.clientCertificateAuth;

    // The stack calls these only for a request, and none outlives this object.
    if (observer_) {
      settings.connectionObserver = std::bind_front(&HttpClientWrapperPpl::Observe, this);
    }
    if (certificate_handler_) {
      settings.certificatesHandler = std::bind_front(&HttpClientWrapperPpl::AcceptsChain, this);
    }
    // Kept in a member as well as in the settings, because the destructor has to stop it. It gets
    // a weak scheduler, so that it doesn't keep the I/O context alive.
    if (config.dnsResolver) {
      resolver_ = Object<AsyncCustomDnsResolverWrapper>::New(locator, config.dnsResolver,
                                                             environment_.io->GetWeakScheduler());
      settings.customDnsResolver = resolver_;
    }
    // Comes last, when the settings are complete. The client is optional for this reason: it can't
    // be made in the initializer list, before the settings exist.
    client_.emplace(locator, environment_.io, settings);
  }

  // The requests go first, since they may still use the client, the resolver and the two functions
  // bound to this object. The resolver is stopped when no request is left to ask it. Members are
  // destroyed after that.
  ~HttpClientWrapperPpl() {
    Trace(tracer_, kTraceInfo) << "~HttpClientWrapperPpl {" << this;
    RequestController::CancelAndWaitAll(tracer_.get(), pending_);
    if (resolver_) resolver_->Stop();
    Trace(tracer_, kTraceInfo) << "~HttpClientWrapperPpl }" << this;
  }

  IServiceLocator* GetServiceLocator() const { return environment_.locator.get(); }

  // IHttpRequestSender
  result_t SendRequestAsync(TextRange url, const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackA* callback,
                            IHttpAsyncOperation2** operation) override {
    return SendWithSni(ToView(url), {}, params, type, request_body, response_body, callback,
                       operation);
  }

  // IHttpRequestSender2
  result_t SendRequestAsync(const string_t& url, const string_t& sni,
                            const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackA* callback,
                            IHttpAsyncOperation2** operation) override {
    return SendWithSni(url, sni, params, type, request_body, response_body, callback, operation);
  }

  // IHttpRequestSender3
  result_t SendRequestAsync(TextRange url, const optional_t<ip_t>& address,
                            const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackA* callback,
                            IHttpAsyncOperation2** operation) override {
    return SendTo(url, address, params, type, request_body, response_body, callback, operation);
  }
  result_t SendRequestAsync(TextRange url, const optional_t<ip_t>& address,
                            const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackB* callback,
                            IHttpAsyncOperation2** operation) override {
    return SendTo(url, address, params, type, request_body, response_body, callback, operation);
  }
  result_t SendRequestAsync(TextRange, const ip_t*, const HttpRequestParamsBase&, RequestType, IIO*,
                            IIO*, IHttpRequestCallbackA*, IHttpAsyncOperation2**) override {
    // An address given by pointer is not supported. Neither the operation nor the callback is
    // touched.
    return eNotImplemented;
  }

  // IHttpRequestSender4
  result_t SendRequestAsync(TextRange url, const optional_t<ip_t>& address,
                            const HttpRequestParamsBase& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackC* callback,
                            IHttpAsyncOperation2** operation) override {
    return SendTo(url, address, params, type, request_body, response_body, callback, operation);
  }
  result_t SendRequestAsync(TextRange url, const HttpRequestParamsView& params, RequestType type,
                            IIO* request_body, IIO* response_body, IHttpRequestCallbackC* callback,
                            IHttpAsyncOperation2** operation) override {
    // Here the endpoint and its options come from the parameters themselves, so there is no
    // separate address as in SendTo.
    return Guarded(tracer_, nullptr, [&] {
      RequestSettings request = MakeRequest(ToView(url), params, type, request_body, response_body);
      if (params.endpoint) request.m_endpoint = *params.endpoint;
      request.endpointOptions = params.options;
      Start(std::move(request), callback, operation);
    });
  }

 private:
  // The common path of the two overloads with IHttpRequestCallbackA that take no address. They ask
  // for certificate errors to be hidden, which SendTo does not do even for the same callback type.
  result_t SendWithSni(string_view_t url, string_view_t sni, const HttpRequestParamsBase& params,
                       RequestType type, IIO* request_body, IIO* response_body,
                       IHttpRequestCallbackA* callback, IHttpAsyncOperation2** operation) {
    return Guarded(tracer_, nullptr, [&] {
      RequestSettings request = MakeRequest(url, params, type, request_body, response_body);
      request.customSni = sni;
      request.hideCertificateCheckErrors = true;
      Start(std::move(request), callback, operation);
    });
  }

  // A template because the callback's type has to reach Start, where it selects the controller.
  template <class Callback>
  result_t SendTo(TextRange url, const optional_t<ip_t>& address,
                  const HttpRequestParamsBase& params, RequestType type, IIO* request_body,
                  IIO* response_body, Callback* callback, IHttpAsyncOperation2** operation) {
    return Guarded(tracer_, nullptr, [&] {
      RequestSettings request = MakeRequest(ToView(url), params, type, request_body, response_body);
      // ToParamsView combines the address with the parameters into an endpoint. It is read just
      // when there is an address; otherwise the request keeps its default and the host is
      // resolved.
      if (address) request.m_endpoint = *ToParamsView(params, address).endpoint;
      Start(std::move(request), callback, operation);
    });
  }

  // Holds what all ways of sending have in common. SNI, endpoint and endpoint options are left for
  // the callers to add. It runs inside their Guarded, so it may raise.
  RequestSettings MakeRequest(string_view_t url, const HttpRequestParamsBase& params,
                              RequestType type, IIO* request_body, IIO* response_body) const {
    RequestSettings request = MakeRequestSettings(
        environment_, tracer_.get(),
        {url, type, params.connectTimeout, params.requestTimeout, request_body, response_body},
        proxy_);
    request.keepAlive = keeps_connections_;
    request.maxRedirectsCount = static_cast<std::uint16_t>(params.maxRedirectsCount);
    // The cryptor is passed as it is, possibly null, and a request without authorization doesn't
    // involve it.
    if (params.authorization.kind != HttpAuthorizationKind::kNone) {
      request.httpAuthorization =
          ConvertAuthorization(environment_.cryptor.get(), params.authorization);
    }
    // The headers are assigned before AddAcceptEncoding works on the request; in the other order
    // the assignment would wipe out what that adds. The same text then selects the decoders, so
    // that what is announced and what can be decoded agree.
    request.headers = CopyHeaders(params.headers);
    AddAcceptEncoding(request, ToView(params.acceptEncoding));
    request.useContentDecoders = GetContentDecoders(ToView(params.acceptEncoding));
    return request;
  }

  template <class Callback>
  void Start(RequestSettings request, Callback* callback, IHttpAsyncOperation2** operation) {
    // The controller reads the request here, so it must be made before the request is moved away
    // in the next call.
    const auto controller =
        Object<AsyncHttpRequestController<Callback>>::New(tracer_.get(), request, callback);
    // The bound function holds a plain pointer to the client. That works because the controller is
    // entered in `pending_`, and the destructor waits for it while the client still exists. The
    // operation pointer gives the caller a reference to the same controller.
    controller->Start(environment_, pending_, std::move(request),
                      std::bind_front(&network_casablanca::HttpClient::AddRequest, &*client_),
                      ObjectPtr<IHttpAsyncOperation2>(controller), operation);
  }

  // Runs on behalf of the stack, so an exception of the observer ends here in a trace line and
  // doesn't disturb the request.
  void Observe(ConnectionEvent event, const ConnectionInfo& connection) const {
    const result_t result = Guarded([&] {
      Trace(tracer_, kTraceDebug) << "Connection observer " << &observer_
                                  << " -> HandleConnectionEvent {";
      observer_.HandleConnectionEvent(event, connection);
      Trace(tracer_, kTraceDebug) << "Connection observer " << &observer_
                                  << " -> HandleConnectionEvent }";
    });
    if (Failed(result)) {
      Trace(tracer_, kTraceError) << "Observer throwed exception " << ResultCodeWithText{result};
    }
  }

  bool AcceptsChain(const CertificateRequestView& request,
                    range_t<const CertificateView*> chain) const {
    // Starts as a failure, so a handler that raises refuses the chain. Of the codes it can return
    // just sOk accepts, and other success codes refuse too.
    result_t verdict = eUnexpected;
    const result_t called =
        Guarded([&] { verdict = certificate_handler_->ValidateCertificateChain(request, chain); });
    if (Failed(called)) {
      Trace(tracer_, kTraceError) << "certificate handler throwed exception "
                                  << ResultCodeWithText{called};
    } else {
      Trace(tracer_, kTraceError) << "certificate handler returned " << ResultCodeWithText{verdict};
    }
    return verdict == sOk;
  }

  // Members are destroyed from the bottom up: the pending list, the client, then the resolver and
  // the handlers that it used. The environment goes last and with it the reference to the factory,
  // whose threads are needed until then.
  const ClientEnvironment environment_;
  const ObjectPtr<ITracer> tracer_;
  const optional_t<ProxySettings> proxy_;
  const bool keeps_connections_;
  const ConnectionObserver observer_;
  // May be null; AcceptsChain is then not bound, so it can use this without a test.
  const ObjectPtr<ICertificateHandler> certificate_handler_;
  ObjectPtr<AsyncCustomDnsResolverWrapper> resolver_;
  std::optional<network_casablanca::HttpClient> client_;
  // The requests that have been started and are not over yet. The destructor cancels and awaits
  // them through this list.
  RequestController::Pending pending_;
};

}  // namespace

ObjectPtr<IHttpRequestSender> CreateHttpClientWrapper(ClientEnvironment environment,
                                                      const HttpClientConfig& config) {
  // The configuration is read during construction, while the environment is moved in and kept.
  return Object<HttpClientWrapperPpl>::New(std::move(environment), config);
}

}  // namespace network_services::http_client
