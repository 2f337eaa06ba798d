// Runs one request: a chain of transfers, then the caller's callback.
//
// The request is in one place at a time. A step runs on the executor, and either finishes the
// request or hands it, as its last act, to a lookup, a prompt or the processor, whose end posts the
// next step. So the steps need no lock; cancelling only hurries whoever has the request, and there
// is just one way to the callback.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "network_services/curl_client/operations.h"
#include "network_services/curl_client/route/prompt_callbacks_proxy.h"
#include "network_services/curl_client/transfer/transfer.h"

namespace network_services::http_client {

class HttpAsyncOperationController
    : public oxu::Implements<IAsyncOperationWithProgress, IHttpProgressSource, IHttpRedirectInfo> {
 public:
  HttpAsyncOperationController(oxu::ITracer* tracer, ClientContext client,
                               RequestDescription description);
  ~HttpAsyncOperationController();

  // When this raises, the callback is never called.
  void StartRequest();

  // The waits answer eInvalidState inside the request's own callback.
  oxu::result_t Wait() override;
  oxu::result_t TimedWait(std::uint32_t milliseconds) override;
  oxu::result_t Cancel() override;
  oxu::result_t GetProgress(HttpProgressInfo* progress) override;
  oxu::result_t GetRedirectUrl(oxu::string_t* url) override;
  oxu::result_t GetEffectiveUrl(oxu::string_t* url) override;

  // Only after a wait has succeeded.
  oxu::result_t result() const { return outcome_.result; }
  HttpResponseParams TakeResponse() { return std::move(outcome_.response); }

 private:
  // After kHandedOn another thread may be running the next step already: nothing may be touched.
  enum class Turn { kHandedOn, kFinished };
  using Step = Turn (HttpAsyncOperationController::*)();

  void RunStep(Step step);
  std::function<void()> Continuation(Step step);

  Turn FirstStep();
  Turn ResolveProxyAndPrepare();
  void TakeProxy();
  Turn PrepareTransfer();
  Turn AddToProcessor();
  Turn SubRequestCompleted();
  Turn Decide();
  Turn FollowRedirect();
  Turn ProxyAuthRetry();
  bool GetProxyAuthenticationAsync(const ProxySettings& proxy);
  Turn DeliverPromptAuthCallback();
  Turn AskErrorHandler();

  void FinishRequest();
  void ReportHttpsErrors();
  void ReportStatistics();
  void DeliverClientCallbacks();
  void FireAndClean();

  void Fail(oxu::result_t result);
  void ThrowIfCancelled() const;
  void SetUrls(std::string_view effective, std::string_view redirect);
  oxu::result_t WaitUntilFinished(std::optional<std::uint32_t> milliseconds);

  const RequestLog log_;
  const oxu::CancellationSource stop_;
  ProgressCounter progress_;

  // The steps' own. The first three are gone when the request has finished.
  std::optional<Request> request_;
  std::optional<ProxyRoute> route_;
  std::optional<NameResolution> resolution_;
  HttpProxySettings own_proxy_;  // the client's, or its error handler's
  CurlProxyRecord proxy_;
  std::shared_ptr<Transfer> prepared_;
  TransferOutcome outcome_;
  std::uint32_t redirects_ = 0;

  // Shared with the callers; the steps write these under the lock.
  std::mutex mutex_;
  std::condition_variable finished_signal_;
  bool finished_ = false;
  std::thread::id calling_back_;
  std::shared_ptr<Transfer> running_;
  oxu::ObjectPtr<AsyncPromptCallbacksProxy> prompt_;
  oxu::string_t effective_url_;
  oxu::string_t redirect_url_;
};

}  // namespace network_services::http_client
