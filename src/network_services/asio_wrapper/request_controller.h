// One request on the module's own stack, from its start until its caller has been told.
//
// It holds no reference to its client, whose destructor cancels it and waits for it. The callback
// is called once, on a thread of the delivery pool, and released before any wait returns.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <thread>

#include "network_services/asio_client/request/response_message.h"
#include "network_services/asio_wrapper/client_environment.h"
#include "oxu/runtime/sync/event.h"
#include "oxu/runtime/sync/pending_requests.h"

namespace network_services::http_client {

class RequestController {
 public:
  using Pending = oxu::PendingRequests<oxu::ObjectPtr<RequestController>>;
  // The stack's AddRequest.
  using Send = std::function<oxu::Task<network_casablanca::HttpResponse>(
      network_casablanca::RequestSettings, const oxu::CancellationToken&, oxu::ITracer*)>;

  virtual std::uint32_t AddRef() = 0;
  virtual std::uint32_t Release() = 0;

  // The environment and the list are the client's. `self` is this object as the caller gets it: it
  // is in `*operation`, unless that is null, before the callback can run. When this raises, nothing
  // runs, the callback is not called and `*operation` is null.
  template <class Operation>
  void Start(const ClientEnvironment& environment, Pending& pending,
             network_casablanca::RequestSettings request, const Send& send,
             oxu::ObjectPtr<Operation> self, Operation** operation) {
    if (!operation) {
      oxu::Trace(client_tracer_, oxu::kTraceInfo) << "Client didnt want to control async operation";
      return StartRequestChain(environment, pending, std::move(request), send);
    }
    *operation = self.relinquish();
    try {
      StartRequestChain(environment, pending, std::move(request), send);
    } catch (...) {
      std::exchange(*operation, nullptr)->Release();
      throw;
    }
  }

  // Before Start, for a callback of our own that doesn't block. It then needs no thread of the
  // pool, all of which may be waiting for such a request.
  void DeliverOnIoThread() { uses_pool_ = false; }

  // For the client's destructor.
  static void CancelAndWaitAll(oxu::ITracer* tracer, Pending& pending);

 protected:
  using Response = network_casablanca::HttpResponseMessage;

  RequestController(oxu::ITracer* client_tracer,
                    const network_casablanca::RequestSettings& request);
  ~RequestController() = default;

  // What the operations of both generations do.
  oxu::result_t WaitUntilDone();  // eInvalidState inside the request's own callback
  oxu::result_t WaitUntilDone(std::uint32_t milliseconds);
  oxu::result_t RequestCancel();
  oxu::result_t ReadProgress(HttpProgressInfo* progress) const;

  // The value of the last such header.
  static TextRange GetContentType(const Response& response);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::string_t url_;
  const RequestType method_;

 private:
  struct RequestProgressHolder;

  virtual bool HasCallback() const = 0;
  // To the codes that callers of this form know.
  virtual oxu::result_t MapFailure(oxu::result_t result) const = 0;
  // Calls the callback, if there still is one, and lets it go. There is a response after a success.
  virtual void Report(oxu::result_t result, const Response* response) = 0;

  void StartRequestChain(const ClientEnvironment& environment, Pending& pending,
                         network_casablanca::RequestSettings request, const Send& send);
  oxu::Task<> Finish(const ClientEnvironment& environment, Pending& pending,
                     oxu::Task<network_casablanca::HttpResponse> sent);
  void DeliverRequestCompleted(oxu::result_t result, const Response* response);

  const oxu::ObjectPtr<oxu::ITracer> client_tracer_;
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  const std::shared_ptr<RequestProgressHolder> progress_;
  const oxu::CancellationSource cancel_;
  bool uses_pool_ = true;
  std::atomic<std::thread::id> delivering_thread_;
  oxu::Event done_;
};

}  // namespace network_services::http_client
