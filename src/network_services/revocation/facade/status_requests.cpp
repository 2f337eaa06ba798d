/*
 * Asks a single URL about one certificate, by OCSP or CRL, or checks a stapled answer, for callers
 * that hold OpenSSL objects. The two asynchronous entry points differ in the query they make.
 * Request() does the rest: it has the query built, downloads through this object itself, and
 * passes the outcome through TellConnection() and Outcome to the caller's callback. The staple
 * check does its work within the call.
 */
#include "network_services/revocation/facade/status_requests.h"

#include "network_services/revocation/facade/download.h"
#include "network_services/revocation/facade/facade_core.h"
#include "network_services/tls/certificates/parse.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"

namespace network_services::certificate_revocation_checker {

using namespace http_client;

namespace {

// Passes a check's outcome on to the callback of a request.
class Outcome : public Implements<IRevocationCheckCallback> {
 public:
  explicit Outcome(IRevocationRequestCallback* callback) : callback_(callback) {}

  result_t CertificateChecked(CertificateStatus status) override {
    callback_->OnRevokationRequestCompleted(status);
    return sOk;
  }
  result_t CheckFailed(result_t result) override {
    callback_->OnRevokationRequestFailed(result);
    return sOk;
  }

 private:
  const ObjectPtr<IRevocationRequestCallback> callback_;
};

// Keeps the asker until the query has its answer.
Task<Answer> Ask(Asker asker, std::shared_ptr<StatusQuery> query) {
  const Task<Answer> asking = asker.Ask(std::move(query));
  co_return co_await asking;
}

Task<Known> TellConnection(Task<Answer> asking, ObjectPtr<IRevocationRequestCallback> callback) {
  const Answer answer = co_await asking;
  ObjectPtr<IExtendedRequestInfoCallback> sink;
  // Told before the verdict, and also when the request has failed, as long as a host is known and
  // the callback takes such news.
  if (!answer.pki_host.empty() && Succeeded(oxu::QueryInterface(callback.get(), sink))) {
    const ConnectionInfo connection{answer.pki_host, answer.pki_endpoint, {}, {}};
    sink->OnExtendedRequestInfo(&connection);
  }
  ThrowIfFailed(answer.result);
  co_return answer.known;
}

// Of copies: a refresh may outlast the request, and what its caller lends it.
Subject MakeSubject(X509* certificate, X509* issuer, X509_STORE* store, STACK_OF(X509) * checked,
                    datetime_t time) {
  std::vector<X509*> certificates = CertificatesOf({store, checked, time});
  std::erase(certificates, nullptr);
  if (issuer) {
    // It comes into the chain, whose certificates may all sign answers.
    const auto is_issuer = [&](const X509* trusted) { return X509_cmp(trusted, issuer) == 0; };
    // A given issuer must already be among the certificates collected above; adding an unknown one
    // would let it sign answers.
    if (std::ranges::none_of(certificates, is_issuer)) {
      ThrowCheckResultFailed(eUntrustedOscpSignature);
    }
    certificates.push_back(issuer);
  }
  // The certificate goes last, so its index is the size less one. If a root and the issuer were
  // collected, the order is root, issuer, issuer, certificate, and the index is 3.
  certificates.push_back(certificate);
  std::vector<oxu::bytes_t> encoded;
  for (const X509* one : certificates) encoded.push_back(EncodeCertificate(one));
  const std::vector<oxu::byte_range_t> chain(encoded.begin(), encoded.end());
  return {std::make_shared<CheckedChain>(nullptr, chain, 0, CheckedChain::FirstUrls::kIgnore),
          chain.size() - 1, time};
}

}  // namespace

result_t StatusRequests::TryToRequestCertStatusUsingOcspAsync(
    ICertRevokeCache* cache, const RevocationRequestSettings& settings,
    const HttpRequestParams& params, string_view_t url, X509* certificate, X509* issuer,
    X509_STORE* store, STACK_OF(X509) * checked, datetime_t time,
    IRevocationRequestCallback* callback, IAsyncRequest** request) {
  if (!certificate || !store) return eInvalidArgument;
  return Request(cache, settings, params, callback, request, [&](const CertRevokeHelpers& helpers) {
    // Raised while Request() makes the query, so the caller hears it through
    // OnRevokationRequestFailed() and gets sFalse, unlike for the null arguments above.
    if (!issuer) ThrowCheckResultFailedWithMessage(eNotSupported, "Unable to find issuer");
    return MakeOcspQuery(helpers, url, MakeSubject(certificate, issuer, store, checked, time),
                         settings.proxySettings);
  });
}

result_t StatusRequests::TryToRequestCertStatusUsingCrlAsync(
    ICertRevokeCache* cache, const RevocationRequestSettings& settings,
    const HttpRequestParams& params, X509* certificate, X509_STORE* store, STACK_OF(X509) * checked,
    string_view_t url, datetime_t time, IRevocationRequestCallback* callback,
    IAsyncRequest** request) {
  if (!certificate || !store) return eInvalidArgument;
  return Request(cache, settings, params, callback, request, [&](const CertRevokeHelpers& helpers) {
    // No issuer is named here, so MakeSubject() skips its test for a known one.
    return MakeCrlQuery(helpers, url, MakeSubject(certificate, nullptr, store, checked, time),
                        settings.proxySettings);
  });
}

result_t StatusRequests::CheckOcspStapplingStatus(ICertRevokeCache* cache, byte_range_t stapled,
                                                  const std::vector<X509*>& chain, datetime_t time,
                                                  X509_STORE* store,
                                                  IRevocationRequestCallback* callback) {
  if (!cache || !store || !callback) return eInvalidArgument;
  return Guarded(locator(), kTag, [&] {
    const ObjectPtr<ITracer> tracer = GetInterfaceOrThrow<ITracer>(locator());
    Known known;
    // The inner guard turns a failed check into a call of the callback; the outer one covers a
    // missing tracer and what the callback raises.
    const result_t result = Guarded(tracer, kTag, [&] {
      known = CertRevokeHelpers(locator(), tracer.get(), cache)
                  .CheckOcspStapplingStatus(stapled, chain, store, time);
    });
    if (Failed(result)) return callback->OnRevokationRequestFailed(result);
    callback->OnRevokationRequestCompleted(known.status);
  });
}

// Returns sOk with an operation while the answer is pending, and sFalse with a null request when
// the callback has already been called.
result_t StatusRequests::Request(ICertRevokeCache* cache, const RevocationRequestSettings& settings,
                                 const HttpRequestParams& params,
                                 IRevocationRequestCallback* callback, IAsyncRequest** request,
                                 const MakeQuery& make_query) {
  if (!cache || !callback || !request) return eInvalidArgument;
  *request = nullptr;
  return Guarded(locator(), kTag, [&] {
    ObjectPtr<IStatusDownloader> client;
    // The start function below keeps this reference, so the object lives for as long as an asker
    // may start downloads with it.
    ThrowIfFailed(oxu::QueryInterface(this, client));
    const ObjectPtr<ITracer> tracer = GetInterfaceOrThrow<ITracer>(locator());
    std::shared_ptr<StatusQuery> query;
    const result_t result = Guarded(tracer, kTag, [&] {
      query = make_query(CertRevokeHelpers(locator(), tracer.get(), cache));
    });
    if (Failed(result)) {
      callback->OnRevokationRequestFailed(result);
      return sFalse;
    }
    {
      // Requests may come from several threads; the lock makes them share one pool, created at the
      // first request.
      const std::lock_guard lock(mutex_);
      if (!io_) io_ = CreateIoContextThreadPool(locator(), u"certrev");
    }
    const CancellationSource stop;
    // The owner is empty: unlike with FacadeCore, nothing waits for these checks to end.
    // Cancelling the operation reaches them through `caller`.
    const Asker asker{
        .locator = locator(),
        .cache = cache,
        .dialect = HeaderDialect::kCurl,
        .io = io_,
        .start = [client, params](
                     const auto&... download) { return Download(client, params, download...); },
        .stop = {},
        .owner = {},
        .settings = settings,
        .caller = stop.GetToken()};
    // Outcome adapts the callback, since the operation reports to an IRevocationCheckCallback.
    ObjectPtr operation = Object<RevocationCheckOperation>::New(
        nullptr, RevocationCheckOperation::Marks{}, Object<Outcome>::New(callback).get(), stop);
    const Task<Answer> answer = UntilStopped(Ask(asker, query), stop.GetToken());
    RevocationCheckOperation::Deliver(operation, TellConnection(answer, ObjectPtr(callback)), {});
    // A cached answer or an early failure may have called back inside Deliver(). Then nothing is
    // left to wait for or cancel, and the caller's request stays null.
    if (operation->WaitFor(0) == sOk) return sFalse;
    *request = operation.relinquish();
    return sOk;
  });
}

}  // namespace network_services::certificate_revocation_checker
