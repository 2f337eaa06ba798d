// Where a certificate says that its status can be had.
#pragma once

#include "network_services/revocation/x509/certificate_text.h"

namespace network_services::certificate_revocation_checker {

using UrlList = vector_t<string_t>;

// In the certificate's order. eNotSupported when it lacks the extension, eNotFound when that names
// none; `*urls` is then left as it was.
result_t GetOcspUrls(const X509* certificate, UrlList* urls);
result_t GetCrlUrls(const X509* certificate, UrlList* urls);

using DistributionPoints = Handle<CRL_DIST_POINTS, CRL_DIST_POINTS_free>;

// Null without the extension.
DistributionPoints GetDistributionPoints(const X509* certificate);

}  // namespace network_services::certificate_revocation_checker
