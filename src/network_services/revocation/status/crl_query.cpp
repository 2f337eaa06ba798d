/*
 * Finds out from a revocation list whether a certificate is revoked, either from a cached list or
 * from one downloaded into body_. MakeDownload creates body_ and Verify parses it, so the download
 * has to be complete in between. The body starts in a file where it can and moves to memory when
 * writing fails; which of the two it ends in decides how StoreCrl keeps the list. Before a
 * download is stored, it is compared with the cached list under the memo's section, so that an
 * older one can't take the place of a newer.
 */
#include "network_services/revocation/cache/cached_crl_io.h"
#include "network_services/revocation/status/bounded_io.h"
#include "network_services/revocation/status/status_query.h"
#include "oxu/runtime/sync/guards.h"

namespace network_services::certificate_revocation_checker {
namespace {

// 268435456 bytes, counted alike in a file and in memory.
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
  // The base takes its own reference to the file before the member moves it away. Both then point
  // to the same object, one for writing and one for file().
  explicit CrlBody(ObjectPtr<CachedCrlIO> file)
      : BoundedIO(file ? ObjectPtr<IIO>(file) : Object<AnswerBuffer>::New(), kLongestCrl),
        file_(std::move(file)) {}

  // Null when the list is in memory.
  CachedCrlIO* file() const { return file_.get(); }

  // Repeats in memory a write that the file has failed. The position is taken first, since a
  // failed write may leave a part behind: if 16384 bytes fail at position 1000000, the first
  // 1000000 are copied and the 16384 written after them. eFileTooBig isn't retried, because memory
  // has the same limit.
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
        // Whole pieces of 65536 bytes, then the rest: 150000 bytes go as 65536, 65536 and 18928.
        const std::uint32_t wanted = std::min<std::uint64_t>(size, piece.size());
        ThrowIfFailed(file_->Read(piece.data(), wanted, &count));
        // A file that ends too early would keep this loop going for ever.
        if (count == 0) ThrowCheckFailed();
        ThrowIfFailed(memory->Write(piece.data(), count, &count));
        size -= count;
      }
      // Switched after the whole copy has succeeded; a failure before that leaves the file in use.
      // Without file_, a later failed write is final, and file() tells Verify that there is
      // nothing to commit.
      inner_ = memory;
      file_.reset();
    });
  }

  ObjectPtr<CachedCrlIO> file_;
};

class CrlQuery final : public StatusQuery {
 public:
  CrlQuery(CertRevokeHelpers helpers, string_view_t url, const Subject& subject,
           const optional_t<ProxySettings>& proxy)
      : StatusQuery(std::move(helpers), url, subject, proxy) {
    Line(tracer(), kTraceDebug) << " TryToRequestCertStatusUsingCrlAsync " << url;
  }

  std::string_view kind() const override { return "CRL"; }

 private:
  // A CA that was made anew publishes its list where the old one did.
  vector_t<std::uint8_t> key() const override {
    // Room for the longest digest, cut to the 32 bytes of SHA-256 below.
    vector_t<std::uint8_t> digest(EVP_MAX_MD_SIZE);
    unsigned size = 0;
    const X509* const issuer = subject_.chain->issuer(subject_.index);
    if (X509_digest(issuer, EVP_sha256(), digest.data(), &size) != 1) ThrowCheckFailed();
    digest.resize(size);
    return digest;
  }

  CertificateStatus Ask(Crl& crl, const Verification& verification) const {
    return VerifyCrl(tracer(), subject_.certificate(), crl, verification);
  }

  std::optional<DatedStatus> FindInCache() override {
    DatedStatus found;
    const std::shared_ptr<Crl> crl = helpers_.TryToFindCRLListInCache(url_, time(), &found.info);
    if (!crl) {
      Line(tracer(), kTraceDebug) << " CRL was NOT found in cache: " << url_;
      return std::nullopt;
    }
    Line(tracer(), kTraceDebug) << " CRL was found in cache: " << url_ << " " << found.info;
    // A cached list that can't be used for this certificate counts as not found. It isn't deleted
    // here.
    const result_t usable =
        Guarded(tracer(), kTag, [&] { found.status = Ask(*crl, subject_.verification()); });
    return Failed(usable) ? std::nullopt : std::optional(std::move(found));
  }

  // Anyone on the way can bring back an earlier list that has not expired yet, also while a later
  // one comes by another way, and while the clock says that the later one is yet to come.
  std::optional<DatedStatus> AskLaterList(const Crl& crl) const {
    DatedStatus later;
    const std::shared_ptr<Crl> cached = helpers_.TryToFindCRLListInCache(url_, time(), &later.info);
    const auto updated = cached ? GetLastUpdateTimeFromCrl(nullptr, *cached) : std::nullopt;
    // A downloaded list without a last update compares as older than a dated one, as a value is
    // never less than or equal to an empty optional. Equal dates let the download through.
    if (!updated || *updated <= GetLastUpdateTimeFromCrl(nullptr, crl)) return std::nullopt;
    Verification verification = subject_.verification();
    // Moves the clock forward to the cached list's own date where needed, so that the list isn't
    // refused as not yet valid. If it is 12:00 here and the list is from 12:05, it is judged at
    // 12:05.
    verification.time = std::max(time(), *updated);
    const result_t usable =
        Guarded(tracer(), kTag, [&] { later.status = Ask(*cached, verification); });
    return Failed(usable) ? std::nullopt : std::optional(std::move(later));
  }

  DatedStatus Verify(const Freshness& freshness) override {
    const std::shared_ptr<Crl> crl =
        Crl::Read(tracer(), helpers_.memo().bio_method, body_.get(), "crl from from bio error ");
    if (!crl) ThrowCheckFailed();
    Line(tracer(), kTraceDebug) << "CRL has been downloaded from url: " << url_;
    // Comes before anything is stored, so a list that raises here never reaches the cache.
    const CertificateStatus status = Ask(*crl, subject_.verification());
    const std::optional<datetime_t> next_update = GetNextUpdateTimeFromCrl(tracer(), *crl);
    // Without a next update the list lasts 300 seconds from now, and the null file passed to
    // StoreCrl below keeps it in memory.
    const StatusInfo info{next_update.value_or(datetime_t{time().ticks + kUndatedCrlLasts}), time(),
                          freshness.etag, freshness.max_age};
    // Held over comparison and storing, so that no later list can arrive between the two and be
    // overwritten.
    const CriticalSectionGuard guard(helpers_.memo().section);
    if (const std::optional<DatedStatus> later = AskLaterList(*crl)) {
      Line(tracer(), kTraceWarning) << "The CRL from " << url_ << " is older than the cached one";
      // The older list isn't stored, but a revocation in it still counts; otherwise the later list
      // decides.
      return status == CertificateStatus::kRevoked ? DatedStatus{status, info} : *later;
    }
    std::uint64_t size = 0;
    body_->GetSize(&size);
    helpers_.StoreCrl(url_, crl, info, next_update ? body_->file() : nullptr, size);
    return {status, info};
  }

  void StoreTime(optional_t<std::uint32_t> max_age) const override {
    helpers_.cache().UpdateCRLStartTime(url_, time(), max_age);
  }

  Download MakeDownload() override {
    wstring_t folder;
    ObjectPtr<CachedCrlIO> file;
    // When the cache names no folder, `file` stays null and the body starts in memory.
    if (Succeeded(helpers_.cache().GetTempCrlFolder(&folder))) {
      Object<CachedCrlIO>::CreateInstance(helpers_.locator(), file, folder);
    }
    body_ = Object<CrlBody>::New(std::move(file));
    return {
        http_client::RequestType::kGet, {}, nullptr, body_, kLongestCrlSilence, kLongestCrlTime};
  }

  std::span<const std::string_view> content_types() const override { return kContentTypes; }

  ObjectPtr<CrlBody> body_;
};

}  // namespace

std::shared_ptr<StatusQuery> MakeCrlQuery(CertRevokeHelpers helpers, string_view_t url,
                                          const Subject& subject,
                                          const optional_t<ProxySettings>& proxy) {
  return std::make_shared<CrlQuery>(std::move(helpers), url, subject, proxy);
}

}  // namespace network_services::certificate_revocation_checker
