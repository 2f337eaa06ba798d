/*
 * Starts requests for OCSP answers and CRLs, checks stapled answers, and reports the status to a
 * callback. Request builds a query and reports at once if that can answer without a download.
 * Otherwise Sender starts the transfer, straight away or, for a query with a list key, from a
 * QueuedRequest at its turn. A ResponseHandler judges what arrives, records the request and then
 * reports; a QueuedRequest stands between it and the caller's callback, passes the report on and
 * gives up the turn.
 */
#include "network_services/revocation/status/status_requests.h"

#include <oxu/network_services/http/http_errors.h>

#include "network_services/revocation/status/download_turn.h"
#include "network_services/revocation/status/status_query.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/guards.h"
#include "platform/threads/event.h"

namespace network_services::certificate_revocation_checker {
namespace {

using namespace http_client;

// Reports the status that `find` gives, or what it raises.
template <class Find>
void Report(TracerRef tracer, IRevocationRequestCallback& callback, Find find) {
  CertificateStatus status{};
  // The callback stays outside the guard, so what it raises can't bring a second report.
  const result_t result = Guarded(tracer, kTag, [&] { status = find(); });
  if (Failed(result)) return callback.OnRevokationRequestFailed(result);
  callback.OnRevokationRequestCompleted(status);
}

result_t PassOn(const ConnectionInfo* connection, IRevocationRequestCallback* callback) {
  ObjectPtr<IExtendedRequestInfoCallback> sink;
  // The extended interface is optional: a callback without it is no error.
  if (!callback || Failed(oxu::QueryInterface(callback, sink))) return sOk;
  return sink->OnExtendedRequestInfo(connection);
}

// Ends the download of an OCSP answer or a CRL. It reports last, when the cache knows all: the
// certificates may be gone afterwards.
class ResponseHandler : public Implements<IHttpRequestCallbackA, IExtendedRequestInfoCallback> {
 public:
  ResponseHandler(std::unique_ptr<StatusQuery> query, IRevocationRequestCallback* callback)
      : tracer_(query->helpers().tracer()), query_(std::move(query)), callback_(callback) {}

  result_t RequestCompleted(result_t result, const HttpResponseView* response) override {
    // Moved out, so that a second completion finds no callback and does nothing. The local pointer
    // keeps the callback alive until it has been told.
    const ObjectPtr<IRevocationRequestCallback> callback = std::move(callback_);
    if (!callback) return sOk;
    Report(tracer_, *callback, [&] {
      const std::unique_ptr<StatusQuery> query = std::move(query_);
      // Declared after `query`, so it runs before the query is destroyed, and also when something
      // is raised. Both are done before Report calls back. It records the result of the transfer:
      // a bad answer that came with sOk counts as a success.
      const ScopeGuard record([&] { query->RecordRequest(result); });
      // A success other than sOk, or a missing response, counts as unanswered.
      if (result != sOk || !response) return Unanswered(*query, result);
      try {
        return Answered(*query, *response);
      } catch (const std::exception&) {
        // A bad answer has no fallback, save that it must not make the walk forget a revocation.
        if (query->cached() != CertificateStatus::kRevoked) throw;
        TraceCurrentException(tracer_, kTag);
        return CertificateStatus::kRevoked;
      }
    });
    return sOk;
  }

  result_t OnExtendedRequestInfo(const ConnectionInfo* connection) override {
    return PassOn(connection, callback_.get());
  }

 private:
  CertificateStatus Answered(StatusQuery& query, const HttpResponseView& response) const {
    if (response.statusCode != 200 && response.statusCode != 304) {
      Line(tracer_, kTraceNotable)
          << "Invalid response for " << query.kind() << " request. Code:" << response.statusCode;
      ThrowCheckResultFailed(eInvalidResult);
    }
    Freshness freshness;
    for (const HttpHeaderView& header : response.headers) {
      ParseCacheHeader(tracer_, HeaderDialect::kCurl, header.name, header.value, query.time(),
                       freshness);
    }
    if (response.statusCode == 304) return UseCachedResultOn304(query, freshness);

    if (!query.IsExpectedContentType(response.contentType, HeaderDialect::kCurl)) {
      Line(tracer_, kTraceNotable)
          << "Invalid content type of " << query.kind()
          << " response. Content-Type:" << response.contentType
          << (query.kind() == "OCSP" ? " != application/ocsp-response" : "");
      ThrowCheckResultFailed(eInvalidResult);
    }
    return query.Accept(freshness).status;
  }

  CertificateStatus UseCachedResultOn304(const StatusQuery& query,
                                         const Freshness& freshness) const {
    Line(tracer_, kTraceInfo) << "Received 304 - not modified.";
    // A 304 brings no body, so without a cached status there is nothing to give.
    if (!query.cached()) ThrowCheckResultFailed(eInvalidState);
    Line(tracer_, kTraceInfo) << "Result from cache is available: " << *query.cached();
    query.Confirm(freshness.max_age);
    return *query.cached();
  }

  CertificateStatus Unanswered(const StatusQuery& query, result_t result) const {
    Line(tracer_, kTraceError) << "Failed get result from server "
                               << ResultCodeWithText{result, HttpsErrorText};
    // With sOk and no response, `result` would raise a success, so eUnexpected takes its place.
    if (!query.cached()) ThrowCheckResultFailed(Failed(result) ? result : eUnexpected);
    Line(tracer_, kTraceInfo) << "But result from cache is available "
                              << StatusNumber(*query.cached());
    query.Confirm(std::nullopt);
    return *query.cached();
  }

  // Stands before query_, as the constructor has to read the tracer before it moves the query
  // away.
  const ObjectPtr<ITracer> tracer_;
  std::unique_ptr<StatusQuery> query_;
  ObjectPtr<IRevocationRequestCallback> callback_;
};

// How a client downloads.
struct Sender {
  // Held by value, as a queued request may start its download after the call that made it has
  // returned.
  StartDownload start;
  RevocationRequestSettings settings;
  HttpRequestParams params;

  ObjectPtr<IAsyncRequest> Send(std::unique_ptr<StatusQuery> query,
                                IRevocationRequestCallback* callback) const {
    // The URL is copied and the download prepared before the query moves into the handler.
    const string_t url = query->url();
    const StatusQuery::Download download = query->PrepareDownload();
    HttpRequestParams limited = params;
    // Both timeouts get the longest silence; the bound on the whole transfer goes separately, as
    // longest_time.
    limited.ConnectionTimeOut = download.longest_silence;
    limited.RequestTimeOut = download.longest_silence;
    for (const HttpHeaderItem& header : download.headers) limited.HeaderFields.push_back(header);
    const auto handler = Object<ResponseHandler>::New(std::move(query), callback);
    // These are bare pointers to what locals own, so a transfer that outlasts this call has to
    // hold its own references.
    return start({settings, url, download.type, std::move(limited), download.longest_time,
                  download.body.get(), download.answer.get(), handler.get()});
  }
};

// A download that waits for its turn, and may find then that it isn't needed any more.
class QueuedRequest
    : public Implements<IAsyncRequest, IExtendedRequestInfoCallback, IRevocationRequestCallback> {
 public:
  QueuedRequest(Sender sender, std::unique_ptr<StatusQuery> query,
                IRevocationRequestCallback* callback)
      : sender_(std::move(sender)),
        tracer_(query->helpers().tracer()),
        turn_(query->list_key()),
        query_(std::move(query)),
        callback_(callback) {}

  // Apart from the constructor, because the callback takes a reference to this object, which must
  // have an owner by then. That reference keeps it alive until its turn.
  void Enter() {
    turn_.Enter([self = ObjectPtr(this)] { self->Ask(); });
  }

  result_t Wait() override { return WaitFor(platform::kForever); }
  result_t WaitFor(duration_t milliseconds) override {
    return ended_.Wait(milliseconds) ? sOk : sFalse;
  }
  // While the request waits, query_ is still here, and this call takes it and reports eCancelled.
  // While Ask prepares the download, only the flag is set, and Ask acts on it. Once download_ is
  // stored, the call is passed on to it.
  result_t Cancel() override {
    // The report may drop the last outside reference while this object is still in use.
    const ObjectPtr self(this);
    std::unique_lock lock(mutex_);
    cancelled_ = true;
    const ObjectPtr<IAsyncRequest> download = download_;
    const std::unique_ptr<StatusQuery> waiting = std::move(query_);
    // Released before calling out, as the download or the callback may call back into this object
    // and the mutex isn't recursive.
    lock.unlock();
    if (download) download->Cancel();
    if (waiting) OnRevokationRequestFailed(eCancelled);
    return sOk;
  }

  result_t OnExtendedRequestInfo(const ConnectionInfo* connection) override {
    return PassOn(connection, callback_.get());
  }
  void OnRevokationRequestCompleted(CertificateStatus status) override {
    // Comes before End, so who sees the request ended in Wait finds the callback done.
    callback_->OnRevokationRequestCompleted(status);
    End(sOk);
  }
  void OnRevokationRequestFailed(result_t result) override {
    callback_->OnRevokationRequestFailed(result);
    End(result);
  }

 private:
  void Ask() {
    std::unique_lock lock(mutex_);
    // Either Ask or Cancel takes the query under the lock, so only one of them goes on to report.
    std::unique_ptr<StatusQuery> query = std::move(query_);
    lock.unlock();
    if (!query) return;

    std::optional<CertificateStatus> known;
    ObjectPtr<IAsyncRequest> download;
    const result_t result = Guarded(tracer_, kTag, [&] {
      // Asks once more, since another request may have brought the answer during the wait.
      known = query->AnswerWithoutDownload(turn_.last_result());
      // This object is the callback, so it hears of the end and leaves its turn only then.
      if (!known) download = sender_.Send(std::move(query), this);
    });
    if (download) {
      lock.lock();
      // Stored, and the flag read, under one lock: a Cancel before this point is seen here, and
      // one after it sees download_.
      download_ = download;
      const bool cancel = cancelled_;
      lock.unlock();
      if (cancel) download->Cancel();
      return;
    }
    if (Failed(result)) return OnRevokationRequestFailed(result);
    OnRevokationRequestCompleted(*known);
  }

  void End(result_t result) {
    // The turn is left first, so nobody learns of the end from Wait while it is still held.
    turn_.Leave(result);
    ended_.Set();
  }

  const Sender sender_;
  const ObjectPtr<ITracer> tracer_;
  DownloadTurn turn_;
  // Manual reset, so it releases all waiters and stays set for later ones.
  platform::Event ended_{platform::Event::kManualReset};
  std::mutex mutex_;
  std::unique_ptr<StatusQuery> query_;  // until it has its turn
  const ObjectPtr<IRevocationRequestCallback> callback_;
  ObjectPtr<IAsyncRequest> download_;
  bool cancelled_ = false;
};

// `make_query` is given the helpers.
template <class MakeQuery>
result_t Request(IServiceLocator* locator, const StartDownload& start, ICertRevokeCache* cache,
                 const RevocationRequestSettings& settings, const HttpRequestParams& params,
                 IRevocationRequestCallback* callback, IAsyncRequest** request,
                 MakeQuery make_query) {
  if (!cache || !callback || !request) return eInvalidArgument;
  *request = nullptr;
  // The outer guard returns what is raised, for instance by the lookup of the tracer or by a
  // direct Send. The inner one turns errors in making the query into a report to the callback.
  return Guarded(locator, kTag, [&] {
    const ObjectPtr<ITracer> tracer = GetInterfaceOrThrow<ITracer>(locator);
    std::unique_ptr<StatusQuery> query;
    std::optional<CertificateStatus> known;
    const result_t result = Guarded(tracer, kTag, [&] {
      query = make_query(CertRevokeHelpers(locator, tracer.get(), cache));
      known = query->AnswerWithoutDownload();
    });
    if (Failed(result)) callback->OnRevokationRequestFailed(result);
    if (known) callback->OnRevokationRequestCompleted(*known);
    // The callback has been told, so there is nothing to hand out: sFalse goes with a null
    // `*request`.
    if (Failed(result) || known) return sFalse;

    Sender sender{start, settings, params};
    if (query->list_key().empty()) {
      *request = sender.Send(std::move(query), callback).relinquish();
      return sOk;
    }
    auto queued = Object<QueuedRequest>::New(std::move(sender), std::move(query), callback);
    // `queued` holds a reference across this call, so the pointer handed out is valid even if the
    // request ends in here.
    queued->Enter();
    *request = queued.relinquish();
    return sOk;
  });
}

}  // namespace

result_t TryToRequestCertStatusUsingOcspAsync(
    IServiceLocator* locator, const StartDownload& start, ICertRevokeCache* cache,
    const RevocationRequestSettings& settings, const HttpRequestParams& params, string_view_t url,
    X509* certificate, X509* issuer, X509_STORE* store, STACK_OF(X509) * checked, datetime_t time,
    IRevocationRequestCallback* callback, IAsyncRequest** request) {
  // Captures by reference are enough, as Request calls the lambda before it returns, even when the
  // download has to wait.
  return Request(locator, start, cache, settings, params, callback, request,
                 [&](CertRevokeHelpers helpers) {
                   return MakeOcspQuery(std::move(helpers), url, certificate, issuer,
                                        {store, checked, time}, settings.proxySettings);
                 });
}

result_t TryToRequestCertStatusUsingCrlAsync(
    IServiceLocator* locator, const StartDownload& start, ICertRevokeCache* cache,
    const RevocationRequestSettings& settings, const HttpRequestParams& params, X509* certificate,
    X509_STORE* store, STACK_OF(X509) * checked, string_view_t url, datetime_t time,
    IRevocationRequestCallback* callback, IAsyncRequest** request) {
  // The CRL query is given no issuer, unlike the OCSP one; the proxy goes with both.
  return Request(locator, start, cache, settings, params, callback, request,
                 [&](CertRevokeHelpers helpers) {
                   return MakeCrlQuery(std::move(helpers), url, certificate, {store, checked, time},
                                       settings.proxySettings);
                 });
}

result_t CheckOcspStapplingStatus(IServiceLocator* locator, ICertRevokeCache* cache,
                                  oxu::byte_range_t stapled, const std::vector<X509*>& chain,
                                  datetime_t time, X509_STORE* store,
                                  IRevocationRequestCallback* callback) {
  if (!cache || !callback) return eInvalidArgument;
  ObjectPtr<ITracer> tracer;
  GetInterface(locator, tracer);
  // No request object is handed out: the callback is called before this function returns.
  Report(tracer, *callback, [&] {
    const CertRevokeHelpers helpers(locator, tracer.get(), cache);
    return helpers.CheckOcspStapplingStatus(stapled, chain, store, time).status;
  });
  // Says that the callback was told, even if it was told of a failure.
  return sOk;
}

}  // namespace network_services::certificate_revocation_checker
