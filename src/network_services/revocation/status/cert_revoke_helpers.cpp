/*
 * Reads and writes the revocation cache for the checks: OCSP answers by the key of a certificate,
 * revocation lists by URL. An answer found there passes ParseOCSPResponse again before it counts,
 * while a list comes back parsed but not yet judged. Parsed lists also stay in the memo, where the
 * size and write time of the file tell whether a copy still matches, and where lists without a
 * file live. The memo's section is held where a stored answer is compared or rewritten, so that
 * threads don't undo each other's news. A lookup that fails gives nothing, whereas a bad stapled
 * answer is raised.
 */
#include "network_services/revocation/status/cert_revoke_helpers.h"

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/io/file_io.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_services::certificate_revocation_checker {
namespace {

// Whoever names no next update may have news at any time.
constexpr std::uint32_t kUndatedIsFreshSeconds = 12 * 3600;

// Joins what an answer says of itself with what is known of its delivery. The earlier end wins:
// stored till Friday but valid till Wednesday gives Wednesday. The 12 hours, 43200 seconds, apply
// just where the answer has no end and no maximum age came with it; an age that did come is kept.
DatedStatus Date(const OcspAnswer& answer, StatusInfo info) {
  info.validTill = std::min(info.validTill, answer.valid_till);
  if (!answer.has_end && info.maxAge == 0) info.maxAge = kUndatedIsFreshSeconds;
  return {answer.status, std::move(info)};
}

}  // namespace

std::optional<DatedStatus> CertRevokeHelpers::TryToFindCertificateInCache(
    OCSP_CERTID* id, oxu::byte_range_t key, const Verification& verification) const {
  std::optional<DatedStatus> status;
  // What is raised inside becomes the result, and a failed one deletes the entry below. The plain
  // returns count as success, so they leave the cache as it is.
  const result_t usable = Guarded(tracer(), kTag, [&] {
    vector_t<std::uint8_t> body;
    StatusInfo stored;
    const result_t found = cache_->FindCertificateStatus(key, &body, &stored);
    if (found == eNotFound) {
      Line(tracer(), kTraceInfo) << "TryToFindCertificateInCache: " << KeyText{key}
                                 << ": not found";
      return;
    }
    if (Failed(found)) {
      ThrowCheckResultFailedWithMessage(
          found, "TryToFindCertificateInCache failed " + KeyText{key}.ToString());
    }

    OcspAnswer answer;
    // The stored bytes are verified anew, against the store and time of this check, which may
    // differ from those they were stored under.
    ThrowIfFailed(ParseOCSPResponse(tracer(), memo(), body, id, verification, &answer));
    DatedStatus dated = Date(answer, std::move(stored));
    const datetime_t valid_till = dated.info.validTill;
    Line(tracer(), kTraceInfo) << "TryToFindCertificateInCache: " << KeyText{key} << ": "
                               << StatusNumber(answer.status) << ": valid till "
                               << TimeText{answer.valid_till} << ": valid till from cache "
                               << TimeText{valid_till} << ": etag " << dated.info.etag;
    if (IsOutdated(valid_till, verification.time)) {
      Line(tracer(), kTraceInfo) << "Certificate status found but EXPIRED: "
                                 << TimeText{verification.time} << " > " << TimeText{valid_till};
      // An outdated answer that isn't a revocation gives nothing, but stays in the cache; a
      // revocation goes on to be returned with its outdated validTill.
      if (answer.status != CertificateStatus::kRevoked) return;
    }
    status = std::move(dated);
  });
  // Reached by an entry that can't be read as well as by one that fails its verification.
  // Otherwise each later check would stumble over it again.
  if (Failed(usable)) cache_->DeleteCertificateStatus(key);
  return status;
}

DatedStatus CertRevokeHelpers::StoreCertificateStatus(oxu::byte_range_t body, OCSP_CERTID* id,
                                                      oxu::byte_range_t key,
                                                      const Verification& verification,
                                                      const OcspAnswer& answer,
                                                      const Freshness& freshness) const {
  // Held from the comparison to the write. Otherwise another thread could store a revocation in
  // between, and this older answer would overwrite it.
  const CriticalSectionGuard guard(memo_->section);
  if (IsRevokedSince(answer.this_update, id, key, verification)) {
    Line(tracer(), kTraceWarning) << "The answer for " << KeyText{key}
                                  << " is older than its cached revocation";
    // The empty info carries no dates or etag over from the refused answer.
    return {CertificateStatus::kRevoked, {}};
  }
  // A cache that can't be written costs further requests, but nobody's connection.
  if (answer.status != CertificateStatus::kUnknown) {
    cache_->StoreCertificateStatus(key, body, answer.valid_till, verification.time, freshness.etag,
                                   freshness.max_age);
  }
  // The caller gets the verdict of the answer itself, whether or not the cache took it.
  return Date(answer, {answer.valid_till, verification.time, freshness.etag, freshness.max_age});
}

// True just for a cached revocation that still passes verification under the same conditions and
// is strictly newer. With a revocation from 10:00, an answer from 9:00 is held back, while one
// from 10:00 or 11:00 may replace it. A missing or broken entry gives false, so it can't block a
// good answer.
bool CertRevokeHelpers::IsRevokedSince(datetime_t since, OCSP_CERTID* id, oxu::byte_range_t key,
                                       const Verification& verification) const {
  vector_t<std::uint8_t> body;
  StatusInfo info;
  OcspAnswer cached;
  return cache_->FindCertificateStatus(key, &body, &info) == sOk &&
         ParseOCSPResponse(nullptr, memo(), body, id, verification, &cached) == sOk &&
         cached.status == CertificateStatus::kRevoked && cached.this_update > since;
}

// Restarts the age of a stored answer without a new body: the entry is written back with its old
// bytes, end and etag, but with `time` as its creation time. Without a max_age the old one stays.
// When nothing is stored under the key, the failure of the lookup is returned and nothing is
// written.
result_t CertRevokeHelpers::UpdateOSCPStartTime(oxu::byte_range_t key, datetime_t time,
                                                optional_t<std::uint32_t> max_age) const {
  return Guarded(tracer(), kTag, [&] {
    Line(tracer(), kTraceNotable) << "UpdateOSCPStartTime " << KeyText{key} << ": maxAge "
                                  << MaxAgeNumber(max_age);
    vector_t<std::uint8_t> body;
    StatusInfo info;
    // Covers both the read and the write, so that an answer stored meanwhile isn't replaced by the
    // older body read here.
    const CriticalSectionGuard guard(memo_->section);
    ThrowIfFailed(cache_->FindCertificateStatus(key, &body, &info));
    ThrowIfFailed(cache_->StoreCertificateStatus(key, body, info.validTill, time, info.etag,
                                                 max_age.value_or(info.maxAge)));
  });
}

std::string CertRevokeHelpers::KeyOfCrl(string_view_t url) const {
  std::string key(url);
  // Keeps caches apart in the memo: the same URL in two caches gives two entries.
  AppendToKey(key, cache_.get());
  return key;
}

std::shared_ptr<Crl> CertRevokeHelpers::TryToFindCRLListInCache(string_view_t url, datetime_t time,
                                                                StatusInfo* info) const {
  std::shared_ptr<Crl> usable;
  // The result is dropped on purpose: whatever is raised leaves `usable` null, which callers take
  // for a list that isn't cached.
  Guarded(tracer(), kTag, [&] {
    StatusInfo stored;
    const std::shared_ptr<Crl> crl = LoadCrl(url, &stored);
    if (!crl) return;
    // A list without a next update skips this and is judged by the end that was stored with it.
    if (const std::optional<datetime_t> next_update = GetNextUpdateTimeFromCrl(tracer(), *crl)) {
      Line(tracer(), kTraceInfo) << " GetNextUpdateTimeFromCrl validTill "
                                 << TimeText{*next_update};
      // The file is newer than what this process knows of it: another one has fetched it.
      if (stored.validTill != *next_update) stored = {*next_update, {}, {}, 0};
    }
    if (IsOutdated(stored.validTill, time)) {
      Line(tracer(), kTraceInfo) << " TryToFindCRLListInCache!: CRL EXPIRED currentTime "
                                 << TimeText{time} << " > trueValidTill "
                                 << TimeText{stored.validTill};
      cache_->DeleteCRLFile(url);
      return;
    }
    *info = std::move(stored);
    usable = crl;
  });
  return usable;
}

// Parsing is spared where possible: the memo's copy serves as long as the file has the same size
// and write time. Null means that no list was found or that it couldn't be parsed; other failures
// are raised for the caller's guard.
std::shared_ptr<Crl> CertRevokeHelpers::LoadCrl(string_view_t url, StatusInfo* info) const {
  const std::string key = KeyOfCrl(url);
  // The CRL query's Verify already holds this section when it gets here through
  // TryToFindCRLListInCache, so the section has to admit the same thread twice.
  const CriticalSectionGuard guard(memo_->section);
  const std::shared_ptr<const CachedCrl> known = memo_->crls.Find(key);
  wstring_t path;
  const result_t found = cache_->FindCRLFile(url, &path, info);
  // An empty write time marks a list that lives in memory alone. The cache knows nothing of it, so
  // its info comes from the memo too. Once the cache does find a file, that one goes first.
  if (Failed(found) && known && known->written == datetime_t()) {
    *info = known->info;
    return known->crl;
  }
  if (found == eNotFound || found == eFileNotFound) {
    Line(tracer(), kTraceInfo) << " TryToFindCRLListInCache for " << url << ": not found";
    return nullptr;
  }
  ThrowIfFailed(found);

  const auto check = [&](result_t result) {
    if (Failed(result)) ThrowCheckResultFailedWithMessage(result, u"Create io from " + path);
  };
  filesystem::FileAttributesData file;
  check(filesystem::GetAttributesData(path, &file));
  // `info` has been filled by FindCRLFile, so the dates are current even when the list comes from
  // the memo.
  if (known && known->size == file.size && known->written == file.last_write_time) {
    return known->crl;
  }
  ObjectPtr<IIO> stream;
  // Shared in every way, so that reading here doesn't keep others from opening the file meanwhile.
  check(OpenFileAsIo(path, platform::kAccessRead | platform::kShareAll, platform::kOpenExisting,
                     stream));
  const std::shared_ptr<Crl> crl =
      Crl::Read(tracer(), memo_->bio_method, stream.get(), "create crl from bio error ");
  // Size and time were taken before reading. If the file is replaced in between, they won't match
  // it at the next call, and it is read again; taken afterwards, they could vouch for a list that
  // was never read.
  const CachedCrl cached{crl, file.size, file.last_write_time, {}};
  if (crl) memo_->crls.Add(key, std::make_shared<CachedCrl>(cached), file.size);
  return crl;
}

// Takes no lock itself. Verify calls it with the memo's section held, which LoadCrl also takes
// before it touches the memo.
void CertRevokeHelpers::StoreCrl(string_view_t url, const std::shared_ptr<Crl>& crl,
                                 const StatusInfo& info, ICrlFileCommitter* file,
                                 std::uint64_t size) const {
  // Size 0 and an empty write time stand until a file is stored, and are how LoadCrl knows a list
  // that has none.
  CachedCrl cached{crl, 0, {}, info};
  if (file && Succeeded(cache_->StoreCRLFile(url, info.validTill, info.creationTime, info.etag,
                                             info.maxAge, file))) {
    wstring_t path;
    StatusInfo ignored;
    filesystem::FileAttributesData data;
    // The file is looked up again for its path, as its size and time are needed to recognise it
    // later. Without them the list isn't remembered, and the next LoadCrl goes by the file.
    if (cache_->FindCRLFile(url, &path, &ignored) != sOk ||
        Failed(filesystem::GetAttributesData(path, &data))) {
      return;
    }
    cached.size = data.size;
    cached.written = data.last_write_time;
  } else {
    cache_->DeleteCRLFile(url);  // an earlier one, which would undo revocations
  }
  memo_->crls.Add(KeyOfCrl(url), std::make_shared<CachedCrl>(cached), size);
}

// The chain runs from the root's end to the server's certificate, which comes last, with its
// issuer just before it. Hence at least two certificates are needed.
Known CertRevokeHelpers::CheckOcspStapplingStatus(oxu::byte_range_t stapled,
                                                  const std::vector<X509*>& chain,
                                                  X509_STORE* store, datetime_t time) const {
  if (chain.size() < 2) {
    ThrowCheckResultFailedWithMessage(
        eCertificateUntrustedByOscpStappling,
        "Cant check ocsp - certificate chain size " + std::to_string(chain.size()));
  }
  // An issuer that signs for itself sends no certificate along, and is looked for only among these.
  const openssl::X509StackPtr intermediates(sk_X509_new_null());
  // Starts below the last certificate and goes down to 0: for a chain of 3 it adds index 1, then
  // 0. The stack takes no references of its own, so the chain must outlive it.
  for (std::size_t index = chain.size() - 1; index-- > 0;) {
    Line(tracer(), kTraceDebug) << "Add partially trusted cert '" << TraceCertSubject{chain[index]};
    if (const int pushed = sk_X509_push(intermediates.get(), chain[index]); pushed <= 0) {
      ThrowCheckResultFailedWithMessage(eCertificateUntrustedByOscpStappling,
                                        string_t(" Can't add partially trusted cert ") +
                                            std::to_string(pushed) + " : " +
                                            SubjectAndIssuer(chain[index]));
    }
  }
  X509* const issuer = chain[chain.size() - 2];
  Line(tracer(), kTraceDebug) << "CheckOcspStapplingStatus for '"
                              << TraceCertSubjectIssuer{chain.back()}
                              << " :: " << TraceCertSubject{issuer};
  const CertId id = MakeCertId(chain.back(), issuer);
  if (!id) ThrowCheckResultFailedWithMessage(eNotSupported, "Unable to create OCSP_CERTID");

  const Verification verification{store, intermediates.get(), time};
  OcspAnswer answer;
  result_t result = ParseOCSPResponse(tracer(), memo(), stapled, id.get(), verification, &answer);
  // Gives the failures codes of their own, which tell a stapled answer from a requested one.
  if (result == eOcspResponseIsNotYetValid) result = eOcspStapplingResponseIsNotYetValid;
  if (result == eOcspResponseHasExpired && answer.has_end) {
    result = eOcspStapplingResponseHasExpired;
  }
  if (Failed(result)) ThrowCheckResultFailedWithMessage(result, "ParseOCSPResponse failed");

  const vector_t<std::uint8_t> key = GetCertIdKey(id.get());
  // A server staples the same answer for hours, which is no reason to write at every connection.
  vector_t<std::uint8_t> cached;
  StatusInfo info;
  // Spares the write just when the bytes are the same and the entry is still fresh. Otherwise the
  // answer is stored again, with `time` as its new creation time.
  if (cache_->FindCertificateStatus(key, &cached, &info) == sOk &&
      byte_range_t(cached) == stapled) {
    if (const duration_t fresh_for = FreshFor(tracer(), time, info)) {
      return {answer.status, fresh_for};
    }
  }
  // No freshness came with the staple, so an answer without an end gets the 12 hours from Date.
  const DatedStatus dated =
      StoreCertificateStatus(stapled, id.get(), key, verification, answer, {});
  // Not answer.status: a newer cached revocation may have overruled the stapled answer.
  return {dated.status, FreshFor(tracer(), time, dated.info)};
}

}  // namespace network_services::certificate_revocation_checker
