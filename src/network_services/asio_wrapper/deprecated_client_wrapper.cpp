#include "network_services/asio_wrapper/deprecated_client_wrapper.h"

#include <limits>
#include <mutex>

#include "network_services/asio_client/client/http_client.h"
#include "network_services/asio_wrapper/async_http_request_controller_deprecated.h"
#include "network_services/asio_wrapper/client_settings.h"
#include "network_services/asio_wrapper/request_arguments.h"
#include "network_services/http/argument_conversions.h"
#include "network_services/http/certificate_handlers.h"
#include "network_services/http/headers.h"
#include "network_services/http/request_trace.h"
#include "network_services/tls/settings/policy_digest.h"
#include "network_services/url/request_target.h"
#include "oxu/runtime/file/file.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

bytes_t ReadWholeFile(const wstring_t& path) {
  filesystem::File file;
  const result_t opened =
      file.Open(path, platform::kAccessRead | platform::kShareAll, platform::kOpenExisting);
  if (Failed(opened)) ThrowCheckResultFailedWithMessage(opened, wstring_t(u"Create ") + path);
  std::uint64_t size = 0;
  if (const result_t result = file.GetSize(&size); Failed(result)) {
    ThrowCheckResultFailedWithMessage(result, "File GetSize");
  }
  if (size > std::numeric_limits<std::uint32_t>::max()) ThrowCheckFailed();
  bytes_t content(size);
  std::uint32_t read = 0;
  ThrowIfFailed(file.Read(content.data(), size, &read));
  if (read != size) ThrowCheckFailed();
  return content;
}

class SyncRequestCallback : public Implements<IHttpClientRequestCallback> {
 public:
  explicit SyncRequestCallback(ITracer* tracer) : tracer_(tracer) {}

  result_t OnRequestCompleted(const HttpRequestInfo&, const HttpResponseParams& answer,
                              std::uint32_t) override {
    Trace(tracer_, kTraceInfo) << "<-OnRequestCompleted";
    result = Guarded([&] { response = answer; });
    return sOk;
  }
  result_t OnRequestFailed(const HttpRequestInfo&, result_t failure) override {
    Trace(tracer_, kTraceInfo) << "<-OnRequestFailed";
    result = failure;
    return sOk;
  }

  result_t result = eNotInitialized;
  HttpResponseParams response;

 private:
  const ObjectPtr<ITracer> tracer_;
};

// Its settings may change at any time, so each request gets a client of the stack to itself. These
// share the connections.
class HttpClientWrapperPplOldDeprecated
    : public Implements<IHttpClient, IHttpClientAcceptEncoding, IHttpClientRedirectProtocols,
                        IHttpClientCaCertificates, IHttpClientEncryptionInfo,
                        IHttpClientCertificateHandler> {
 public:
  HttpClientWrapperPplOldDeprecated(ClientEnvironment environment, const HttpClientConfig& config)
      : environment_(std::move(environment)),
        tracer_(MakePrefixTracer("httpcli v0 ppl", environment_.tracer)),
        proxy_(config.proxySettings),
        options_{ConvertClientConfig(environment_, tracer_.get(), config)},
        connections_(tracer_, environment_.io, GetPoolSettings(environment_.settings)) {
    Trace(tracer_, kTraceInfo) << "HttpClientWrapperPplOldDeprecated " << this;
    ObjectPtr<proxy_settings_provider::IProxySettingsProvider> provider;
    if (Failed(GetInterface(environment_.locator.get(), provider))) {
      Trace(tracer_, kTraceInfo)
          << "proxy_settings_provider::IProxySettingsProvider is not available";
    }
  }

  // The requests end before the destructor begins: a certificate handler is shown this client, and
  // must find it whole.
  template <class Counted>
  static void OnLastRelease(Counted* client, void (*destroy)(void*)) noexcept {
    client->destroy_ = destroy;
    const auto end = [](void* object) {
      auto* const self = static_cast<Counted*>(object);
      self->EndRequests();
      self->destroy_(object);
    };
    TearDown(client, end, client->environment_.locator.get());
  }

  result_t SetProxySettings(const HttpProxySettings*) override {
    Trace(tracer_, kTraceInfo) << kTag << "-> SetProxySettings ";
    return eInvalidState;
  }
  result_t GetProxySettings(HttpProxySettings*) override {
    Trace(tracer_, kTraceInfo) << kTag << "-> GetProxySettings ";
    return eInvalidState;
  }
  result_t SetErrorHandler(IHttpErrorHandler* handler) override {
    Trace(tracer_, kTraceInfo) << kTag << "-> SetErrorHandler " << handler;
    return eInvalidState;
  }

  result_t SetKeepAlive(bool enable, std::uint32_t idle_ms) override {
    Trace(tracer_, kTraceInfo) << kTag << "-> SetKeepAlive " << enable << " : " << idle_ms;
    return Change([&] { options_.keepAlive = enable; });
  }
  result_t SetAcceptEncoding(const string_t& encodings) override {
    Trace(tracer_, kTraceInfo) << kTag << "-> SetAcceptEncoding " << encodings;
    return Change([&] { options_.acceptEncoding = encodings; });
  }
  result_t SetRedirectProtocols(std::uint32_t protocols) override {
    Trace(tracer_, kTraceInfo) << kTag << "-> SetRedirectProtocols " << protocols;
    return Change([&] { options_.base.settings.supportedRedirectProtocols = protocols; });
  }
  result_t SetCaCertificateInfo(range_t<const byte_range_t*> certificates) override {
    Trace(tracer_, kTraceInfo) << kTag << "-> SetCaCertificateInfo " << certificates.size();
    return Change([&] {
      CaCertificateList list;
      for (const byte_range_t& certificate : certificates) list.Add(certificate, kCertificateDer);
      options_.derStore = std::move(list);
    });
  }
  result_t SetEncryptionInfo(const vector_t<CypherSuite>* suites) override {
    if (!suites) return eInvalidArgument;
    Trace(tracer_, kTraceInfo) << kTag << "-> SetEncryptionInfo " << suites->size();
    return Change([&] {
      if (!options_.base.strictTlsDisabled) options_.base.settings.tlsConfig.cypherSuites = *suites;
    });
  }
  result_t SetCertificateHandler(IHttpCertificateHandler* handler) override {
    Trace(tracer_, kTraceInfo) << kTag << "-> SetCertificateHandler " << handler;
    // The one before is released outside the lock.
    std::optional<ObjectPtr<IHttpCertificateHandler>> other(std::in_place, handler);
    return Change([&] {
      options_.base.settings.callbacksId = NewPolicyId();
      options_.certificateHandler.swap(other);
    });
  }

  result_t SendRequest(const wstring_t& url, const HttpRequestParams& params, RequestType type,
                       IIO* request_body, IIO* response_body,
                       HttpResponseParams* response) override {
    return Guarded(tracer_, nullptr, [&] {
      const auto callback = Object<SyncRequestCallback>::New(tracer_.get());
      ObjectPtr<IAsyncOperationController> operation;
      Start(url, params, type, request_body, response_body, callback.get(), operation.Ref(),
            /*synchronous=*/true);
      ThrowIfFailed(operation->Wait());
      if (response && Succeeded(callback->result)) *response = std::move(callback->response);
      return callback->result;
    });
  }

  result_t SendRequestAsync(const wstring_t& url, const HttpRequestParams& params, RequestType type,
                            IIO* request_body, IIO* response_body,
                            IHttpClientRequestCallback* callback,
                            IAsyncOperationController** operation) override {
    return Guarded(tracer_, nullptr, [&] {
      Start(url, params, type, request_body, response_body, callback, operation,
            /*synchronous=*/false);
    });
  }

 private:
  struct Options {
    ConvertedConfig base;
    bool keepAlive = true;
    string_t acceptEncoding = {};
    CaCertificateList derStore = {};
    // Once it was set, also to null, which accepts no chain that it is asked about.
    std::optional<ObjectPtr<IHttpCertificateHandler>> certificateHandler = {};
  };

  template <class Function>
  result_t Change(Function change) {
    return Guarded(tracer_, nullptr, [&] {
      const std::lock_guard guard(mutex_);
      change();
    });
  }

  Options CopyOptions() {
    const std::lock_guard guard(mutex_);
    return options_;
  }

  void Start(const wstring_t& url, const HttpRequestParams& params, RequestType type,
             IIO* request_body, IIO* response_body, IHttpClientRequestCallback* callback,
             IAsyncOperationController** operation, bool synchronous) {
    const Options options = CopyOptions();
    const string_t narrow = text::ToUtf8(url);
    RequestSettings request =
        MakeRequestSettings(environment_, tracer_.get(),
                            {narrow, ToRequestType(type), params.ConnectionTimeOut,
                             params.RequestTimeOut, request_body, response_body},
                            proxy_);
    request.hideCertificateCheckErrors = true;
    request.maxRedirectsCount = params.MaximumRedirectsCount;
    request.keepAlive = options.keepAlive;
    request.headers = CopyHeaders(params.HeaderFields);
    AddAcceptEncoding(request, options.acceptEncoding);

    const auto client = MakeClient(options, narrow, params.SslCerificatesFile);
    const auto controller =
        Object<AsyncHttpRequestControllerDeprecated>::New(tracer_.get(), request, callback);
    if (synchronous) controller->DeliverOnIoThread();
    controller->Start(environment_, pending_, std::move(request),
                      std::bind_front(&network_casablanca::HttpClientBase::AddRequest, &client),
                      ObjectPtr<IAsyncOperationController>(controller), operation);
  }

  // Also for a request that begins with http: a redirect may lead it to https, where the caller
  // means the same roots to hold.
  network_casablanca::HttpClientBase MakeClient(const Options& options, string_view_t url,
                                                const wstring_t& pem_file) {
    network_casablanca::HttpClientSettings settings = options.base.settings;
    CaCertificateList own = options.derStore;
    if (!own.empty()) {
      Trace(tracer_, kTraceInfo) << "Use DER certificates from certificate controller";
    } else if (!pem_file.empty()) {
      Trace(tracer_, kTraceInfo) << "Read PEM from file " << pem_file;
      // An http request goes out without it, and then can't be led to https.
      const result_t read = Guarded(tracer_, nullptr, [&] {
        const bytes_t pem = ReadWholeFile(pem_file);
        own.Add(pem, kCertificatePem);
      });
      if (network::IsHttpsScheme(network::ParseUrl(url).scheme)) ThrowIfFailed(read);
      if (Failed(read)) settings.supportedRedirectProtocols &= ~kRedirectToHttps;
    }
    if (settings.serverAuthenticationStrategy != kDontUseCaCertificates) {
      own.AddTestRoots(environment_.locator.get(), tracer_.get());
    }
    // Also without roots, where only a handler lets a server pass: this interface has no way to ask
    // that every server be accepted.
    settings.serverAuthenticationStrategy = kUseCaCertificates;
    const auto certificates = (own.empty() ? options.base.caCertificates : own).GetBlobs();
    settings.caCertificates = certificates;
    if (options.certificateHandler) {
      settings.certificatesHandler = std::bind_front(
          &HttpClientWrapperPplOldDeprecated::AcceptsChain, this, *options.certificateHandler);
    }
    return {environment_.locator.get(), tracer_, environment_.io, settings, connections_};
  }

  void EndRequests() {
    Trace(tracer_, kTraceInfo) << "~HttpClientWrapperPplOldDeprecated { " << this;
    RequestController::CancelAndWaitAll(tracer_.get(), pending_);
    connections_.CancelAndWait();
    Trace(tracer_, kTraceInfo) << "~HttpClientWrapperPplOldDeprecated } " << this;
  }

  bool AcceptsChain(const ObjectPtr<IHttpCertificateHandler>& handler,
                    const CertificateRequestView& request, range_t<const CertificateView*> chain) {
    bool accepted = false;
    const result_t called = Guarded([&] {
      const HttpRequestInfo info{text::ToWideLossy(ToView(request.url)), request.type, {}};
      std::vector<CertificateCheckResult> results;
      for (const CertificateView& entry : chain) results.push_back({entry.der, entry.status});
      const result_t result =
          handler ? OnHttpsValidateCertificates(*handler.get(), this, info, results, &accepted)
                  : eNotFound;
      Trace(tracer_, kTraceInfo) << "certificate handler returned " << accepted << "; result "
                                 << ResultCodeWithText{result};
    });
    if (Succeeded(called)) return accepted;
    Trace(tracer_, kTraceError) << "certificate handler throwed exception "
                                << ResultCodeWithText{called};
    return false;
  }

  const ClientEnvironment environment_;
  const ObjectPtr<ITracer> tracer_;
  const optional_t<ProxySettings> proxy_;
  std::mutex mutex_;
  Options options_;
  network_casablanca::ClientConnections connections_;
  RequestController::Pending pending_;
  void (*destroy_)(void*) = nullptr;
};

}  // namespace

ObjectPtr<IHttpClient> CreateDeprecatedHttpClientWrapper(ClientEnvironment environment,
                                                         const HttpClientConfig& config) {
  return Object<HttpClientWrapperPplOldDeprecated>::New(std::move(environment), config);
}

}  // namespace network_services::http_client
