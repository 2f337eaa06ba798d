// Stands between a request and the host's prompt for a proxy's credentials, which may answer on any
// thread, before it has said that it started, or while it is being cancelled.
#pragma once

#include <functional>
#include <mutex>

#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/tracer.h>

namespace network_services::http_client {

class AsyncPromptCallbacksProxy : public oxu::Implements<IAsyncPromptCallbacks> {
 public:
  explicit AsyncPromptCallbacksProxy(oxu::ITracer* tracer);
  ~AsyncPromptCallbacksProxy();

  oxu::result_t CompleteSuccess(const ProxySettings& settings) override;
  oxu::result_t CompleteError(oxu::result_t error) override;

  // The prompt has started. Without an answer yet, Cancel will cancel its operation.
  void SetPendingOperation(oxu::ObjectPtr<oxu::ITaskHandle> operation);

  // Calls `deliver` once, as soon as there is an answer: perhaps right now.
  void WhenCompleted(std::function<void()> deliver);

  // The answer is eCancelled, unless there is one.
  void Cancel();

  // The first answer. Only after `deliver` was called.
  oxu::result_t result() const { return result_; }
  const ProxySettings& settings() const { return settings_; }

 private:
  // Answers the operation that was pending.
  oxu::ObjectPtr<oxu::ITaskHandle> Complete(oxu::result_t result, const ProxySettings& settings);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  std::mutex mutex_;
  bool completed_ = false;
  oxu::result_t result_ = oxu::sOk;
  ProxySettings settings_;
  oxu::ObjectPtr<oxu::ITaskHandle> operation_;
  std::function<void()> deliver_;
};

}  // namespace network_services::http_client
