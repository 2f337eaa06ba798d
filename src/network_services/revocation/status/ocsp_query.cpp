/*
 * Asks an OCSP server about one certificate, as a StatusQuery that names what it asks by a
 * certificate id. The key made from that id goes along with each look into the cache and each
 * store. MakeDownload posts the request and sets up the buffer that Verify reads, so the transfer
 * has to lie between the two. Verify parses the answer for the same id and hands the result to the
 * cache helpers.
 */
#include "network_services/revocation/status/bounded_io.h"
#include "network_services/revocation/status/status_query.h"
#include "oxu/runtime/io/memory_io.h"
#include "oxu/runtime/object/object.h"

namespace network_services::certificate_revocation_checker {
namespace {

// In bytes: 1 << 20 is 1048576. BoundedIO gets it as its limit.
constexpr std::uint64_t kLongestAnswer = 1 << 20;
// In milliseconds, for the longest silence and for the whole transfer alike.
constexpr std::uint32_t kLongestOcspTime = 10'000;
constexpr std::string_view kOcspContentTypes[] = {"application/ocsp-response"};

// Runs in the constructor's initializer list, so a query without an id or with an empty key never
// comes to be.
vector_t<std::uint8_t> KeyOf(const CertId& id) {
  if (!id) ThrowCheckResultFailedWithMessage(eNotSupported, "Unable to create OCSP_CERTID");
  vector_t<std::uint8_t> key = GetCertIdKey(id.get());
  if (key.empty()) ThrowCheckFailed();
  return key;
}

class OcspQuery final : public StatusQuery {
 public:
  OcspQuery(CertRevokeHelpers helpers, string_view_t url, const Subject& subject,
            const optional_t<ProxySettings>& proxy, CertId id)
      : StatusQuery(std::move(helpers), url, subject, proxy), id_(std::move(id)), key_(KeyOf(id_)) {
    Line(tracer(), kTraceDebug) << " TryToRequestCertStatusUsingOcspAsync " << url;
  }

  std::string_view kind() const override { return "OCSP"; }

 private:
  vector_t<std::uint8_t> key() const override { return key_; }

  std::optional<DatedStatus> FindInCache() override {
    auto found = helpers_.TryToFindCertificateInCache(id_.get(), key_, subject_.verification());
    if (found) {
      Line(tracer(), found->status == CertificateStatus::kGood ? kTraceInfo : kTraceWarning)
          << "Certificate \"" << TraceCertSubject{subject_.certificate()}
          << "\" OCSP status (from cache): " << found->status << " : " << found->info;
    } else {
      Line(tracer(), kTraceDebug) << "Unable to find certId in cache "
                                  << TraceCertSubject{subject_.certificate()};
    }
    return found;
  }

  // An empty body is refused before the parser sees it, and a parser's error is raised before the
  // store, so a bad answer doesn't replace the cached one.
  DatedStatus Verify(const Freshness& freshness) override {
    const oxu::byte_range_t body = answer_->bytes();
    if (body.empty()) ThrowCheckFailedWithMessage("Empty response");
    const Verification verification = subject_.verification();
    OcspAnswer answer;
    ThrowIfFailed(
        ParseOCSPResponse(tracer(), helpers_.memo(), body, id_.get(), verification, &answer));
    return helpers_.StoreCertificateStatus(body, id_.get(), key_, verification, answer, freshness);
  }

  void StoreTime(optional_t<std::uint32_t> max_age) const override {
    helpers_.UpdateOSCPStartTime(key_, time(), max_age);
  }

  // Each download gets a new buffer, so bytes of an earlier one can't mix with it. answer_ keeps
  // it for Verify, while the transfer writes through the BoundedIO.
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

  // Must stand before key_: members are initialized in this order, and key_ is made from id_.
  const CertId id_;
  const vector_t<std::uint8_t> key_;
  ObjectPtr<AnswerBuffer> answer_;
};

}  // namespace

// The id needs the issuer too, which the chain gives. When no id can be made, the constructor
// raises eNotSupported.
std::shared_ptr<StatusQuery> MakeOcspQuery(CertRevokeHelpers helpers, string_view_t url,
                                           const Subject& subject,
                                           const optional_t<ProxySettings>& proxy) {
  return std::make_shared<OcspQuery>(
      std::move(helpers), url, subject, proxy,
      MakeCertId(subject.certificate(), subject.chain->issuer(subject.index)));
}

}  // namespace network_services::certificate_revocation_checker
