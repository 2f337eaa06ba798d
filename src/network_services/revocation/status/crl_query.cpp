#include "network_services/revocation/cache/cached_crl_io.h"
#include "network_services/revocation/status/bounded_io.h"
#include "network_services/revocation/status/status_query.h"
#include "oxu/runtime/sync/guards.h"

namespace network_services::certificate_revocation_checker {
namespace {

constexpr std::uint64_t kLongestCrl = 256 << 20;
// A list that doesn't say when it ends is not stored.
constexpr std::uint64_t kUndatedCrlLasts = 300 * datetime::kSecond;
constexpr std::uint32_t kLongestCrlSilence = 10'000;
constexpr std::uint32_t kLongestCrlTime = 60'000;
constexpr std::string_view kContentTypes[] = {"application/pkix-crl", "application/x-pkcs7-crl",
                                              "application/octet-stream"};

// Where the disk has no room for the list, it is judged in memory.
class CrlBody : public BoundedIO {
 public:
  explicit CrlBody(ObjectPtr<CachedCrlIO> file)
      : BoundedIO(file ? ObjectPtr<IIO>(file) : Object<AnswerBuffer>::New(), kLongestCrl),
        file_(std::move(file)) {}

  // Null when the list is in memory.
  CachedCrlIO* file() const { return file_.get(); }

  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
    std::uint64_t position = 0;
    if (const result_t result = GetPosition(&position); Failed(result)) return result;
    const result_t result = BoundedIO::Write(data, size, written);
    if (Succeeded(result) || result == eFileTooBig || !file_) return result;
    if (const result_t moved = MoveToMemory(position); Failed(moved)) return moved;
    return BoundedIO::Write(data, size, written);
  }

 private:
  result_t MoveToMemory(std::uint64_t size) {
    return Guarded([&] {
      const ObjectPtr<IIO> memory = Object<AnswerBuffer>::New();
      std::vector<std::uint8_t> piece(64 << 10);
      ThrowIfFailed(file_->Seek(kSeekBegin, 0, nullptr));
      while (size > 0) {
        std::uint32_t count = 0;
        const std::uint32_t wanted = std::min<std::uint64_t>(size, piece.size());
        ThrowIfFailed(file_->Read(piece.data(), wanted, &count));
        if (count == 0) ThrowCheckFailed();
        ThrowIfFailed(memory->Write(piece.data(), count, &count));
        size -= count;
      }
      inner_ = memory;
      file_.reset();
    });
  }

  ObjectPtr<CachedCrlIO> file_;
};

class CrlQuery final : public StatusQuery {
 public:
  CrlQuery(CertRevokeHelpers helpers, string_view_t url, X509* certificate,
           const Verification& verification, const optional_t<ProxySettings>& proxy)
      : StatusQuery(std::move(helpers), url, certificate, verification, proxy) {
    Line(tracer(), kTraceDebug) << " TryToRequestCertStatusUsingCrlAsync " << url;
  }

  std::string_view kind() const override { return "CRL"; }
  std::string list_key() const override { return WithinCache(source_); }

  AcceptedStatus Accept(const Freshness& freshness) override {
    const std::shared_ptr<Crl> crl =
        Crl::Read(tracer(), helpers_.memo().bio_method, body_.get(), "crl from from bio error ");
    if (!crl) ThrowCheckFailed();
    Line(tracer(), kTraceDebug) << "CRL has been downloaded from url: " << url_;
    const CertificateStatus status = VerifyCrl(tracer(), certificate_, *crl, verification_);
    const CriticalSectionGuard guard(helpers_.memo().section);
    if (const std::optional<CertificateStatus> later = AskLaterList(*crl)) {
      Line(tracer(), kTraceWarning) << "The CRL from " << url_ << " is older than the cached one";
      return {status == CertificateStatus::kRevoked ? status : *later, sOk};
    }
    const std::optional<datetime_t> next_update = GetNextUpdateTimeFromCrl(tracer(), *crl);
    const datetime_t valid_till = next_update.value_or(datetime_t{time().ticks + kUndatedCrlLasts});
    std::uint64_t size = 0;
    body_->GetSize(&size);
    helpers_.StoreCrl(url_, crl, {valid_till, time(), freshness.etag, freshness.max_age},
                      next_update ? body_->file() : nullptr, size);
    return {status, sOk};
  }

  result_t Confirm(optional_t<std::uint32_t> max_age) const override {
    return helpers_.cache().UpdateCRLStartTime(url_, time(), max_age);
  }

 private:
  std::string WithinCache(std::string_view name) const {
    std::string key(name);
    AppendToKey(key, &helpers_.cache());
    return key;
  }

  // Anyone on the way can bring back an earlier list that has not expired yet, also while a later
  // one comes by another way, and while the clock says that the later one is yet to come.
  std::optional<CertificateStatus> AskLaterList(const Crl& crl) const {
    StatusInfo ignored;
    const std::shared_ptr<Crl> cached = helpers_.TryToFindCRLListInCache(url_, time(), &ignored);
    const auto updated = cached ? GetLastUpdateTimeFromCrl(nullptr, *cached) : std::nullopt;
    if (!updated || *updated <= GetLastUpdateTimeFromCrl(nullptr, crl)) return std::nullopt;
    Verification verification = verification_;
    verification.time = std::max(time(), *updated);
    std::optional<CertificateStatus> status;
    Guarded(tracer(), kTag,
            [&] { status = VerifyCrl(tracer(), certificate_, *cached, verification); });
    return status;
  }

  std::optional<CertificateStatus> FindInCache(StatusInfo* info) override {
    counted_as_ = source_;
    StatusInfo found;
    const std::shared_ptr<Crl> crl = helpers_.TryToFindCRLListInCache(url_, time(), &found);
    if (!crl) {
      Line(tracer(), kTraceDebug) << " CRL was NOT found in cache: " << url_;
      return std::nullopt;
    }
    Line(tracer(), kTraceDebug) << " CRL was found in cache: " << url_ << " " << found;
    std::optional<CertificateStatus> status;
    const result_t usable = Guarded(
        tracer(), kTag, [&] { status = VerifyCrl(tracer(), certificate_, *crl, verification_); });
    if (Failed(usable)) {
      CountApart();
      return std::nullopt;
    }
    *info = std::move(found);
    return status;
  }

  // A CA that was made anew publishes its list where the old one did. That the old list was fetched
  // just now holds no request back for the new one, of which all the CA's certificates have one.
  void CountApart() {
    const int above = sk_X509_num(verification_.checked);
    const X509* const issuer =
        above > 0 ? sk_X509_value(verification_.checked, above - 1) : certificate_;
    std::uint8_t digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (X509_digest(issuer, EVP_sha256(), digest, &size) != 1) ThrowCheckFailed();
    counted_as_ = source_ + "#" + text::BytesToHex(digest, size);
  }

  bool MayRequest() const override {
    const bool may = helpers_.cache().IsItPossibleToMakeCRLRequestTo(counted_as_, time()) == sOk;
    Line(tracer(), kTraceDebug) << "IsItPossibleToMakeCRLRequestTo " << url_ << " "
                                << (may ? "yes" : "no");
    return may;
  }

  void UpdateRequestInfo() const override {
    helpers_.cache().UpdateCrlRequestInfo(source_, time());
    if (counted_as_ != source_) helpers_.cache().UpdateCrlRequestInfo(counted_as_, time());
  }

  Download MakeDownload() override {
    wstring_t folder;
    ObjectPtr<CachedCrlIO> file;
    if (Succeeded(helpers_.cache().GetTempCrlFolder(&folder))) {
      Object<CachedCrlIO>::CreateInstance(helpers_.locator(), file, folder);
    }
    body_ = Object<CrlBody>::New(std::move(file));
    return {
        http_client::RequestType::kGet, {}, nullptr, body_, kLongestCrlSilence, kLongestCrlTime};
  }

  std::span<const std::string_view> content_types() const override { return kContentTypes; }

  string_t counted_as_ = source_;
  ObjectPtr<CrlBody> body_;
};

}  // namespace

std::unique_ptr<StatusQuery> MakeCrlQuery(CertRevokeHelpers helpers, string_view_t url,
                                          X509* certificate, const Verification& verification,
                                          const optional_t<ProxySettings>& proxy) {
  return std::make_unique<CrlQuery>(std::move(helpers), url, certificate, verification, proxy);
}

}  // namespace network_services::certificate_revocation_checker
