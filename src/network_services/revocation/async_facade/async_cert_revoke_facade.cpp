#include "network_services/revocation/async_facade/async_cert_revoke_facade.h"

#include <bit>

#include <oxu/network_services/http/http_errors.h>

#include "network_services/revocation/async_facade/cert_revoke_request.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"

namespace network_services::certificate_revocation_checker {
namespace {

// A check that was started with a callback, until that has been called.
class RevocationCheckOperation : public ImplementsNulling<IAsyncRequest> {
 public:
  using List = PendingRequests<ObjectPtr<RevocationCheckOperation>>;

  RevocationCheckOperation(ITracer* tracer, IRevocationCheckCallback* callback)
      : tracer_(tracer), callback_(callback) {}

  result_t Wait() override { return WaitFor(platform::kForever); }
  result_t WaitFor(duration_t milliseconds) override {
    return delivered_.Wait(milliseconds) ? sOk : sFalse;
  }
  result_t Cancel() override {
    stop_.RequestStop();
    return sOk;
  }

  CancellationToken GetToken() const { return stop_.GetToken(); }

  Step<> Deliver(Task<CertificateStatus> check, List& list) {
    CertificateStatus status = CertificateStatus::kUnknown;
    result_t result = sOk;
    try {
      status = co_await check;
    } catch (...) {
      result = TraceCurrentException(tracer_, nullptr);
    }
    Guarded(tracer_, nullptr, [&] { Failed(result) ? ReportFailure(result) : Report(status); });
    callback_.reset();
    list.Remove(ObjectPtr(this));
    delivered_.Set();
  }

 private:
  void Report(CertificateStatus status) {
    Trace(tracer_, kTraceInfo) << "<- CertificateChecked " << status << "{";
    callback_->CertificateChecked(status);
    Trace(tracer_, kTraceInfo) << "<- CertificateChecked " << status << "}";
  }
  void ReportFailure(result_t result) {
    const ResultCodeWithText code{result, HttpsErrorText};
    Trace(tracer_, kTraceInfo) << "<- CheckFailed " << code << "{";
    callback_->CheckFailed(result);
    Trace(tracer_, kTraceInfo) << "<- CheckFailed " << code << "}";
  }

  const ObjectPtr<ITracer> tracer_;
  ObjectPtr<IRevocationCheckCallback> callback_;
  const CancellationSource stop_;
  platform::Event delivered_{platform::Event::kManualReset};
};

ObjectPtr<ICertRevokeCache> GetCache(IServiceLocator* locator) {
  ObjectPtr<ICertRevokeCache> cache;
  if (const result_t result = GetInterface(locator, cache); Failed(result)) {
    ThrowCheckResultFailedWithMessage(result, "Cant get ICertRevokeCache from SL");
  }
  return cache;
}

// What is downloaded carries its own signature, so any server may send it.
network_casablanca::HttpClientSettings ForDownloads(
    network_casablanca::HttpClientSettings settings) {
  settings.caCertificates = {};
  settings.serverAuthenticationStrategy = kDontUseCaCertificates;
  return settings;
}

}  // namespace

class AsyncCertRevokeFacade::AsyncCertRevokeFacadeImpl {
 public:
  AsyncCertRevokeFacadeImpl(IServiceLocator* locator, ITracer* tracer,
                            const network_casablanca::HttpClientSettings& settings)
      : locator_(locator),
        tracer_(MakePrefixTracer("certrevoke", tracer)),
        cache_(GetCache(locator)),
        io_(CreateIoContextThreadPool(locator, u"certrev")),
        client_(locator, io_, ForDownloads(settings)) {
    Trace(tracer_, kTraceInfo) << "AsyncCertRevokeFacadeImpl " << this;
  }

  ~AsyncCertRevokeFacadeImpl() {
    Trace(tracer_, kTraceInfo) << "~AsyncCertRevokeFacadeImpl {" << this;
    requests_.Drain(
        tracer_.get(), [](const auto& request) { request->CancelAndWait(); },
        "Remaining cert revoke requests ");
    operations_.Drain(nullptr, [](const auto& operation) { operation->Wait(); });
    Trace(tracer_, kTraceInfo) << "~AsyncCertRevokeFacadeImpl }" << this;
  }

  Task<CertificateStatus> Check(CertRevokeRequest::Parameters parameters) {
    if (!parameters.tracer) parameters.tracer = tracer_.get();
    try {
      if (parameters.stop.IsStopRequested()) return FailedTask<CertificateStatus>(eCancelled);
      if (parameters.chain.empty()) {
        Trace(parameters.tracer, kTraceInfo) << "Certificate chain is empty";
        return ReadyTask(CertificateStatus::kGood);
      }
      const CertRevokeRequest::Owner owner{locator_, cache_.get(), client_, *io_, requests_};
      return std::make_shared<CertRevokeRequest>(owner, parameters)->Start();
    } catch (const std::exception&) {
      TraceCurrentException(parameters.tracer, nullptr);
      return FailedTask<CertificateStatus>(std::current_exception());
    }
  }

  // The callback may release the facade at once, so nothing of it is touched after RunOn has begun.
  void Deliver(const ObjectPtr<RevocationCheckOperation>& operation,
               const Task<CertificateStatus>& check) {
    const std::shared_ptr<IoContextThreadPool> io = io_;
    operations_.Add(operation);
    ScopeGuard unstarted([&] { operations_.Remove(operation); });
    RunOn(*io, [operation, check, &list = operations_] { return operation->Deliver(check, list); });
    unstarted.Dismiss();
  }

 private:
  IServiceLocator* const locator_;
  const ObjectPtr<ITracer> tracer_;
  const std::shared_ptr<Memo> memo_ = Memo::Get();
  const ObjectPtr<ICertRevokeCache> cache_;
  PendingRequests<std::shared_ptr<CertRevokeRequest>> requests_;
  RevocationCheckOperation::List operations_;
  const std::shared_ptr<IoContextThreadPool> io_;
  network_casablanca::HttpClient client_;
};

AsyncCertRevokeFacade::AsyncCertRevokeFacade(IServiceLocator* locator,
                                             const network_casablanca::HttpClientSettings& settings)
    : ObjectBase(locator),
      core_(std::make_unique<AsyncCertRevokeFacadeImpl>(locator, tracer(), settings)) {
  Trace(tracer(), kTraceDebug) << "AsyncCertRevokeFacade " << this;
}

AsyncCertRevokeFacade::~AsyncCertRevokeFacade() {
  Trace(tracer(), kTraceDebug) << "~AsyncCertRevokeFacade " << this << "{";
  core_.reset();
  Trace(tracer(), kTraceDebug) << "~AsyncCertRevokeFacade " << this << "}";
}

result_t AsyncCertRevokeFacade::CheckCertificatesRevocation(DerChain chain,
                                                            IRevocationCheckCallback* callback,
                                                            IAsyncRequest** request) {
  return CheckCertificatesRevocation(chain, {}, kRevocationFull, datetime::Current(), callback,
                                     request);
}

result_t AsyncCertRevokeFacade::CheckCertificatesRevocation(DerChain chain,
                                                            oxu::byte_range_t stapled,
                                                            CheckPolicy policy, datetime_t time,
                                                            IRevocationCheckCallback* callback,
                                                            IAsyncRequest** request) {
  return CheckCertificatesRevocation(nullptr, {}, chain, stapled, policy, time, callback, request);
}

result_t AsyncCertRevokeFacade::CheckCertificatesRevocation(
    const RevocationRequestSettings* settings, string_view_t url, DerChain chain,
    oxu::byte_range_t stapled, CheckPolicy policy, datetime_t time,
    IRevocationCheckCallback* callback, IAsyncRequest** request) {
  if (!callback) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] {
    Trace(tracer(), kTraceInfo) << "-> CheckCertificatesRevocation";
    auto operation = Object<RevocationCheckOperation>::New(tracer(), callback);
    if (policy > kRevocationCrl || std::popcount(policy) > 1) policy = kRevocationFull;
    const optional_t<ProxySettings> proxy = settings ? settings->proxySettings : std::nullopt;
    const CancellationToken stop = operation->GetToken();
    core_->Deliver(operation,
                   core_->Check({url, chain, stapled, policy, time, proxy, stop, nullptr}));
    if (request) *request = operation.relinquish();
  });
}

Task<CertificateStatus> AsyncCertRevokeFacade::CheckCertificatesRevocation(
    string_view_t url, DerChain chain, oxu::byte_range_t stapled, CheckPolicy policy,
    datetime_t time, const optional_t<ProxySettings>& proxy, const CancellationToken& stop,
    ITracer* tracer) {
  return core_->Check({url, chain, stapled, policy, time, proxy, stop, tracer});
}

Task<CertificateStatus> AsyncCertRevokeFacade::CheckInCache(DerChain chain, datetime_t time) {
  return core_->Check({{}, chain, {}, kRevocationFull, time, {}, {}, nullptr, /*cache_only=*/true});
}

}  // namespace network_services::certificate_revocation_checker
