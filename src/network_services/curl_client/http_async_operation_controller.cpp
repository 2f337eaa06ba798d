#include "network_services/curl_client/http_async_operation_controller.h"

#include "network_services/curl_client/route/kerberos_token.h"
#include "network_services/http/error_statistics.h"
#include "network_services/http/printers.h"
#include "network_services/http/result_codes.h"
#include "network_services/http/thread_pool_context.h"
#include "network_services/tls/certificates/chain_info.h"

namespace network_services::http_client {

using oxu::eCancelled;
using oxu::eTimeout;
using oxu::Failed;
using oxu::Guarded;
using oxu::kTraceDebug;
using oxu::kTraceError;
using oxu::kTraceInfo;
using oxu::kTraceNotable;
using oxu::kTraceWarning;
using oxu::ObjectPtr;
using oxu::result_t;
using oxu::sOk;
using oxu::Trace;

using Controller = HttpAsyncOperationController;

namespace {

constexpr std::uint16_t kUseProxy = 305;
constexpr std::uint16_t kExpectationFailed = 417;
constexpr int kMostVainAttempts = 4;

const ImpersonationHelper& GetImpersonation(const ClientContext& context) {
  return context.facades.transfers->processor().impersonation();
}

}  // namespace

Controller::HttpAsyncOperationController(oxu::ITracer* tracer, ClientContext client,
                                         RequestDescription description)
    : log_(tracer, this) {
  Trace(tracer, kTraceNotable) << kTag << "HttpAsyncOperationController " << this;
  Request& request = request_.emplace(log_, std::move(client), std::move(description));
  const ClientSettings& settings = request.settings;
  route_.emplace(
      log_, ProxyRoute::Sources{.provider = settings.proxy_provider.get(),
                                .custom = settings.custom_proxy ? &*settings.custom_proxy : nullptr,
                                .cryptor = request.services.cryptor.get(),
                                .cache = request.context.caches.proxy_auth,
                                .current_user = GetImpersonation(request.context),
                                .auth_flags = settings.proxy_auth_flags,
                                .unix_socket = !request.unix_socket.empty()});
  resolution_.emplace(log_, request.resolvers, request.context.caches.resolver_fallback,
                      request.context.locator);
  effective_url_ = request.url.text;
  Trace(tracer, kTraceNotable) << kTag << "New request (Req " << this
                               << "): " << MaskedUrl{request.url.text}
                               << ": Registering request. http client "
                               << request.context.client.get() << "; http factory "
                               << request.context.factory;
}

Controller::~HttpAsyncOperationController() {
  Trace(log_.tracer(), kTraceNotable)
      << kTag << "~HttpAsyncOperationController " << this << " : " << MaskedUrl{effective_url_};
}

void Controller::StartRequest() {
  const ObjectPtr<ThreadPoolFacade> executor = request_->context.facades.executor;
  executor->AddThreadPoolTask([self = ObjectPtr(this)] { self->RunStep(&Controller::FirstStep); });
}

void Controller::RunStep(Step step) {
  Turn turn = Turn::kFinished;
  const result_t result = Guarded(log_.tracer(), kTag, [&] { turn = (this->*step)(); });
  if (Failed(result)) Fail(result);
  if (turn == Turn::kFinished) FinishRequest();
}

// When the executor has no thread for it, the step runs in place: a request must end.
std::function<void()> Controller::Continuation(Step step) {
  return [self = ObjectPtr(this), executor = request_->context.facades.executor, step] {
    const auto run = [self, step] { self->RunStep(step); };
    if (Failed(Guarded(self->log_.tracer(), kTag, [&] { executor->AddThreadPoolTask(run); })))
      run();
  };
}

Controller::Turn Controller::FirstStep() {
  request_->TraceDescription();
  return ResolveProxyAndPrepare();
}

Controller::Turn Controller::ResolveProxyAndPrepare() {
  ThrowIfCancelled();
  const CurlUrl& url = request_->url;
  if (route_->HasSource()) {
    route_->ResolveProxyForRequest(url.text, url.https,
                                   request_->SendsBody() && request_->bodies.CanSeek(),
                                   request_->ConnectTimeout());
  } else {
    own_proxy_ = request_->settings.GetProxy();
    if (own_proxy_.Host.empty()) log_(kTraceDebug) << " Default proxy settings were not found";
  }
  return PrepareTransfer();
}

void Controller::TakeProxy() {
  const Request& request = *request_;
  if (!request.unix_socket.empty()) {
    proxy_ = {};
  } else if (route_->HasSource()) {
    proxy_ = route_->Record();
  } else {
    proxy_ = CurlProxyRecord::From(own_proxy_);
    if (proxy_.credentials.type == kProxyAuthNegotiate) {
      proxy_.token = MakeKerberosToken(log_, proxy_.credentials, proxy_.host,
                                       GetImpersonation(request.context));
    }
  }
  if (request.proxy_ntlm.left_out) proxy_.credentials = {};
  log_(kTraceWarning) << ": ProxySettingsForUrl for " << MaskedUrl{request.url.text} << " "
                      << proxy_;
}

Controller::Turn Controller::PrepareTransfer() {
  ThrowIfCancelled();
  TakeProxy();
  ThrowIfCancelled();
  Request& request = *request_;
  request.on_proxy_passed = route_->MakeSuccessReport();
  request.lends_log_on_to_proxy =
      proxy_.credentials.type == kProxyAuthNegotiate || AsksWinbind(proxy_.credentials);
  SetUrls(request.url.text, {});
  const result_t rewound =
      Guarded(log_.tracer(), kTag, [&] { request.bodies.ResetInputOutputIo(); });
  if (Failed(rewound)) {
    // What it was to be sent again for is the result, unless that was an answer.
    Fail(Failed(outcome_.result) ? outcome_.result : rewound);
    return Turn::kFinished;
  }
  outcome_ = {};
  progress_.BeginTransfer();
  prepared_ = std::make_shared<Transfer>(request, proxy_, progress_);
  if (!request.unix_socket.empty()) {
    log_(kTraceInfo) << ": don't perform resolve for unix socket";
    return AddToProcessor();
  }

  const bool via_proxy = !proxy_.host.empty();
  request.timings.OnStart(RequestPhase::kDnsResolve);
  const bool resolved =
      resolution_->PerformDnsResolve({.url_host = request.url.host,
                                      .host = via_proxy ? proxy_.host : request.url.host,
                                      .port = via_proxy ? proxy_.port : request.url.port,
                                      .is_proxy = via_proxy,
                                      .timeout_ms = request.ConnectTimeout()},
                                     stop_.GetToken(), Continuation(&Controller::AddToProcessor));
  return resolved ? AddToProcessor() : Turn::kHandedOn;
}

Controller::Turn Controller::AddToProcessor() {
  std::shared_ptr<Transfer> transfer = std::move(prepared_);
  if (request_->unix_socket.empty()) {
    request_->timings.OnStop(RequestPhase::kDnsResolve);
    ThrowIfCancelled();
    const result_t result = Guarded(log_.tracer(), kTag, [&] {
      const std::string entry = resolution_->OnStopDnsResolve();
      if (!entry.empty()) transfer->AddResolveEntry(entry);
    });
    if (Failed(result)) {
      transfer.reset();
      Fail(result);
      return Decide();
    }
  }

  // The next step begins by taking this lock, and Cancel either sees the transfer or is seen here.
  const std::lock_guard lock(mutex_);
  ThrowIfCancelled();
  transfer->Start(Continuation(&Controller::SubRequestCompleted));
  running_ = std::move(transfer);
  return Turn::kHandedOn;
}

Controller::Turn Controller::SubRequestCompleted() {
  std::unique_lock lock(mutex_);
  std::shared_ptr<Transfer> transfer = std::move(running_);
  lock.unlock();
  outcome_ = transfer->TakeOutcome();
  transfer.reset();

  const result_t result = outcome_.result;
  log_(kTraceInfo) << " SubRequestCompleted " << HttpsResultCodeWithText(result) << ": status "
                   << outcome_.response.StatusCode << " " << MaskedUrl{request_->url.text};
  if ((result == eCancelled || result == eTimeout) && resolution_->left_to_libcurl()) {
    HttpInit::MarkCanceledRequest();
  }
  if (outcome_.met_ending_connection && ++request_->vain_attempts < kMostVainAttempts) {
    log_(kTraceInfo) << ": the server was ending the connection; sending again on a new one";
    return PrepareTransfer();
  }
  if (result == sOk && outcome_.response.StatusCode == kExpectationFailed &&
      request_->AsksBeforeBody()) {
    log_(kTraceInfo) << ": the server knows no \"Expect\"; sending again without it";
    request_->expect_refused = true;
    return PrepareTransfer();
  }
  if (outcome_.lacks_body) {
    log_(kTraceInfo) << ": nobody has asked for a log-on; sending again without it";
    (outcome_.needless_at_server ? request_->server_ntlm : request_->proxy_ntlm).left_out = true;
    return PrepareTransfer();
  }
  // A proxy whose scheme was left open has named those that it takes.
  if (Failed(result) &&
      (result != eProxyConnectNoAuth || proxy_.credentials.type != kProxyAuthAny)) {
    log_(kTraceDebug) << " Clear http response parameters";
    outcome_.response = {};
  }
  if (!outcome_.redirect_url.empty()) SetUrls(outcome_.redirect_url, outcome_.redirect_url);
  return Decide();
}

Controller::Turn Controller::Decide() {
  const result_t result = outcome_.result;
  const std::uint16_t status = outcome_.response.StatusCode;
  const bool wants_credentials =
      result == eProxyConnectNoAuth || status == kProxyAuthenticationRequired;
  NtlmLogOn& log_on = wants_credentials ? request_->proxy_ntlm : request_->server_ntlm;
  if ((wants_credentials || outcome_.server_asks) && log_on.left_out) {
    // Who asks after all gets it, once: who alternates would go on for ever.
    if (std::exchange(log_on.asked_late, true)) return Turn::kFinished;
    log_on.left_out = false;
    return PrepareTransfer();
  }
  // A redirect's target or the next proxy may ask for the log-on.
  request_->server_ntlm = request_->proxy_ntlm = {};
  if (result == sOk && !outcome_.redirect_url.empty() &&
      IsFollowedRedirect(*request_, status, outcome_.response.HeaderFields)) {
    return FollowRedirect();
  }
  if (!route_->HasSource()) {
    return wants_credentials || status == kUseProxy ? AskErrorHandler() : Turn::kFinished;
  }
  // Whatever the server says, the proxy has let the request pass.
  if (result == sOk && !wants_credentials) route_->ReportProxySuccess();
  if (wants_credentials || result == eTimeout || result == eCouldntResolveProxy ||
      result == eCouldntConnect) {
    return ProxyAuthRetry();
  }
  return Turn::kFinished;
}

Controller::Turn Controller::FollowRedirect() {
  const std::string& location = outcome_.redirect_url;
  const std::uint32_t most = request_->params.MaximumRedirectsCount;
  const std::uint32_t protocols = request_->settings.redirect_protocols;
  log_(kTraceInfo) << " Redirect response " << outcome_.response.StatusCode << ": Redirect count "
                   << redirects_ + 1 << "/ " << most << " " << MaskedUrl{location} << " from "
                   << MaskedUrl{request_->url.text};
  route_->ReportProxySuccess();
  if (++redirects_ > most) {
    log_(kTraceError) << " Too many redirects";
    outcome_.result = eTooManyRedirects;
    return Turn::kFinished;
  }
  CurlUrl target = CurlUrl::ParseLocation(location);
  if (!IsRedirectAllowed(target.https, protocols)) {
    log_(kTraceError) << " Redirect to " << MaskedUrl{location} << " is not allowed: " << protocols;
    outcome_.result = eUnsupportedProtocol;
    return Turn::kFinished;
  }
  request_->Redirect(std::move(target));
  return ResolveProxyAndPrepare();
}

Controller::Turn Controller::ProxyAuthRetry() {
  if (stop_.IsStopRequested()) return Turn::kFinished;
  route_->ReportProxyFailure(outcome_.result, outcome_.response.StatusCode);
  // It may be the server that is slow, and not the proxy.
  if (outcome_.result == eTimeout && outcome_.may_be_carried_out) return Turn::kFinished;
  switch (route_->ProxyAuthRetry(outcome_.result, outcome_.response, [&](const auto& proxy) {
    return GetProxyAuthenticationAsync(proxy);
  })) {
    case ProxyRoute::Next::kRetry:
      return PrepareTransfer();
    case ProxyRoute::Next::kPrompt:
      ObjectPtr(prompt_)->WhenCompleted(Continuation(&Controller::DeliverPromptAuthCallback));
      return Turn::kHandedOn;
    case ProxyRoute::Next::kGiveUp:
      break;
  }
  return Turn::kFinished;
}

bool Controller::GetProxyAuthenticationAsync(const ProxySettings& proxy) {
  IProxySettingsProvider* const provider = request_->settings.proxy_provider.get();
  if (!provider) {
    log_(kTraceInfo) << ": GetProxyAuthenticationAsync NotAvailable";
    return false;
  }
  const auto prompt = oxu::Object<AsyncPromptCallbacksProxy>::New(log_.tracer());
  ObjectPtr<oxu::ITaskHandle> operation;
  if (const result_t result =
          provider->GetProxyAuthenticationAsync(proxy, prompt.get(), operation.Ref());
      Failed(result)) {
    log_(kTraceInfo) << ": GetProxyAuthenticationAsync failed " << HttpsResultCodeWithText(result);
    return false;
  }
  log_(kTraceInfo) << ": GetProxyAuthenticationAsync succeeded. Waiting for request";
  prompt->SetPendingOperation(std::move(operation));
  {
    const std::lock_guard lock(mutex_);
    prompt_ = prompt;
  }
  if (stop_.IsStopRequested()) prompt->Cancel();
  return true;
}

Controller::Turn Controller::DeliverPromptAuthCallback() {
  log_(kTraceInfo) << ": DeliverPromptAuthCallback";
  std::unique_lock lock(mutex_);
  const ObjectPtr<AsyncPromptCallbacksProxy> prompt = std::move(prompt_);
  lock.unlock();
  ThrowIfCancelled();

  const bool goes_on = Failed(prompt->result()) ? route_->OnPromptFailed(prompt->result())
                                                : route_->OnPromptAnswered(prompt->settings());
  return goes_on ? PrepareTransfer() : Turn::kFinished;
}

Controller::Turn Controller::AskErrorHandler() {
  const ObjectPtr<IHttpErrorHandler> handler = request_->settings.GetErrorHandler();
  if (!handler || stop_.IsStopRequested()) return Turn::kFinished;
  const std::uint16_t status =
      Failed(outcome_.result) ? kProxyAuthenticationRequired : outcome_.response.StatusCode;
  if (handler->OnHttpError(request_->context.client.get(), status, request_->Info(request_->params),
                           &own_proxy_) != sOk) {
    return Turn::kFinished;
  }
  log_(kTraceInfo) << ": try specified proxy: " << CurlProxyRecord::From(own_proxy_);
  return PrepareTransfer();
}

// Whatever fails here, the caller hears the result and the waits end.
void Controller::FinishRequest() {
  const HttpResponseParams& response = outcome_.response;
  log_(kTraceNotable) << " FinishRequest ";
  prepared_.reset();
  if (Failed(outcome_.result)) {
    log_(kTraceNotable) << " failed: " << HttpsResultCodeWithText(outcome_.result);
  } else {
    log_(kTraceNotable) << " succeeded: " << response.StatusCode
                        << ", content-type: " << response.DataContentType
                        << ", hdrs: " << response.HeaderFields.size() << ", bytes "
                        << ProgressText{progress_.Get()};
  }
  Guarded(log_.tracer(), kTag, [&] { resolution_->OnRequestFinished(outcome_.result); });
  Guarded(log_.tracer(), kTag, [&] { ReportHttpsErrors(); });
  Guarded(log_.tracer(), kTag, [&] { ReportStatistics(); });
  Guarded(log_.tracer(), kTag, [&] { DeliverClientCallbacks(); });
  FireAndClean();
}

void Controller::ReportHttpsErrors() {
  VerificationErrors& errors = request_->https_errors;
  if (outcome_.result == eSslConnectError && errors.empty()) {
    log_(kTraceInfo) << " general eSslConnectError";
    errors.verification.push_back({.code = eSslConnectError,
                                   .host = oxu::string_t(request_->ServerName()),
                                   .endpoint = outcome_.endpoint,
                                   .chain = {}});
  }
  if (!Failed(outcome_.result) || errors.empty()) return;
  const bool wanted = request_->settings.Has(kNeedToReportHttpsErrors);
  log_(kTraceInfo) << " <- HttpsErrorOccurs: " << errors << ": needToReport: " << wanted;
  const ObjectPtr<IHttpsErrorSink>& sink = request_->services.error_sink;
  if (wanted && sink) sink->HttpsErrorOccurs(errors);
}

void Controller::ReportStatistics() {
  const Request& request = *request_;
  const std::uint16_t status = outcome_.response.StatusCode;
  const bool reported = Failed(outcome_.result) || IsReportedHttpStatus(status);
  if (!reported && !log_.Wants(kTraceDebug)) return;

  const bool via_proxy = !proxy_.host.empty();
  HttpErrorInfo info =
      MakeErrorInfo({.stack = kHttpStackLibcurl,
                     .type = request.type,
                     .server = via_proxy ? oxu::ip_endpoint_t() : outcome_.endpoint,
                     .url = request.url.text,
                     .https = request.url.https,
                     .http2 = outcome_.http2,
                     .tls = request.settings.tls->config,
                     .proxy_auth = ProxyAuthValue(via_proxy, proxy_.credentials.type),
                     .result = outcome_.result,
                     .status = status,
                     .timings = request.timings});
  info.underlyingLibraryErrorCode = static_cast<std::uint64_t>(outcome_.code);
  info.underlyingLibraryErrorType = kLibraryLibcurl;
  log_(kTraceDebug) << " HttpErrorInfo: " << info;

  if (request.settings.Has(kStatisticsClient)) {
    log_(kTraceDebug) << " HttpErrorInfo is disabled";
  } else if (reported) {
    ObjectPtr<IHttpQualityStatSender> sender;
    if (Failed(oxu::GetInterface(&request.context.locator, sender))) {
      log_(kTraceWarning) << " HttpErrorInfo was'nt sent: no IHttpQualityStatSender iface";
    } else {
      sender->SendHttpErrorInfoStat(info);
    }
  }
}

void Controller::DeliverClientCallbacks() {
  Request& request = *request_;
  log_(kTraceInfo) << " DeliverClientCallbacks " << HttpsResultCodeWithText(outcome_.result)
                   << " request_duration " << request.timings.ElapsedMilliseconds();
  request.bodies.ReleaseOutput();  // a file is the caller's alone when it hears of it
  const ObjectPtr<IHttpRequestCallback> callback = std::move(request.callback);
  if (!callback) return void(log_(kTraceDebug) << " no callback was provided");

  HttpRequestInfo info;
  if (const result_t result =
          Guarded(log_.tracer(), kTag, [&] { info = request.Info(std::move(request.params)); });
      Failed(result)) {
    Fail(result);
  }
  {
    const std::lock_guard lock(mutex_);
    calling_back_ = std::this_thread::get_id();
  }
  log_(kTraceDebug) << " Call user callback {";
  Guarded(log_.tracer(), kTag, [&] {
    return callback->OnConnectionInfo(this, MakeConnectionInfo(request, proxy_, outcome_));
  });
  callback->OnCompleted(this, outcome_.result, info, outcome_.response, redirect_url_,
                        effective_url_);
  log_(kTraceDebug) << " Call user callback }";
}

// Who has waited finds all of the caller's objects released, and the client too.
void Controller::FireAndClean() {
  log_(kTraceInfo) << " FireAndClean ";
  resolution_.reset();
  route_.reset();
  request_.reset();
  proxy_ = {};
  own_proxy_ = {};
  const std::lock_guard lock(mutex_);
  finished_ = true;
  finished_signal_.notify_all();
}

void Controller::Fail(result_t result) {
  outcome_.result = result;
  outcome_.response = {};
}

void Controller::ThrowIfCancelled() const {
  if (stop_.IsStopRequested()) {
    oxu::ThrowCheckResultFailedWithMessage(eCancelled, "Request was cancelled");
  }
}

void Controller::SetUrls(std::string_view effective, std::string_view redirect) {
  const std::lock_guard lock(mutex_);
  effective_url_ = effective;
  redirect_url_ = redirect;
}

result_t Controller::Cancel() {
  log_(kTraceNotable) << " cancel";
  if (!stop_.RequestStop()) {
    log_(kTraceNotable) << ": not working";
    return sOk;
  }
  std::unique_lock lock(mutex_);
  if (running_) {
    Guarded(log_.tracer(), kTag, [&] { running_->processor().CancelRequest(running_); });
  }
  log_(kTraceNotable) << ": cancelled " << MaskedUrl{effective_url_};
  const ObjectPtr<AsyncPromptCallbacksProxy> prompt = prompt_;
  lock.unlock();
  if (prompt) {
    log_(kTraceInfo) << ": CancelAndIgnoreCallbacks proxy get auth";
    prompt->Cancel();
  }
  return sOk;
}

result_t Controller::Wait() {
  const result_t result = WaitUntilFinished(std::nullopt);
  log_(kTraceDebug) << " Wait result " << HttpsResultCodeWithText(result);
  return result;
}

result_t Controller::TimedWait(std::uint32_t milliseconds) {
  const result_t result = WaitUntilFinished(milliseconds);
  log_(kTraceDebug) << " TimedWait result " << HttpsResultCodeWithText(result) << " timeout "
                    << milliseconds;
  return result;
}

result_t Controller::WaitUntilFinished(std::optional<std::uint32_t> milliseconds) {
  const auto finished = [&] { return finished_; };
  {
    const std::lock_guard lock(mutex_);
    if (finished_) return sOk;
    if (calling_back_ == std::this_thread::get_id()) return oxu::eInvalidState;
  }
  const ScopedPoolWait waiting;
  std::unique_lock lock(mutex_);
  if (!milliseconds) finished_signal_.wait(lock, finished);
  const std::chrono::milliseconds limit(milliseconds.value_or(0));
  return finished_signal_.wait_for(lock, limit, finished) ? sOk : eTimeout;
}

result_t Controller::GetProgress(HttpProgressInfo* progress) {
  if (!progress) return oxu::eInvalidArgument;
  const std::lock_guard lock(mutex_);
  *progress = progress_.Get();
  return finished_ ? sOk : oxu::sFalse;
}

result_t Controller::GetRedirectUrl(oxu::string_t* url) {
  if (!url) return oxu::eInvalidArgument;
  const std::lock_guard lock(mutex_);
  if (redirect_url_.empty()) return oxu::eInvalidState;
  return Guarded([&] { *url = redirect_url_; });
}

result_t Controller::GetEffectiveUrl(oxu::string_t* url) {
  if (!url) return oxu::eInvalidArgument;
  const std::lock_guard lock(mutex_);
  return Guarded([&] { *url = effective_url_; });
}

}  // namespace network_services::http_client
