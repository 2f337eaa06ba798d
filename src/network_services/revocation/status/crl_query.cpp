#include "network_services/revocation/cache/cached_crl_io.h"
#include "network_services/revocation/status/bounded_io.h"
#include "network_services/revocation/status/status_query.h"

namespace network_services::certificate_revocation_checker {
namespace {

constexpr std::uint64_t kLongestCrl = 256 << 20;
constexpr std::string_view kContentTypes[] = {"application/pkix-crl", "application/x-pkcs7-crl",
                                              "application/octet-stream"};

class CrlQuery final : public StatusQuery {
 public:
  CrlQuery(CertRevokeHelpers helpers, string_view_t url, X509* certificate,
           const Verification& verification)
      : StatusQuery(std::move(helpers), url, certificate, verification) {
    Line(tracer(), kTraceDebug) << " TryToRequestCertStatusUsingCrlAsync " << url;
  }

  std::string_view kind() const override { return "CRL"; }

  AcceptedStatus Accept(const Freshness& freshness) override {
    const std::shared_ptr<Crl> crl =
        Crl::Read(tracer(), helpers_.memo().bio_method, file_.get(), "crl from from bio error ");
    if (!crl) ThrowCheckFailed();
    Line(tracer(), kTraceDebug) << "CRL has been downloaded from url: " << url_;
    const CertificateStatus status = VerifyCrl(tracer(), certificate_, *crl, verification_);
    // Anyone on the way can bring back an earlier list that has not expired yet.
    if (cached() && GetLastUpdateTimeFromCrl(nullptr, *crl) < cached_last_update_) {
      Line(tracer(), kTraceWarning) << "The CRL from " << url_ << " is older than the cached one";
      return {status == CertificateStatus::kRevoked ? status : *cached(), sOk};
    }
    // A CRL that can't be kept has served all the same.
    if (const std::optional<datetime_t> next_update = GetNextUpdateTimeFromCrl(tracer(), *crl)) {
      helpers_.cache().StoreCRLFile(url_, *next_update, time(), freshness.etag, freshness.max_age,
                                    file_.get());
    }
    return {status, sOk};
  }

  result_t Confirm(optional_t<std::uint32_t> max_age) const override {
    return helpers_.cache().UpdateCRLStartTime(url_, time(), max_age);
  }

 private:
  std::optional<CertificateStatus> FindInCache(StatusInfo* info) override {
    const std::shared_ptr<Crl> crl = helpers_.TryToFindCRLListInCache(url_, time(), info);
    if (!crl) {
      Line(tracer(), kTraceDebug) << " CRL was NOT found in cache: " << url_;
      return std::nullopt;
    }
    Line(tracer(), kTraceDebug) << " CRL was found in cache: " << url_ << " " << *info;
    cached_last_update_ = GetLastUpdateTimeFromCrl(nullptr, *crl);
    return VerifyCrl(tracer(), certificate_, *crl, verification_);
  }

  bool MayRequest() const override {
    const bool may = helpers_.cache().IsItPossibleToMakeCRLRequestTo(url_, time()) == sOk;
    Line(tracer(), kTraceDebug) << "IsItPossibleToMakeCRLRequestTo " << url_ << " "
                                << (may ? "yes" : "no");
    return may;
  }

  void UpdateRequestInfo() const override { helpers_.cache().UpdateCrlRequestInfo(url_, time()); }

  Download MakeDownload() override {
    wstring_t folder;
    if (const result_t result = helpers_.cache().GetTempCrlFolder(&folder); Failed(result)) {
      ThrowCheckResultFailed(result);
    }
    ThrowIfFailed(Object<CachedCrlIO>::CreateInstance(helpers_.locator(), file_, folder));
    return {
        http_client::RequestType::kGet, {}, nullptr, Object<BoundedIO>::New(file_, kLongestCrl)};
  }

  std::span<const std::string_view> content_types() const override { return kContentTypes; }

  std::optional<datetime_t> cached_last_update_;
  ObjectPtr<CachedCrlIO> file_;
};

}  // namespace

std::unique_ptr<StatusQuery> MakeCrlQuery(CertRevokeHelpers helpers, string_view_t url,
                                          X509* certificate, const Verification& verification) {
  return std::make_unique<CrlQuery>(std::move(helpers), url, certificate, verification);
}

}  // namespace network_services::certificate_revocation_checker
