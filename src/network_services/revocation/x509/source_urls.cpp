/*
 * Collects from a certificate the URLs of its OCSP responders and of its CRLs, in the order in
 * which they stand. Both getters answer eNotSupported when the extension is missing or can't be
 * decoded, and eNotFound when it names no URL; `urls` is written only on success, through HandOut.
 */
#include "network_services/revocation/x509/source_urls.h"

#include "network_services/revocation/x509/asn1_time.h"

namespace network_services::certificate_revocation_checker {
namespace {

void AddUri(const GENERAL_NAME* name, UrlList& urls) {
  // Other kinds, such as a directory name, are passed over.
  if (name->type == GEN_URI) urls.emplace_back(TextOfString(name->d.uniformResourceIdentifier));
}

result_t HandOut(UrlList found, UrlList* urls) {
  if (found.empty()) return eNotFound;
  *urls = std::move(found);
  return sOk;
}

}  // namespace

// Not X509_get1_ocsp: that sorts, and can't tell a missing extension from one without responders.
result_t GetOcspUrls(const X509* certificate, UrlList* urls) {
  const ErrorScope errors;
  const Handle<AUTHORITY_INFO_ACCESS, AUTHORITY_INFO_ACCESS_free> entries(
      static_cast<AUTHORITY_INFO_ACCESS*>(
          X509_get_ext_d2i(certificate, NID_info_access, nullptr, nullptr)));
  if (!entries) return eNotSupported;
  UrlList found;
  for (int index = 0; index < sk_ACCESS_DESCRIPTION_num(entries.get()); ++index) {
    const ACCESS_DESCRIPTION* const entry = sk_ACCESS_DESCRIPTION_value(entries.get(), index);
    // The same extension may also tell where the issuer's certificate is; that isn't a responder.
    if (OBJ_obj2nid(entry->method) == NID_ad_OCSP) AddUri(entry->location, found);
  }
  return HandOut(std::move(found), urls);
}

result_t GetCrlUrls(const X509* certificate, UrlList* urls) {
  const DistributionPoints points = GetDistributionPoints(certificate);
  if (!points) return eNotSupported;
  UrlList found;
  for (int index = 0; index < sk_DIST_POINT_num(points.get()); ++index) {
    const DIST_POINT_NAME* const point = sk_DIST_POINT_value(points.get(), index)->distpoint;
    // A point may name just the CRL's issuer and no place.
    if (!point) continue;
    // 0 is a full name, a list of general names; otherwise the name is relative, and the text of
    // its parts is taken as it stands.
    if (point->type == 0) {
      for (int name = 0; name < sk_GENERAL_NAME_num(point->name.fullname); ++name) {
        AddUri(sk_GENERAL_NAME_value(point->name.fullname, name), found);
      }
    } else {
      for (int name = 0; name < sk_X509_NAME_ENTRY_num(point->name.relativename); ++name) {
        found.emplace_back(TextOfString(
            X509_NAME_ENTRY_get_data(sk_X509_NAME_ENTRY_value(point->name.relativename, name))));
      }
    }
  }
  return HandOut(std::move(found), urls);
}

DistributionPoints GetDistributionPoints(const X509* certificate) {
  const ErrorScope errors;
  return DistributionPoints(static_cast<CRL_DIST_POINTS*>(
      X509_get_ext_d2i(certificate, NID_crl_distribution_points, nullptr, nullptr)));
}

}  // namespace network_services::certificate_revocation_checker
