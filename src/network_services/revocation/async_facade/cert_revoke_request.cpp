#include "network_services/revocation/async_facade/cert_revoke_request.h"

#include <oxu/network_services/http/http_errors.h>

#include "network_services/revocation/status/download_turn.h"
#include "network_services/socket/trace_prefix.h"
#include "oxu/runtime/io/memory_io.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/threading/io_context/timeout.h"

namespace network_services::certificate_revocation_checker {
namespace {

using namespace network_casablanca;

ObjectPtr<ITracer> MakeCheckTracer(const void* check, ITracer* tracer) {
  const std::uintptr_t low_bits = reinterpret_cast<std::uintptr_t>(check) & 0xFFFF;
  return MakePrefixTracer(MakeObjectTracePrefix("cc", reinterpret_cast<const void*>(low_bits)),
                          tracer);
}

// A cache that can't be written fails the check, but never hides a revocation.
CertificateStatus RequireStored(CertificateStatus status, result_t stored) {
  if (status != CertificateStatus::kRevoked) ThrowIfFailed(stored);
  return status;
}

}  // namespace

CertRevokeRequest::CertRevokeRequest(const Owner& owner, const Parameters& parameters)
    : owner_(owner),
      tracer_(MakeCheckTracer(this, parameters.tracer)),
      helpers_(owner.locator, tracer_.get(), owner.cache),
      url_(parameters.url),
      time_(parameters.time),
      proxy_(parameters.proxy),
      cache_only_(parameters.cache_only),
      caller_(parameters.stop),
      chain_(tracer_.get(), parameters.chain, parameters.policy, CheckedChain::FirstUrls::kIgnore),
      errors_(owner.locator, tracer_, url_) {
  Trace(tracer_, kTraceInfo) << "cert revoke request";
  if (!(parameters.policy & kRevocationOcspStapling)) {
    Trace(tracer_, kTraceInfo) << "OcspStapling is disabled by check policy";
  } else if (!parameters.stapled.empty()) {
    CheckStaple(parameters.stapled, parameters.policy);
  } else {
    Trace(tracer_, kTraceInfo) << "OcspStapling is empty";
    if (parameters.policy == kRevocationOcspStapling) RequireNoStaple();
  }
}

CertRevokeRequest::~CertRevokeRequest() { Trace(tracer_, kTraceInfo) << "~cert revoke request"; }

// A server whose certificate names no responder has nothing to staple.
void CertRevokeRequest::RequireNoStaple() const {
  UrlList responders;
  if (Succeeded(GetOcspUrls(chain_.certificate(chain_.size() - 1), &responders))) {
    Trace(tracer_, kTraceError)
        << "CheckPolicy::OcspStapling is set, but stappling was not received";
    ThrowCheckResultFailed(eCertificateUntrustedByOscpStappling);
  }
  Trace(tracer_, kTraceWarning)
      << "CheckPolicy::OcspStapling is set, ocspstappling was not received, but oscpUrls are empty";
}

void CertRevokeRequest::CheckStaple(oxu::byte_range_t stapled, CheckPolicy policy) {
  stapled_ = true;
  try {
    const auto [status, stored] =
        helpers_.CheckOcspStapplingStatus(stapled, chain_.certificates(), chain_.store(), time_);
    if (RequireStored(status, stored) == CertificateStatus::kRevoked) status_ = status;
  } catch (const std::exception&) {
    const bool proves_nothing = TraceCurrentException(tracer_, nullptr) == eOcspResponseHasExpired;
    if (!proves_nothing || policy == kRevocationOcspStapling) {
      staple_error_ = std::current_exception();
    }
  }
}

Task<CertificateStatus> CertRevokeRequest::Start() {
  const std::shared_ptr<CertRevokeRequest> self = shared_from_this();
  owner_.pending.Add(self);
  ScopeGuard unstarted([&] { owner_.pending.Remove(self); });
  RunOn(owner_.io, [self] { return self->Run(); });
  unstarted.Dismiss();
  return UntilStopped(answer_.GetTask(), caller_);
}

void CertRevokeRequest::CancelAndWait() {
  Trace(tracer_, kTraceInfo) << "Cancel from cert revoke facade";
  stop_.RequestStop();
  Trace(tracer_, kTraceInfo) << "~Cancel from cert revoke facade";
  ended_.Wait(platform::kForever);
}

Step<> CertRevokeRequest::Run() {
  try {
    co_await Walk();
  } catch (...) {
    AllDone(TraceCurrentException(tracer_, nullptr));
    answer_.Fail(std::current_exception());
    co_return;
  }
  AllDone(status_ == CertificateStatus::kRevoked ? eServerCertificateIsRevoked : sOk);
  answer_.Set(status_);
}

Step<> CertRevokeRequest::Walk() {
  if (staple_error_) std::rethrow_exception(staple_error_);
  if (status_ == CertificateStatus::kRevoked) co_return;
  if (stapled_) SwitchToNextCertificate();

  const auto has_urls = [this](std::size_t index) {
    return !chain_.ocsp_urls(index).empty() || !chain_.crl_urls(index).empty();
  };
  bool any_urls = false;
  for (std::size_t index = 0; index < chain_.size(); ++index) any_urls |= has_urls(index);
  if (!any_urls) {
    Trace(tracer_, kTraceInfo) << "Certificate chain doesnt have urls";
    status_ = CertificateStatus::kGood;
    co_return;
  }

  do {
    if (!has_urls(current_)) {
      Trace(tracer_, kTraceInfo) << "Cert  " << current_ << " doesnt have urls";
      continue;
    }
    Trace(tracer_, kTraceInfo) << "Checking " << current_ << " certifiate ";
    pki_url_ = {};
    pki_endpoint_ = {};
    status_ = CertificateStatus::kUnknown;
    co_await AskAll(Source::kOcsp);
    if (status_ == CertificateStatus::kUnknown) co_await AskAll(Source::kCrl);
  } while (status_ != CertificateStatus::kRevoked && SwitchToNextCertificate());
}

bool CertRevokeRequest::SwitchToNextCertificate() {
  if (current_ + 1 >= chain_.size()) return false;
  chain_.MarkChecked(current_++);
  Trace(tracer_, kTraceInfo) << this << " Switching to cert " << current_ << " "
                             << TraceCertSubject{chain_.certificate(current_)}
                             << ": m_oscpUrls: " << chain_.ocsp_urls(current_)
                             << "\nm_crlUrls: " << chain_.crl_urls(current_);
  return true;
}

Step<> CertRevokeRequest::AskAll(Source source) {
  const UrlList& urls =
      source == Source::kOcsp ? chain_.ocsp_urls(current_) : chain_.crl_urls(current_);
  for (const string_t& url : urls) {
    if (&url != &urls.front()) Trace(tracer_, kTraceInfo) << "switch to next ocsp url " << url;
    pki_url_ = url;
    try {
      status_ = co_await Ask(source);
      if (status_ != CertificateStatus::kUnknown) co_return;
      Trace(tracer_, kTraceInfo) << "got status Unknown";
    } catch (...) {
      if (&url == &urls.back()) throw;
    }
  }
}

Step<CertificateStatus> CertRevokeRequest::Ask(Source source) {
  X509* const certificate = chain_.certificate(current_);
  const Verification verification{chain_.store(), chain_.checked(), time_};
  const std::unique_ptr<StatusQuery> query =
      source == Source::kOcsp ? MakeOcspQuery(helpers_, pki_url_, certificate,
                                              chain_.issuer(current_), verification, proxy_)
                              : MakeCrlQuery(helpers_, pki_url_, certificate, verification, proxy_);
  if (cache_only_) co_return query->AnswerFromCache().value_or(CertificateStatus::kUnknown);
  std::optional<CertificateStatus> known = query->AnswerWithoutDownload();
  if (known) co_return *known;

  DownloadTurn turn(query->list_key());
  if (!query->list_key().empty()) {
    const Completion<> come;
    turn.Enter([come] { come.Set(); });
    const Task<> waiting = UntilStopped(come.GetTask(), stop_.GetToken());
    co_await waiting;
    known = query->AnswerWithoutDownload(turn.last_result());
    if (known) co_return *known;
  }
  if (caller_.IsStopRequested()) ThrowCheckResultFailed(eCancelled);

  HttpResponse response;
  try {
    const StatusQuery::Download download = query->PrepareDownload();
    // News that is slow to come keeps nobody from a server whose cached list is still valid.
    const CancellationSource slow;
    const CancellationRegistration settle(slow.GetToken(), [&] {
      const bool is_last = current_ + 1 == chain_.size();
      if (is_last && query->cached() == CertificateStatus::kGood) answer_.Set(*query->cached());
    });
    const Timeout wait(owner_.io, tracer_, slow, download.longest_silence);
    response = co_await Download(*query, download);
    pki_endpoint_ = response->serverEndpoint.value_or(ip_endpoint_t());
    // Last, so that a check which it holds back finds the answer in the cache.
    const ScopeGuard record([&] { query->RecordRequest(sOk); });
    co_return Answered(*query, *response);
  } catch (...) {
    const result_t result = TraceCurrentException(tracer_, nullptr);
    if (!response) query->RecordRequest(result);
    if (!query->cached()) {
      turn.Leave(result);
      throw;
    }
  }
  Trace(tracer_, kTraceInfo) << "But result from cache is available "
                             << StatusNumber(*query->cached());
  query->Confirm(std::nullopt);
  co_return *query->cached();
}

Step<HttpResponse> CertRevokeRequest::Download(const StatusQuery& query,
                                               const StatusQuery::Download& download) {
  const ObjectPtr<IIO> body =
      download.body ? download.body : ObjectPtr<IIO>(Object<MemoryIO>::New(std::string()));
  RequestSettings request(download.type, query.url());
  request.headers = download.headers;
  request.body.input = CreateIioInputStream(body.get(), owner_.io.GetWeakScheduler());
  request.body.output = CreateIioOutputStream(download.answer.get(), owner_.io.GetWeakScheduler());
  request.maxRedirectsCount = http_client::HttpRequestParams().MaximumRedirectsCount;
  if (proxy_) request.customProxySettings = *proxy_;
  request.connectTimeout = download.longest_silence;
  request.requestTimeout = download.longest_silence;

  const CancellationToken stop = stop_.GetToken();
  const CancellationSource source(stop);
  const Timeout limit(owner_.io, tracer_, source, download.longest_time);
  try {
    const Task<HttpResponse> exchange =
        owner_.client.AddRequest(std::move(request), source.GetToken(), tracer_.get());
    const HttpResponse response = co_await exchange;
    co_await response->bodyDone;
    co_return response;
  } catch (...) {
    if (!IsTimedOut(source, stop)) throw;
    TraceCurrentException(tracer_, nullptr);
    ThrowCheckResultFailed(eTimeout);
  }
}

CertificateStatus CertRevokeRequest::Answered(StatusQuery& query,
                                              const HttpResponseMessage& response) const {
  if (response.statusCode != 200 && response.statusCode != 304) {
    ThrowCheckResultFailedWithMessage(eInvalidResult,
                                      "bad http status " + std::to_string(response.statusCode));
  }
  Freshness freshness;
  for (const http_client::HttpHeaderItem& header : response.headers) {
    ParseCacheHeader(tracer_, HeaderDialect::kAsio, header.Name, header.Value, time_, freshness);
  }
  if (response.statusCode == 304) {
    Trace(tracer_, kTraceInfo) << "Received 304 - not modified.";
    if (!query.cached()) ThrowCheckResultFailed(eInvalidResult);
    query.Confirm(freshness.max_age);
    return *query.cached();
  }

  const string_view_t type = FindHeaderValue(response.headers, "content-type");
  if (!query.IsExpectedContentType(type, HeaderDialect::kAsio)) {
    ThrowCheckResultFailedWithMessage(eInvalidResult, "invalid content type " + string_t(type));
  }
  const auto [status, stored] = query.Accept(freshness);
  return RequireStored(status, stored);
}

void CertRevokeRequest::AllDone(result_t error) {
  Trace(tracer_, kTraceInfo) << " all done {";
  Guarded(tracer_, nullptr, [&] {
    if (Failed(error)) {
      HttpsErrorReport report = chain_.MakeReport(error, url_, current_, stapled_);
      report.pkiHost = pki_url_;
      report.pkiEndpoint = pki_endpoint_;
      errors_.Add(std::move(report));
    }
    errors_.Deliver(tracer_, this);
  });
  owner_.pending.Remove(shared_from_this());
  ended_.Set();
  Trace(tracer_, kTraceInfo) << " all done }";
}

}  // namespace network_services::certificate_revocation_checker
