/*
 * Decides from a CRL whether a certificate is revoked. VerifyCrl finds the issuer among the
 * checked certificates or in the store, then tests its right to sign lists, the signature, the
 * critical extensions and the times, and only then searches the entries. Crl decodes those entries
 * in VerifySignature, so that call has to succeed before they are used. A certificate that isn't
 * listed counts as good only if Covers finds that this list would have named it; a step that fails
 * raises instead of giving a status.
 */
#include "network_services/revocation/x509/crl.h"

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>

#include "network_services/revocation/x509/asn1_time.h"
#include "network_services/revocation/x509/source_urls.h"

namespace network_services::certificate_revocation_checker {
namespace {

// An ASN1_TIME may be a UTCTime or a GeneralizedTime, so it is brought to the second form, the
// only one that ConvertGeneralizedTime parses. If that fails, the null is passed on and gives none
// as well; the trace tells which of the two steps it was.
std::optional<datetime_t> ConvertCrlTime(TracerRef tracer, std::string_view name,
                                         const ASN1_TIME* field) {
  if (!field) {
    Line(tracer, kTraceWarning) << name << " CRL doesn't have time";
    return std::nullopt;
  }
  const ErrorScope errors;
  const Handle<ASN1_GENERALIZEDTIME, ASN1_STRING_free> generalized(
      ASN1_TIME_to_generalizedtime(field, nullptr));
  const std::optional<datetime_t> time = ConvertGeneralizedTime(generalized.get());
  if (time) {
    Line(tracer, kTraceDebug) << name << " : " << TimeText{*time};
  } else {
    Line(tracer, kTraceWarning) << name << " Unable to convert CRL time "
                                << (generalized ? "(ASN1_GENERALIZEDTIME -> datetime_t)"
                                                : "(ASN1_TIME -> ASN1_GENERALIZEDTIME)");
  }
  return time;
}

// Chains are checked from the top down, so the last checked certificate should be the issuer: for
// certificate 2 it is certificate 1. Null, also for an empty stack, makes VerifyCrl go on to the
// store.
X509Ptr FindAmongChecked(TracerRef tracer, const X509* certificate, const X509_NAME* crl_issuer,
                         const STACK_OF(X509) * checked) {
  if (sk_X509_num(checked) <= 0) return nullptr;
  X509* const last = sk_X509_value(checked, sk_X509_num(checked) - 1);
  if (X509_NAME_cmp(X509_get_subject_name(last), X509_get_issuer_name(certificate)) != 0) {
    Line(tracer, kTraceError) << " Last checked certificate doesnot match "
                              << TraceCertSubjectIssuer{last};
    return nullptr;
  }
  const bool same = X509_NAME_cmp(crl_issuer, X509_get_subject_name(last)) == 0;
  Line(tracer, kTraceInfo) << " found issuer in Last checked certificates "
                           << TraceCertSubjectIssuer{last} << ": " << same;
  if (same) return openssl::Share(last);
  Line(tracer, kTraceError) << " Last checked certificate doesnot match crl issuer: "
                            << TraceCertSubject{last} << ": crl issuer: " << TraceName{crl_issuer};
  return nullptr;
}

// The store holds the whole chain, so a name alone proves nothing: the one that is found must also
// have signed the certificate.
X509Ptr FindInStore(TracerRef tracer, X509* certificate, const X509_NAME* crl_issuer,
                    X509_STORE* store) {
  if (X509_NAME_cmp(crl_issuer, X509_get_issuer_name(certificate)) != 0) return nullptr;
  // The context only serves the lookup by name, so it gets neither a certificate nor a chain to
  // verify.
  const openssl::X509StoreContextPtr context(X509_STORE_CTX_new());
  const int ready = context ? X509_STORE_CTX_init(context.get(), store, nullptr, nullptr) : 0;
  if (ready != 1) ThrowCheckFailedWithMessage("X509_STORE_CTX_init " + std::to_string(ready));
  const Handle<X509_OBJECT, X509_OBJECT_free> object(
      X509_STORE_CTX_get_obj_by_subject(context.get(), X509_LU_X509, crl_issuer));
  // A name that the store doesn't have raises here, while a certificate that has the name but not
  // the right key gives null.
  if (!object) ThrowCheckFailedWithMessage("X509_STORE_CTX_get_obj_by_subject failed ");

  X509* const found = X509_OBJECT_get0_X509(object.get());
  EVP_PKEY* const key = found ? X509_get0_pubkey(found) : nullptr;
  if (!key || X509_verify(certificate, key) != 1) return nullptr;
  Line(tracer, kTraceInfo) << " found issuer in trusted store " << TraceCertSubjectIssuer{found};
  // The object gives up its own reference on return, so the result needs another.
  return openssl::Share(found);
}

// A point is named by general names, or by a directory name that is given relative to its issuer's.
bool HasDirectoryName(const DIST_POINT_NAME* point, const X509_NAME* wanted) {
  // Type 0 is a list of full names. Otherwise the name is relative, and dpname is the complete one
  // that DIST_POINT_set_dpname built; while that is null, nothing matches.
  if (point->type != 0) return point->dpname && X509_NAME_cmp(point->dpname, wanted) == 0;
  for (int index = 0; index < sk_GENERAL_NAME_num(point->name.fullname); ++index) {
    const GENERAL_NAME* const name = sk_GENERAL_NAME_value(point->name.fullname, index);
    if (name->type == GEN_DIRNAME && X509_NAME_cmp(name->d.directoryName, wanted) == 0) return true;
  }
  return false;
}

// One common name is enough. A relative name is compared by its dpname; if only `b` is relative
// the two change places, so the recursion is at most one call deep.
bool ShareAName(const DIST_POINT_NAME* a, const DIST_POINT_NAME* b) {
  if (a->type != 0) return a->dpname && HasDirectoryName(b, a->dpname);
  if (b->type != 0) return ShareAName(b, a);
  for (int first = 0; first < sk_GENERAL_NAME_num(a->name.fullname); ++first) {
    for (int second = 0; second < sk_GENERAL_NAME_num(b->name.fullname); ++second) {
      if (GENERAL_NAME_cmp(sk_GENERAL_NAME_value(a->name.fullname, first),
                           sk_GENERAL_NAME_value(b->name.fullname, second)) == 0) {
        return true;
      }
    }
  }
  return false;
}

// A point may leave the revocations to an issuer of lists. They are then on none of the
// certificate's own issuer.
bool IsListOfAnother(const DIST_POINT* point, const X509_NAME* issuer) {
  // Without this field the count is -1, the loop is skipped and the answer is false: the point
  // belongs to the certificate's own issuer.
  const GENERAL_NAMES* const names = point->CRLissuer;
  for (int index = 0; index < sk_GENERAL_NAME_num(names); ++index) {
    const GENERAL_NAME* const name = sk_GENERAL_NAME_value(names, index);
    if (name->type == GEN_DIRNAME && X509_NAME_cmp(name->d.directoryName, issuer) == 0)
      return false;
  }
  return names != nullptr;
}

// Whether the certificate would be on the list if it had been revoked (RFC 5280, 6.3.3). An issuer
// may split its revocations among lists, or publish only the latest changes.
bool Covers(const X509_CRL* list, X509* certificate) {
  const X509_NAME* const issuer = X509_get_issuer_name(certificate);
  const DistributionPoints points = GetDistributionPoints(certificate);
  std::vector<DIST_POINT*> own_points;
  for (int index = 0; index < sk_DIST_POINT_num(points.get()); ++index) {
    DIST_POINT* const point = sk_DIST_POINT_value(points.get(), index);
    if (!IsListOfAnother(point, issuer)) own_points.push_back(point);
  }
  // A certificate without any points goes on, but has no own points to match below: a list that is
  // limited to a distribution point won't cover it.
  if (points && own_points.empty()) return false;

  // A delta list has only the changes since a base list, so a certificate that is missing from it
  // may still be revoked.
  if (X509_CRL_get_ext_by_NID(list, NID_delta_crl, -1) >= 0) return false;
  if (X509_CRL_get_ext_by_NID(list, NID_issuing_distribution_point, -1) < 0) return true;
  const Handle<ISSUING_DIST_POINT, ISSUING_DIST_POINT_free> scope(static_cast<ISSUING_DIST_POINT*>(
      X509_CRL_get_ext_d2i(list, NID_issuing_distribution_point, nullptr, nullptr)));
  // A scope that can't be decoded counts as not covering. With onlysomereasons, a revocation for
  // another reason would be on a different list.
  if (!scope || scope->onlyattr > 0 || scope->onlysomereasons) return false;
  const bool is_authority = (X509_get_extension_flags(certificate) & EXFLAG_CA) != 0;
  // For example, a list for end users only says nothing about an intermediate.
  if (is_authority ? scope->onlyuser > 0 : scope->onlyCA > 0) return false;
  if (!scope->distpoint) return true;

  // Completes a relative name with the issuer's; a full name is left alone. Both sides need this
  // before ShareAName can compare them.
  DIST_POINT_set_dpname(scope->distpoint, issuer);
  return std::ranges::any_of(own_points, [&](const DIST_POINT* point) {
    DIST_POINT_NAME* const name = point->distpoint;
    return name && DIST_POINT_set_dpname(name, issuer) == 1 && ShareAName(name, scope->distpoint);
  });
}

bool HasOtherCritical(const STACK_OF(X509_EXTENSION) * extensions,
                      std::initializer_list<int> understood) {
  // Each search starts after the index it is given, hence -1 at first, and returns a negative
  // number at the end. An extension that OpenSSL doesn't know has NID_undef, which is in neither
  // caller's list, so it counts as another.
  for (int at = -1; (at = X509v3_get_ext_by_critical(extensions, 1, at)) >= 0;) {
    const int kind = OBJ_obj2nid(X509_EXTENSION_get_object(X509v3_get_ext(extensions, at)));
    if (std::ranges::count(understood, kind) == 0) return true;
  }
  return false;
}

// A critical extension may change what the entries mean.
bool IsUnderstood(X509_CRL* list) {
  // The delta extension is accepted here because an entry on such a list still proves a
  // revocation; Covers turns the list down when there is no entry.
  if (HasOtherCritical(X509_CRL_get0_extensions(list),
                       {NID_issuing_distribution_point, NID_delta_crl, NID_authority_key_identifier,
                        NID_crl_number})) {
    return false;
  }
  const STACK_OF(X509_REVOKED)* const entries = X509_CRL_get_REVOKED(list);
  // One entry with an unknown critical extension spoils the whole list, even if it is for another
  // certificate.
  for (int index = 0; index < sk_X509_REVOKED_num(entries); ++index) {
    if (HasOtherCritical(X509_REVOKED_get0_extensions(sk_X509_REVOKED_value(entries, index)),
                         {NID_certificate_issuer, NID_crl_reason, NID_invalidity_date})) {
      return false;
    }
  }
  return true;
}

// The last update is required, while a list without a next update is judged by the last one alone.
void CheckTimes(TracerRef tracer, const Crl& crl, datetime_t time) {
  const std::optional<datetime_t> last_update = GetLastUpdateTimeFromCrl(tracer, crl);
  if (!last_update) ThrowCheckResultFailed(eNotFound);
  // The tolerance allows for a local clock that is slow: a list from 12:00:00 is refused only if
  // `time` is more than kToleranceSeconds before that.
  if (last_update->ticks > time.ticks + kToleranceSeconds * datetime::kSecond) {
    Line(tracer, kTraceError) << "Crl not yet valid: current time " << TimeText{time}
                              << " lastUpdate " << TimeText{*last_update};
    ThrowCheckResultFailed(eCrlIsNotYetValid);
  }
  const std::optional<datetime_t> next_update = GetNextUpdateTimeFromCrl(tracer, crl);
  if (next_update && IsOutdated(*next_update, time)) {
    Line(tracer, kTraceError) << "Crl exired: current time " << TimeText{time} << " valid till "
                              << TimeText{*next_update};
    ThrowCheckResultFailed(eCrlHasExpired);
  }
}

}  // namespace

// Only CheckFailedException becomes null; other exceptions reach the caller. The CRL keeps a
// reference to `method`, which must outlive it.
std::shared_ptr<Crl> Crl::Read(TracerRef tracer, const openssl::IoBioMethod& method, IIO* stream,
                               std::string_view failure) {
  const ErrorScope errors;
  try {
    return std::make_shared<Crl>(CrlSource(ObjectPtr(stream)), method);
  } catch (const CheckFailedException&) {
    Line(tracer, kTraceError) << failure << TraceSslError{};
    return nullptr;
  }
}

bool Crl::VerifySignature(X509* signer) {
  const std::lock_guard lock(mutex_);
  if (signer_.get() == signer) return true;
  EVP_PKEY* const key = X509_get0_pubkey(signer);
  if (!key) ThrowCheckFailedWithMessage("X509_get0_pubkey failed ");
  // The first time the signature is checked on the source, before any entry is decoded. Later
  // signers are checked against the decoded list.
  if (list_ ? X509_CRL_verify(list_.get(), key) != 1 : !source_.VerifySignature(key)) return false;
  if (!list_) {
    list_ = source_.Decode(method_);
    if (!list_) ThrowCheckFailedWithMessage("d2i_X509_CRL_bio failed");
    understood_ = IsUnderstood(list_.get());
  }
  // Set last, so a failed decoding isn't taken for a verified signer on the next call. Holding the
  // certificate also keeps its address from being reused by another one, which the comparison
  // above relies on.
  signer_ = openssl::Share(signer);
  return true;
}

bool Crl::Lists(X509* certificate) {
  const std::lock_guard lock(mutex_);  // the first search sorts the entries
  X509_REVOKED* entry = nullptr;
  // 2 is an entry which says that an earlier one is void.
  return X509_CRL_get0_by_cert(get(), &entry, certificate) == 1;
}

// Reads the source and not the decoded list, so it works before VerifySignature.
std::optional<datetime_t> GetNextUpdateTimeFromCrl(TracerRef tracer, const Crl& crl) {
  return ConvertCrlTime(tracer, "CRL_get_next_time", crl.source().next_update());
}

std::optional<datetime_t> GetLastUpdateTimeFromCrl(TracerRef tracer, const Crl& crl) {
  return ConvertCrlTime(tracer, "CRL_get_last_time", crl.source().last_update());
}

CertificateStatus VerifyCrl(TracerRef tracer, X509* certificate, Crl& crl,
                            const Verification& verification) {
  const ErrorScope errors;
  const X509_NAME* const crl_issuer = crl.source().issuer();
  Line(tracer, kTraceInfo) << " Verifying crl: CRL issuer " << TraceName{crl_issuer}
                           << " Cert issuer " << TraceCertIssuer{certificate} << " already checked "
                           << sk_X509_num(verification.checked);

  X509Ptr issuer = FindAmongChecked(tracer, certificate, crl_issuer, verification.checked);
  if (!issuer) issuer = FindInStore(tracer, certificate, crl_issuer, verification.store);
  // A self-signed certificate at the top finds itself in the store, and it can't vouch for its own
  // status.
  if (!issuer || X509_cmp(issuer.get(), certificate) == 0) {
    ThrowCheckFailedWithMessage("Cant find trusted issuer to check CRL " + QuotedName(crl_issuer));
  }
  // Without a key usage extension OpenSSL reports all bits as set, so such an issuer passes.
  if (!(X509_get_key_usage(issuer.get()) & KU_CRL_SIGN)) {
    Line(tracer, kTraceError) << "The issuer may not sign CRLs";
    ThrowCheckResultFailed(eUntrustedCrlSignature);
  }
  if (!crl.VerifySignature(issuer.get())) {
    Line(tracer, kTraceError) << "X509_CRL_verify failed 0: " << TraceSslError{};
    ThrowCheckResultFailed(eUntrustedCrlSignature);
  }
  // This is false until a signature has been verified, so the test can't come earlier.
  if (!crl.is_understood()) {
    ThrowCheckFailedWithMessage("CRL has an unknown critical extension");
  }
  // Follows the signature, so that a list is called expired or not yet valid only if the issuer
  // really signed it.
  CheckTimes(tracer, crl, verification.time);

  // An entry is proof on any list that got this far, but its absence is proof only on one that
  // covers the certificate. A delta list with the certificate gives kRevoked; without it, it
  // raises and never gives kGood.
  const bool revoked = crl.Lists(certificate);
  if (!revoked && !Covers(crl.get(), certificate)) {
    ThrowCheckFailedWithMessage("CRL does not cover " + SubjectAndIssuer(certificate));
  }
  const CertificateStatus status = revoked ? CertificateStatus::kRevoked : CertificateStatus::kGood;
  Line(tracer, revoked ? kTraceWarning : kTraceInfo)
      << "Certificate \"" << TraceCertSubject{certificate} << "\" CRL status: " << status;
  return status;
}

}  // namespace network_services::certificate_revocation_checker
