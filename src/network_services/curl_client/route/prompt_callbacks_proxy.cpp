#include "network_services/curl_client/route/prompt_callbacks_proxy.h"

#include "network_services/http/request_trace.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

constexpr char kPromptProxyName[] = "AsyncPromptCallbacksProxy ";

}  // namespace

AsyncPromptCallbacksProxy::AsyncPromptCallbacksProxy(ITracer* tracer) : tracer_(tracer) {
  Trace(tracer_, kTraceDebug) << kTag << kPromptProxyName << this;
}

AsyncPromptCallbacksProxy::~AsyncPromptCallbacksProxy() {
  Trace(tracer_, kTraceDebug) << kTag << "~" << kPromptProxyName << this;
}

result_t AsyncPromptCallbacksProxy::CompleteSuccess(const ProxySettings& settings) {
  Trace(tracer_, kTraceInfo) << kTag << kPromptProxyName << this << " CompleteSuccess";
  Complete(sOk, settings);
  return sOk;
}

result_t AsyncPromptCallbacksProxy::CompleteError(result_t error) {
  Trace(tracer_, kTraceInfo) << kTag << kPromptProxyName << this << " CompleteError "
                             << ResultCodeWithText{error};
  Complete(Failed(error) ? error : eUnexpected, {});
  return sOk;
}

void AsyncPromptCallbacksProxy::SetPendingOperation(ObjectPtr<ITaskHandle> operation) {
  const std::lock_guard lock(mutex_);
  if (!completed_) operation_.swap(operation);
}

void AsyncPromptCallbacksProxy::WhenCompleted(std::function<void()> deliver) {
  {
    const std::lock_guard lock(mutex_);
    if (!completed_) return deliver_.swap(deliver);
  }
  deliver();
}

void AsyncPromptCallbacksProxy::Cancel() {
  const ObjectPtr<ITaskHandle> operation = Complete(eCancelled, {});
  if (!operation) return;
  Trace(tracer_, kTraceInfo) << kTag << kPromptProxyName << this << " Cancel with controller "
                             << operation.get();
  operation->Cancel();
}

ObjectPtr<ITaskHandle> AsyncPromptCallbacksProxy::Complete(result_t result,
                                                           const ProxySettings& settings) {
  std::unique_lock lock(mutex_);
  if (std::exchange(completed_, true)) return nullptr;
  result_ = Guarded(tracer_, kTag, [&] {
    settings_ = settings;
    return result;
  });
  ObjectPtr<ITaskHandle> operation = std::move(operation_);
  const std::function<void()> deliver = std::exchange(deliver_, nullptr);
  lock.unlock();
  if (deliver) deliver();
  return operation;
}

}  // namespace network_services::http_client
