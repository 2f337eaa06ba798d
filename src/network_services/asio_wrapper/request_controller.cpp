#include "network_services/asio_wrapper/request_controller.h"

#include <mutex>

#include "network_services/asio_wrapper/thread_pool_task.h"
#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/http/result_codes.h"
#include "network_services/http/thread_pool_context.h"
#include "network_services/socket/trace_prefix.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::http_client {

using namespace oxu;
using network_casablanca::HttpResponse;
using network_casablanca::RequestSettings;

struct RequestController::RequestProgressHolder {
  void Set(const HttpProgressInfo& value) {
    const std::lock_guard guard(mutex);
    progress = value;
  }
  HttpProgressInfo Get() {
    const std::lock_guard guard(mutex);
    return progress;
  }

  std::mutex mutex;
  HttpProgressInfo progress;
};

RequestController::RequestController(ITracer* client_tracer, const RequestSettings& request)
    : tracer_(MakePrefixTracer(
          MakeObjectTracePrefix("req", reinterpret_cast<std::uintptr_t>(this) & 0xFFFF),
          client_tracer)),
      url_(request.url),
      method_(request.method),
      client_tracer_(client_tracer),
      progress_(std::make_shared<RequestProgressHolder>()) {
  ThrowIfFailed(done_.Create(/*auto_reset=*/false));
}

void RequestController::StartRequestChain(const ClientEnvironment& environment, Pending& pending,
                                          RequestSettings request, const Send& send) {
  CheckHeaders(request.headers);
  request.httpProgressInfo = [holder = progress_](const auto& progress) { holder->Set(progress); };
  const ObjectPtr<RequestController> self(this);
  pending.Add(self);
  try {
    Trace(client_tracer_, kTraceInfo)
        << "-> New request " << this << " : " << HttpMethodToString(method_) << " '"
        << MaskedUrl{url_} << "'";
    Finish(environment, pending, send(std::move(request), cancel_.GetToken(), tracer_.get()));
  } catch (...) {
    Trace(client_tracer_, kTraceError) << "Exception during request creation";
    cancel_.RequestStop();
    pending.Remove(self);
    throw;
  }
}

Task<> RequestController::Finish(const ClientEnvironment& environment, Pending& pending,
                                 Task<HttpResponse> sent) {
  const ObjectPtr<RequestController> self(this);
  result_t result = sOk;
  HttpResponse response;
  try {
    co_await ResumeOn(*environment.io);
    response = co_await sent;
    co_await response->bodyDone;
  } catch (...) {
    result = MapFailure(TraceCurrentException(client_tracer_, nullptr));
    response = nullptr;
  }

  try {
    const auto deliver = [&] { DeliverRequestCompleted(result, response.get()); };
    if (!uses_pool_) {
      deliver();
    } else if (HasCallback()) {
      co_await RunOnThreadPool(tracer_, *environment.deliveryPool.get(), CurrentIoScheduler(),
                               deliver);
    } else {
      Report(result, response.get());
    }
  } catch (...) {
    TraceCurrentException(client_tracer_, nullptr);
  }
  if (HasCallback()) {  // the pool has refused, and the caller must not wait for ever
    Trace(client_tracer_, kTraceError) << "Exception during call callback";
    Guarded(client_tracer_, nullptr, [&] { Report(eUnexpected, nullptr); });
  }

  Trace(client_tracer_, kTraceInfo) << "http request done";
  pending.Remove(self);  // from here on the client may be gone
  done_.Set();
}

void RequestController::DeliverRequestCompleted(result_t result, const Response* response) {
  const auto duration = std::chrono::duration_cast<std::chrono::milliseconds>(
      std::chrono::steady_clock::now() - start_);
  Trace(tracer_, kTraceInfo) << "<-RequestCompleted: " << HttpsResultCodeWithText(result)
                             << " status " << (response ? response->statusCode : 0) << " url '"
                             << MaskedUrl{url_} << " request_duration " << duration.count()
                             << " ms' {";
  delivering_thread_ = std::this_thread::get_id();
  const ScopeGuard delivered([this] { delivering_thread_ = std::thread::id(); });
  Report(result, response);
  Trace(tracer_, kTraceInfo) << "<-RequestCompleted }" << HttpsResultCodeWithText(result);
}

void RequestController::CancelAndWaitAll(ITracer* tracer, Pending& pending) {
  // A callback may start another request meanwhile.
  for (bool any = true; std::exchange(any, false);) {
    pending.Drain(tracer, [&](const ObjectPtr<RequestController>& request) {
      any = true;
      request->RequestCancel();
      request->WaitUntilDone();
    });
  }
}

result_t RequestController::WaitUntilDone() {
  Trace(tracer_, kTraceInfo) << "-> Wait()";
  if (delivering_thread_ == std::this_thread::get_id()) return eInvalidState;
  const ScopedPoolWait wait;
  const result_t result = done_.Wait();
  Trace(tracer_, kTraceInfo) << "Wait result " << ResultCodeWithText{result};
  return result == sOk ? sOk : eTimeout;
}

result_t RequestController::WaitUntilDone(std::uint32_t milliseconds) {
  Trace(tracer_, kTraceInfo) << "-> TimedWait " << milliseconds;
  const ScopedPoolWait wait;
  const result_t result = done_.Wait(milliseconds);
  Trace(tracer_, kTraceInfo) << "Timed Wait result " << ResultCodeWithText{result};
  return result == sOk ? sOk : eTimeout;
}

result_t RequestController::RequestCancel() {
  Trace(tracer_, kTraceInfo) << "-> Cancel ";
  cancel_.RequestStop();
  return sOk;
}

result_t RequestController::ReadProgress(HttpProgressInfo* progress) const {
  if (!progress) return eInvalidArgument;
  *progress = progress_->Get();
  Trace(tracer_, kTraceInfo) << "-> GetRequestProgress download: " << progress->DownloadCurrentSize
                             << "/" << progress->DownloadFullSize
                             << "; upload: " << progress->UploadProcessedSize << "/"
                             << progress->UploadFullSize;
  return sOk;
}

TextRange RequestController::GetContentType(const Response& response) {
  TextRange type;
  for (const HttpHeaderItem& header : response.headers) {
    if (oxu::text::EqualsIgnoreCaseAscii(header.Name, "content-type")) type = header.Value;
  }
  return type;
}

}  // namespace network_services::http_client
