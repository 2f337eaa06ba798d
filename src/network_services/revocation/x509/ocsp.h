// OCSP requests and answers.
#pragma once

#include "network_services/revocation/x509/memo.h"
#include "network_services/revocation/x509/verification.h"

namespace network_services::certificate_revocation_checker {

using CertId = Handle<OCSP_CERTID, OCSP_CERTID_free>;

// With SHA-1, as responders expect it. Null when it can't be made.
CertId MakeCertId(const X509* certificate, const X509* issuer);

// The id in DER; empty when it can't be encoded.
vector_t<std::uint8_t> GetCertIdKey(const OCSP_CERTID* id);

// The request for that one certificate, in DER and without a nonce. Raises eOutOfMemory.
vector_t<std::uint8_t> OCSPRequest(TracerRef tracer, const OCSP_CERTID* id);

struct OcspAnswer {
  CertificateStatus status = CertificateStatus::kUnknown;
  // Of a good certificate its next update, of a revoked one the time of that, else 0.
  datetime_t valid_till;
  datetime_t this_update;
  bool has_end = false;  // names its next update; known also of one that has expired
};

// Verifies an answer from anywhere and finds the certificate in it. eUntrustedOscpSignature when
// neither the issuer nor its responder has signed it, eNotFound when it is about others, and what
// CheckOcspValidity answers for a good certificate.
result_t ParseOCSPResponse(TracerRef tracer, Memo& memo, oxu::byte_range_t body, OCSP_CERTID* id,
                           const Verification& verification, OcspAnswer* answer);

// OCSP_check_validity with five minutes of tolerance, by a given time in place of the system's.
// `next_update` may be null: the answer then counts for a week.
result_t CheckOcspValidity(datetime_t time, const ASN1_GENERALIZEDTIME* this_update,
                           const ASN1_GENERALIZEDTIME* next_update);

}  // namespace network_services::certificate_revocation_checker
