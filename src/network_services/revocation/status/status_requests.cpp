#include "network_services/revocation/status/status_requests.h"

#include <oxu/network_services/http/http_errors.h>

#include "network_services/revocation/status/status_query.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/guards.h"

namespace network_services::certificate_revocation_checker {
namespace {

using namespace http_client;

// Reports the status that `find` gives, or what it raises.
template <class Find>
void Report(TracerRef tracer, IRevocationRequestCallback& callback, Find find) {
  CertificateStatus status{};
  const result_t result = Guarded(tracer, kTag, [&] { status = find(); });
  if (Failed(result)) return callback.OnRevokationRequestFailed(result);
  callback.OnRevokationRequestCompleted(status);
}

// Ends the download of an OCSP answer or a CRL. It reports last, when the cache knows all: the
// certificates may be gone afterwards.
class ResponseHandler : public Implements<IHttpRequestCallbackA, IExtendedRequestInfoCallback> {
 public:
  ResponseHandler(std::unique_ptr<StatusQuery> query, IRevocationRequestCallback* callback)
      : tracer_(query->helpers().tracer()), query_(std::move(query)), callback_(callback) {}

  result_t RequestCompleted(result_t result, const HttpResponseView* response) override {
    const ObjectPtr<IRevocationRequestCallback> callback = std::move(callback_);
    if (!callback) return sOk;
    Report(tracer_, *callback, [&] {
      const std::unique_ptr<StatusQuery> query = std::move(query_);
      const ScopeGuard record([&] { query->RecordRequest(result); });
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
    ObjectPtr<IExtendedRequestInfoCallback> sink;
    if (!callback_ || Failed(oxu::QueryInterface(callback_.get(), sink))) return sOk;
    return sink->OnExtendedRequestInfo(connection);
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
    if (!query.cached()) ThrowCheckResultFailed(eInvalidState);
    Line(tracer_, kTraceInfo) << "Result from cache is available: " << *query.cached();
    query.Confirm(freshness.max_age);
    return *query.cached();
  }

  CertificateStatus Unanswered(const StatusQuery& query, result_t result) const {
    Line(tracer_, kTraceError) << "Failed get result from server "
                               << ResultCodeWithText{result, HttpsErrorText};
    if (!query.cached()) ThrowCheckResultFailed(Failed(result) ? result : eUnexpected);
    Line(tracer_, kTraceInfo) << "But result from cache is available "
                              << StatusNumber(*query.cached());
    query.Confirm(std::nullopt);
    return *query.cached();
  }

  const ObjectPtr<ITracer> tracer_;
  std::unique_ptr<StatusQuery> query_;
  ObjectPtr<IRevocationRequestCallback> callback_;
};

// `make_query` is given the helpers.
template <class MakeQuery>
result_t Request(IServiceLocator* locator, const StartDownload& start, ICertRevokeCache* cache,
                 const RevocationRequestSettings& settings, const HttpRequestParams& params,
                 IRevocationRequestCallback* callback, IAsyncRequest** request,
                 MakeQuery make_query) {
  if (!cache || !callback || !request) return eInvalidArgument;
  *request = nullptr;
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
    if (Failed(result) || known) return sFalse;

    const string_t url = query->url();
    const StatusQuery::Download download = query->PrepareDownload();
    HttpRequestParams with_headers = params;
    for (const HttpHeaderItem& header : download.headers) {
      with_headers.HeaderFields.push_back(header);
    }
    const auto handler = Object<ResponseHandler>::New(std::move(query), callback);
    *request = start({settings, url, download.type, std::move(with_headers), download.body.get(),
                      download.answer.get(), handler.get()})
                   .relinquish();
    return sOk;
  });
}

}  // namespace

result_t TryToRequestCertStatusUsingOcspAsync(
    IServiceLocator* locator, const StartDownload& start, ICertRevokeCache* cache,
    const RevocationRequestSettings& settings, const HttpRequestParams& params, string_view_t url,
    X509* certificate, X509* issuer, X509_STORE* store, STACK_OF(X509) * checked, datetime_t time,
    IRevocationRequestCallback* callback, IAsyncRequest** request) {
  return Request(
      locator, start, cache, settings, params, callback, request, [&](CertRevokeHelpers helpers) {
        return MakeOcspQuery(std::move(helpers), url, certificate, issuer, {store, checked, time});
      });
}

result_t TryToRequestCertStatusUsingCrlAsync(
    IServiceLocator* locator, const StartDownload& start, ICertRevokeCache* cache,
    const RevocationRequestSettings& settings, const HttpRequestParams& params, X509* certificate,
    X509_STORE* store, STACK_OF(X509) * checked, string_view_t url, datetime_t time,
    IRevocationRequestCallback* callback, IAsyncRequest** request) {
  return Request(
      locator, start, cache, settings, params, callback, request, [&](CertRevokeHelpers helpers) {
        return MakeCrlQuery(std::move(helpers), url, certificate, {store, checked, time});
      });
}

result_t CheckOcspStapplingStatus(IServiceLocator* locator, ICertRevokeCache* cache,
                                  oxu::byte_range_t stapled, const std::vector<X509*>& chain,
                                  datetime_t time, X509_STORE* store,
                                  IRevocationRequestCallback* callback) {
  if (!cache || !callback) return eInvalidArgument;
  ObjectPtr<ITracer> tracer;
  GetInterface(locator, tracer);
  Report(tracer, *callback, [&] {
    const CertRevokeHelpers helpers(locator, tracer.get(), cache);
    return helpers.CheckOcspStapplingStatus(stapled, chain, store, time).status;
  });
  return sOk;
}

}  // namespace network_services::certificate_revocation_checker
