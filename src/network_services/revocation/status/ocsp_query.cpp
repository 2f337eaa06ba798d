#include "network_services/revocation/status/bounded_io.h"
#include "network_services/revocation/status/status_query.h"
#include "oxu/runtime/io/memory_io.h"
#include "oxu/runtime/object/object.h"

namespace network_services::certificate_revocation_checker {
namespace {

constexpr std::uint64_t kLongestAnswer = 1 << 20;
constexpr std::uint32_t kLongestOcspTime = 10'000;
constexpr std::string_view kOcspContentTypes[] = {"application/ocsp-response"};

class OcspQuery final : public StatusQuery {
 public:
  OcspQuery(CertRevokeHelpers helpers, string_view_t url, X509* certificate, X509* issuer,
            const Verification& verification, const optional_t<ProxySettings>& proxy)
      : StatusQuery(std::move(helpers), url, certificate, verification, proxy) {
    Line(tracer(), kTraceDebug) << " TryToRequestCertStatusUsingOcspAsync " << url;
    if (!issuer) ThrowCheckResultFailedWithMessage(eNotSupported, "Unable to find issuer");
    id_ = MakeCertId(certificate, issuer);
    if (!id_) ThrowCheckResultFailedWithMessage(eNotSupported, "Unable to create OCSP_CERTID");
    key_ = GetCertIdKey(id_.get());
    if (key_.empty()) ThrowCheckFailed();
  }

  std::string_view kind() const override { return "OCSP"; }

  AcceptedStatus Accept(const Freshness& freshness) override {
    const oxu::byte_range_t body = answer_->bytes();
    if (body.empty()) ThrowCheckFailedWithMessage("Empty response");
    OcspAnswer answer;
    ThrowIfFailed(
        ParseOCSPResponse(tracer(), helpers_.memo(), body, id_.get(), verification_, &answer));
    return helpers_.StoreCertificateStatus(body, id_.get(), key_, verification_, answer, freshness);
  }

  result_t Confirm(optional_t<std::uint32_t> max_age) const override {
    return helpers_.UpdateOSCPStartTime(key_, time(), max_age);
  }

 private:
  std::optional<CertificateStatus> FindInCache(StatusInfo* info) override {
    const auto status = helpers_.TryToFindCertificateInCache(id_.get(), key_, verification_, info);
    if (status) {
      Line(tracer(), status == CertificateStatus::kGood ? kTraceInfo : kTraceWarning)
          << "Certificate \"" << TraceCertSubject{certificate_}
          << "\" OCSP status (from cache): " << *status << " : " << *info;
    } else {
      Line(tracer(), kTraceDebug) << "Unable to find certId in cache "
                                  << TraceCertSubject{certificate_};
    }
    return status;
  }

  bool MayRequest() const override {
    const bool may = helpers_.cache().IsItPossibleToMakeOCSPRequestTo(source_, key_, time()) == sOk;
    Line(tracer(), kTraceDebug) << "isItPossibleToMakeRequestTo " << url_ << " : "
                                << (may ? "yes" : "no");
    return may;
  }

  void UpdateRequestInfo() const override {
    helpers_.cache().UpdateOcspRequestInfo(source_, key_, time());
  }

  Download MakeDownload() override {
    const vector_t<std::uint8_t> request = OCSPRequest(tracer(), id_.get());
    answer_ = Object<AnswerBuffer>::New();
    return {http_client::RequestType::kPost,
            {{"Content-Type", "application/ocsp-request"}},
            Object<MemoryIO>::New(std::string(request.begin(), request.end())),
            Object<BoundedIO>::New(answer_, kLongestAnswer),
            kLongestOcspTime,
            kLongestOcspTime};
  }

  std::span<const std::string_view> content_types() const override { return kOcspContentTypes; }

  CertId id_;
  vector_t<std::uint8_t> key_;
  ObjectPtr<AnswerBuffer> answer_;
};

}  // namespace

std::unique_ptr<StatusQuery> MakeOcspQuery(CertRevokeHelpers helpers, string_view_t url,
                                           X509* certificate, X509* issuer,
                                           const Verification& verification,
                                           const optional_t<ProxySettings>& proxy) {
  return std::make_unique<OcspQuery>(std::move(helpers), url, certificate, issuer, verification,
                                     proxy);
}

}  // namespace network_services::certificate_revocation_checker
