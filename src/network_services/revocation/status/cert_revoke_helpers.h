// The cache as checks use it: what goes in has been verified, and so has what comes out.
#pragma once

#include <optional>

#include "network_services/revocation/contract/known.h"
#include "network_services/revocation/status/freshness.h"
#include "network_services/revocation/x509/crl.h"
#include "network_services/revocation/x509/ocsp.h"

namespace network_services::certificate_revocation_checker {

struct DatedStatus {
  CertificateStatus status = CertificateStatus::kUnknown;
  StatusInfo info;
};

// A handful of references: copy it freely. Any thread may call it.
class CertRevokeHelpers {
 public:
  CertRevokeHelpers(IServiceLocator* locator, ITracer* tracer, ICertRevokeCache* cache)
      : locator_(locator), tracer_(tracer), cache_(cache) {}

  IServiceLocator* locator() const { return locator_.get(); }
  ITracer* tracer() const { return tracer_.get(); }
  ICertRevokeCache& cache() const { return *cache_; }
  Memo& memo() const { return *memo_; }

  // None for an answer that has expired; one that fails its verification is deleted too.
  // A revocation counts as expired from its own time on, and so is always due for a refresh. It is
  // found all the same: while the responder can't be asked, an older CRL must not undo it.
  std::optional<DatedStatus> TryToFindCertificateInCache(OCSP_CERTID* id, oxu::byte_range_t key,
                                                         const Verification& verification) const;
  // Takes an answer that has passed ParseOCSPResponse; one that says Unknown is not stored. Nor is
  // one from before a cached revocation, which then stands: it may be valid for days to come, and
  // whoever has the revoked key would staple it.
  DatedStatus StoreCertificateStatus(oxu::byte_range_t body, OCSP_CERTID* id, oxu::byte_range_t key,
                                     const Verification& verification, const OcspAnswer& answer,
                                     const Freshness& freshness) const;
  result_t UpdateOSCPStartTime(oxu::byte_range_t key, datetime_t time,
                               optional_t<std::uint32_t> max_age) const;

  // Null when none is cached; one that has expired is deleted. It is yet to pass VerifyCrl.
  std::shared_ptr<Crl> TryToFindCRLListInCache(string_view_t url, datetime_t time,
                                               StatusInfo* info) const;
  // In place of any other. Without a file, or when the cache doesn't take that, the list is kept in
  // memory: those who wait for it need it too. `size` is that of its DER.
  void StoreCrl(string_view_t url, const std::shared_ptr<Crl>& crl, const StatusInfo& info,
                ICrlFileCommitter* file, std::uint64_t size) const;

  // Verifies what the server has stapled for the last certificate, and caches it: that spares the
  // walk the request for this certificate. Raises what is wrong with it: eOcspResponseHasExpired
  // for an answer without an end, which merely proves nothing any more, so that the responder is
  // asked.
  Known CheckOcspStapplingStatus(oxu::byte_range_t stapled, const std::vector<X509*>& chain,
                                 X509_STORE* store, datetime_t time) const;

 private:
  std::string KeyOfCrl(string_view_t url) const;
  std::shared_ptr<Crl> LoadCrl(string_view_t url, StatusInfo* info) const;
  bool IsRevokedSince(datetime_t since, OCSP_CERTID* id, oxu::byte_range_t key,
                      const Verification& verification) const;

  ObjectPtr<IServiceLocator> locator_;
  ObjectPtr<ITracer> tracer_;
  ObjectPtr<ICertRevokeCache> cache_;
  std::shared_ptr<Memo> memo_ = Memo::Get();
};

}  // namespace network_services::certificate_revocation_checker
