/*
 * Offers a revocation check of a certificate chain either as a callback operation or as a task,
 * and supplies the HTTP downloads behind it. The public overloads fill in defaults and build an
 * asker, and a call that gets that far ends in the inner class's Check. Check sets up a
 * CertRevokeRequest on the calling thread and then runs it on the I/O context of core_. The
 * callback given to core_ leads to Download, which sends its requests through client_ on that same
 * context. On destruction core_ is closed while client_ still exists.
 */
#include "network_services/revocation/async_facade/async_cert_revoke_facade.h"

#include <bit>

#include <oxu/network_services/http/http_errors.h>

#include "network_services/asio_client/client/http_client.h"
#include "network_services/revocation/async_facade/cert_revoke_request.h"
#include "network_services/revocation/facade/facade_core.h"
#include "oxu/runtime/io/memory_io.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/threading/io_context/timeout.h"

namespace network_services::certificate_revocation_checker {
namespace {

// What is downloaded carries its own signature, so any server may send it.
network_casablanca::HttpClientSettings ForDownloads(
    network_casablanca::HttpClientSettings settings) {
  // The settings were taken by value, so the caller's own copy keeps its certificates and
  // strategy.
  settings.caCertificates = {};
  settings.serverAuthenticationStrategy = kDontUseCaCertificates;
  return settings;
}

}  // namespace

class AsyncCertRevokeFacade::AsyncCertRevokeFacadeImpl {
 public:
  // The order of the members matters. client_ is built on the I/O context of core_, so core_ must
  // come first. The callback captures this before client_ exists, so it must not be called until
  // construction is complete.
  AsyncCertRevokeFacadeImpl(IServiceLocator* locator, ITracer* tracer,
                            const network_casablanca::HttpClientSettings& settings)
      : tracer_(MakePrefixTracer("certrevoke", tracer)),
        core_(locator, HeaderDialect::kAsio,
              [this](const auto&... arguments) { return Download(arguments...); }),
        client_(locator, core_.io(), ForDownloads(settings)) {
    Trace(tracer_, kTraceInfo) << "AsyncCertRevokeFacadeImpl " << this;
  }

  ~AsyncCertRevokeFacadeImpl() {
    Trace(tracer_, kTraceInfo) << "~AsyncCertRevokeFacadeImpl {" << this;
    // Closing comes before any member is destroyed, because the callback held by core_ uses
    // client_ and tracer_. Members go in reverse order, so without this step client_ would be gone
    // while core_ was still open.
    core_.Close();
    Trace(tracer_, kTraceInfo) << "~AsyncCertRevokeFacadeImpl }" << this;
  }

  const FacadeCore& core() const { return core_; }
  ITracer* tracer() const { return tracer_.get(); }

  // Failures while the request is set up, such as a chain that can't be read, come back as a
  // failed task and not as an exception. Callers thus have one path for errors. A null tracer
  // selects the one of this object.
  Task<Known> Check(const ChainCheck::Parameters& parameters, ITracer* tracer = nullptr) {
    if (!tracer) tracer = tracer_.get();
    const CancellationToken& stop = parameters.asker.caller;
    try {
      // Cancellation is tested before the empty chain, so a stopped caller gets eCancelled even
      // when there is nothing to check.
      if (stop.IsStopRequested()) return FailedTask<Known>(eCancelled);
      if (parameters.chain.empty()) {
        Trace(tracer, kTraceInfo) << "Certificate chain is empty";
        return ReadyTask(Known{CertificateStatus::kGood, platform::kForever});
      }
      // The constructor already verifies the staple, on the calling thread; only Run moves to the
      // I/O context. The lambda shares ownership of the request, since Run goes on after this
      // function has returned.
      const auto check = std::make_shared<CertRevokeRequest>(parameters, tracer);
      return UntilStopped(RunOn(*core_.io(), [check] { return check->Run(); }), stop);
    } catch (const std::exception&) {
      TraceCurrentException(tracer, nullptr);
      return FailedTask<Known>(std::current_exception());
    }
  }

 private:
  // A coroutine: the parameters are taken by value because references to the caller's objects
  // could dangle after the first suspension.
  Task<Downloaded> Download(RevocationRequestSettings settings, string_t url,
                            StatusQuery::Download download, CancellationToken stop) {
    // A request without a body gets an empty stream, so the input stream below has an object to
    // read from in either case.
    const ObjectPtr<IIO> body =
        download.body ? download.body : ObjectPtr<IIO>(Object<MemoryIO>::New(std::string()));
    network_casablanca::RequestSettings request(download.type, url);
    const std::shared_ptr<IIoContextProvider>& io = core_.io();
    request.headers = download.headers;
    request.body.input =
        network_casablanca::CreateIioInputStream(body.get(), io->GetWeakScheduler());
    request.body.output =
        network_casablanca::CreateIioOutputStream(download.answer.get(), io->GetWeakScheduler());
    request.maxRedirectsCount = http_client::HttpRequestParams().MaximumRedirectsCount;
    if (settings.proxySettings) request.customProxySettings = *settings.proxySettings;
    // Both limits are for silence, not for the whole exchange. A server that keeps sending slowly
    // is bounded by longest_time below.
    request.connectTimeout = download.longest_silence;
    request.requestTimeout = download.longest_silence;

    // The source is linked to the caller's token, so the request sees one token for two reasons to
    // stop: the caller's wish and the timer. The catch block tells them apart again.
    const CancellationSource source(stop);
    const Timeout limit(*io, tracer_, source, download.longest_time);
    try {
      const Task<network_casablanca::HttpResponse> exchange =
          client_.AddRequest(std::move(request), source.GetToken(), tracer_.get());
      const network_casablanca::HttpResponse response = co_await exchange;
      // The response object arrives before its body is complete. Returning without this wait would
      // hand out download.answer while it is still being written.
      co_await response->bodyDone;
      co_return Downloaded{
          sOk,
          response->statusCode,
          response->headers,
          string_t(network_casablanca::FindHeaderValue(response->headers, "content-type")),
          {},
          response->serverEndpoint.value_or(ip_endpoint_t())};
    } catch (const std::exception&) {
      // Only an expired timer becomes eTimeout. A stop by the caller and errors of the network
      // pass on unchanged.
      if (!IsTimedOut(source, stop)) throw;
      TraceCurrentException(tracer_, nullptr);
      ThrowCheckResultFailed(eTimeout);
    }
  }

  const ObjectPtr<ITracer> tracer_;
  FacadeCore core_;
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
  // Done by hand so that the teardown falls between the two traces and runs while the base class
  // still provides its tracer.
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
    // Values above kRevocationCrl and those with several bits set become the full policy. For
    // example, 3 has two bits set, so its popcount is 2 and it is replaced. A zero has none and
    // passes unchanged.
    if (policy > kRevocationCrl || std::popcount(policy) > 1) policy = kRevocationFull;
    // The check gets the token and the operation gets the source, which ties the handle given to
    // the caller to the running check.
    const CancellationSource stop;
    const Asker asker = core_->core().MakeAsker(settings ? *settings : RevocationRequestSettings(),
                                                stop.GetToken());
    ObjectPtr operation = Object<RevocationCheckOperation>::New(
        core_->tracer(), RevocationCheckOperation::Marks{"", "{", "}"}, callback, stop);
    // This object may be gone afterwards.
    RevocationCheckOperation::Deliver(
        operation, core_->Check({asker, url, chain, stapled, policy, time}), asker.owner);
    // Uses only a local and the caller's pointer, no member. The handle is optional: with a null
    // request the local reference is simply dropped.
    if (request) *request = operation.relinquish();
  });
}

Task<Known> AsyncCertRevokeFacade::CheckCertificatesRevocation(
    string_view_t url, DerChain chain, oxu::byte_range_t stapled, CheckPolicy policy,
    datetime_t time, const optional_t<ProxySettings>& proxy, std::uint64_t time_left,
    const CancellationToken& stop, ITracer* tracer) {
  RevocationRequestSettings settings;
  settings.proxySettings = proxy;
  // time_left goes into the asker here, while the callback overloads leave it at its default. The
  // policy is passed on as given.
  const Asker asker = core_->core().MakeAsker(settings, stop, time_left);
  return core_->Check({asker, url, chain, stapled, policy, time}, tracer);
}

Task<Known> AsyncCertRevokeFacade::CheckInCache(DerChain chain, datetime_t time) {
  Asker asker = core_->core().MakeAsker({}, {});
  // Set on the asker before the check is built, because the asker is copied into the parameters.
  // With the full policy a missing staple is no error, so the walk goes on to the other sources.
  asker.cache_only = true;
  return core_->Check({asker, {}, chain, {}, kRevocationFull, time});
}

}  // namespace network_services::certificate_revocation_checker
