/*
 * Builds the request for one certificate and judges the answer to it. ParseOCSPResponse takes the
 * body through GetVerified, which finds it in the memo or has DecodeAndVerify check its status,
 * signature and extensions; then FindStatus picks the entry for the id, and GoodUntil asks
 * CheckOcspValidity whether a good one still counts. The steps raise their failures, so only an
 * answer that passed DecodeAndVerify gets into the memo. The times of a good status are compared
 * at each call, also for an answer from the memo, and by the time in the Verification.
 */
#include "network_services/revocation/x509/ocsp.h"

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>

#include "network_services/revocation/x509/asn1_time.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_services::certificate_revocation_checker {

// An answer whose signature was found good. It holds the certificates whose addresses are in its
// key, so that no others get those.
struct VerifiedOcspResponse {
  Handle<OCSP_RESPONSE, OCSP_RESPONSE_free> response;
  Handle<OCSP_BASICRESP, OCSP_BASICRESP_free> basic;
  std::vector<X509Ptr> certificates;
  datetime_t time;  // by which its signer was judged
};

namespace {

// From its update on, for an answer that doesn't say when the next one comes. Public authorities
// make theirs for as long.
constexpr std::int64_t kUndatedLastsSeconds = 7 * 86400;
// The signer's own validity may end, so a verification does not last.
constexpr std::uint64_t kVerificationLasts = 60 * datetime::kSecond;

struct IdText {
  OCSP_CERTID* id;

  friend TraceStream& operator<<(TraceStream& stream, IdText text) {
    ASN1_INTEGER* serial = nullptr;
    OCSP_id_get0_info(nullptr, nullptr, nullptr, &serial, text.id);
    return stream << "{ SerialNumber: " << Printed{[&](BIO* out) { i2a_ASN1_INTEGER(out, serial); }}
                  << " }";
  }
};

struct Asn1TimeText {
  const ASN1_GENERALIZEDTIME* time;

  friend TraceStream& operator<<(TraceStream& stream, Asn1TimeText text) {
    if (!text.time) return stream << "nullptr";
    if (const auto time = ConvertGeneralizedTime(text.time)) return stream << TimeText{*time};
    // A time that doesn't convert is shown by its bytes in hex, so the log still tells what came.
    const std::string_view raw = TextOfString(text.time);
    return stream << "raw-" << text::BytesToHex(raw.data(), raw.size());
  }
};

template <class T, class Encode>
vector_t<std::uint8_t> ToDer(const T* object, Encode encode) {
  // The first call only measures; the second writes and moves `end`, so the start stays in
  // `bytes`.
  const int length = encode(object, nullptr);
  if (length <= 0) return {};
  vector_t<std::uint8_t> bytes(static_cast<std::size_t>(length));
  std::uint8_t* end = bytes.data();
  encode(object, &end);
  return bytes;
}

void TraceResponse(TracerRef tracer, OCSP_RESPONSE* response) {
  Line(tracer, kTraceDebug) << "Response: " << Printed{[&](BIO* out) {
    OCSP_RESPONSE_print(out, response, X509V3_EXT_PARSE_UNKNOWN);
  }};
}

// An extension that must be understood (RFC 6960, 4.4), and isn't. Scts say nothing of the status.
template <class T>
bool HasUnknownCritical(T* answer, int (*find)(T*, int, int), X509_EXTENSION* (*get)(T*, int)) {
  // With critical extensions at 0 and 2 the search goes from -1 to 0, then to 2, and then ends
  // with a negative index.
  for (int at = -1; (at = find(answer, 1, at)) >= 0;) {
    const int kind = OBJ_obj2nid(X509_EXTENSION_get_object(get(answer, at)));
    if (kind != NID_id_pkix_OCSP_Nonce && kind != NID_ct_cert_scts) return true;
  }
  return false;
}

void DecodeAndVerify(TracerRef tracer, oxu::byte_range_t body, const Verification& verification,
                     VerifiedOcspResponse& verified) {
  const std::uint8_t* bytes = body.data();
  verified.response.reset(d2i_OCSP_RESPONSE(nullptr, &bytes, static_cast<long>(body.size())));
  if (!verified.response) ThrowCheckFailedWithMessage("Unable to parse OCSP response");
  TraceResponse(tracer, verified.response.get());

  // Errors such as tryLater (3) come without a basic response, so this goes first.
  const int status = OCSP_response_status(verified.response.get());
  if (status != OCSP_RESPONSE_STATUS_SUCCESSFUL) {
    ThrowCheckFailedWithMessage("OCSP response status not successful: " + std::to_string(status) +
                                " (" + OCSP_response_status_str(status) + ")");
  }
  verified.basic.reset(OCSP_response_get1_basic(verified.response.get()));
  if (!verified.basic) {
    Line(tracer, kTraceError) << "Unable to get basic response: " << TraceSslError{};
    ThrowCheckFailed();
  }
  Line(tracer, kTraceDebug) << "OCSP: dont check nonce";
  const auto seconds = static_cast<std::int64_t>(verification.time.ticks / datetime::kSecond);
  // Sets the time in the caller's own store, where it stays after this call. OpenSSL wants seconds
  // since 1970, hence the subtraction.
  X509_VERIFY_PARAM_set_time(X509_STORE_get0_param(verification.store),
                             seconds - datetime::kUnixEpochSeconds);
  verified.time = verification.time;
  // A bad signature gives 0 and an error may be negative, so only 1 passes.
  if (OCSP_basic_verify(verified.basic.get(), verification.checked, verification.store, 0) != 1) {
    Line(tracer, kTraceError) << "OCSP verify failed: " << TraceSslError{};
    ThrowCheckResultFailed(eUntrustedOscpSignature);
  }
  // These are the extensions of the whole answer; FindStatus looks at those of the single entries.
  if (HasUnknownCritical<OCSP_BASICRESP>(verified.basic.get(), OCSP_BASICRESP_get_ext_by_critical,
                                         OCSP_BASICRESP_get_ext)) {
    ThrowCheckFailedWithMessage("OCSP response has an unknown critical extension");
  }
}

std::shared_ptr<const VerifiedOcspResponse> GetVerified(TracerRef tracer, Memo& memo,
                                                        oxu::byte_range_t body,
                                                        const Verification& verification) {
  const std::vector<X509*> certificates = CertificatesOf(verification);
  std::string key;
  // The count keeps addresses and body apart: in a 64-bit process two certificates take 8 + 16
  // bytes, and the body begins at 24.
  AppendToKey(key, certificates.size());
  for (const X509* certificate : certificates) AppendToKey(key, certificate);
  key.append(body.begin(), body.end());

  const auto known = memo.ocsp_responses.Find(key);
  // Verified at 12:00:00, an answer is taken until 12:00:59 and verified again from 12:01:00. A
  // check by an earlier time gives a huge unsigned difference, so it verifies anew too.
  if (known && verification.time.ticks - known->time.ticks < kVerificationLasts) {
    TraceResponse(tracer, known->response.get());
    return known;
  }
  const auto verified = std::make_shared<VerifiedOcspResponse>();
  DecodeAndVerify(tracer, body, verification, *verified);
  for (X509* certificate : certificates) {
    verified->certificates.push_back(openssl::Share(certificate));
  }
  // Takes the place of the answer whose minute has passed, as the key is the same.
  memo.ocsp_responses.Add(key, verified, body.size());
  return verified;
}

// The pointers lead into the answer, so it has to outlive this.
struct SingleStatus {
  int status = -1;  // not found
  int reason = OCSP_REVOKED_STATUS_NOSTATUS;
  ASN1_GENERALIZEDTIME* revoked_at = nullptr;
  ASN1_GENERALIZEDTIME* this_update = nullptr;
  ASN1_GENERALIZEDTIME* next_update = nullptr;
};

// The first that the answer has for the certificate, but a revocation before all others.
SingleStatus FindStatus(OCSP_BASICRESP* answer, OCSP_CERTID* id) {
  SingleStatus found;
  for (int at = -1; (at = OCSP_resp_find(answer, id, at)) >= 0;) {
    OCSP_SINGLERESP* const single = OCSP_resp_get0(answer, at);
    // One such entry for the certificate fails the whole answer, unless a revocation was found
    // before it.
    if (HasUnknownCritical<OCSP_SINGLERESP>(single, OCSP_SINGLERESP_get_ext_by_critical,
                                            OCSP_SINGLERESP_get_ext)) {
      ThrowCheckFailedWithMessage("OCSP status has an unknown critical extension");
    }
    SingleStatus next;
    next.status = OCSP_single_get0_status(single, &next.reason, &next.revoked_at, &next.this_update,
                                          &next.next_update);
    // Good and then revoked gives revoked; unknown and then good stays unknown, as the first one
    // counts.
    if (found.status < 0 || next.status == V_OCSP_CERTSTATUS_REVOKED) found = next;
    if (found.status == V_OCSP_CERTSTATUS_REVOKED) break;
  }
  return found;
}

datetime_t GoodUntil(TracerRef tracer, OCSP_CERTID* id, datetime_t time,
                     const ASN1_GENERALIZEDTIME* this_update,
                     const ASN1_GENERALIZEDTIME* next_update) {
  const result_t validity = CheckOcspValidity(time, this_update, next_update);
  Line(tracer, kTraceInfo) << " OCSP check validity result: "
                           << ResultCodeWithText{validity, HttpsErrorText} << " " << TraceSslError{}
                           << " currentTime " << TimeText{time}
                           << "; thisUpdate: " << Asn1TimeText{this_update} << "; nextUpdate "
                           << Asn1TimeText{next_update};
  if (Failed(validity)) ThrowCheckResultFailed(validity);

  if (const auto next = ConvertGeneralizedTime(next_update)) return *next;
  // A next update that is there but doesn't convert is logged, and the answer then counts for a
  // week as if undated.
  if (next_update) {
    Line(tracer, kTraceError) << "Unable to convert next update time. Certificate " << IdText{id}
                              << ", time: " << Asn1TimeText{next_update};
  }
  const datetime_t updated = ConvertGeneralizedTime(this_update).value_or(datetime_t());
  // An update of 1 March 10:00 lasts until 8 March 10:00.
  const datetime_t end{updated.ticks + kUndatedLastsSeconds * datetime::kSecond};
  Line(tracer, kTraceInfo) << "Certificate next update time is missing. Returning "
                           << TimeText{end};
  return end;
}

}  // namespace

CertId MakeCertId(const X509* certificate, const X509* issuer) {
  const ErrorScope errors;
  const EVP_MD* const sha1 = EVP_sha1();
  // The id holds hashes of the issuer's name and key beside the serial number, so another issuer
  // gives an id that the responder's won't match.
  return CertId(sha1 ? OCSP_cert_to_id(sha1, certificate, issuer) : nullptr);
}

vector_t<std::uint8_t> GetCertIdKey(const OCSP_CERTID* id) { return ToDer(id, i2d_OCSP_CERTID); }

vector_t<std::uint8_t> OCSPRequest(TracerRef tracer, const OCSP_CERTID* id) {
  const ErrorScope errors;
  const Handle<OCSP_REQUEST, OCSP_REQUEST_free> request(OCSP_REQUEST_new());
  // The request takes over what is added to it, and `id` has to stay the caller's.
  CertId copy(OCSP_CERTID_dup(id));
  if (!request || !copy || !OCSP_request_add0_id(request.get(), copy.get())) {
    ThrowCheckResultFailed(eOutOfMemory);
  }
  // Only after success: on failure the handle still has to free the copy.
  static_cast<void>(copy.release());  // the request's now
  Line(tracer, kTraceDebug) << "OCSPRequest: " << Printed{[&](BIO* out) {
    OCSP_REQUEST_print(out, request.get(), X509V3_EXT_PARSE_UNKNOWN);
  }};
  vector_t<std::uint8_t> bytes = ToDer(request.get(), i2d_OCSP_REQUEST);
  if (bytes.empty()) ThrowCheckResultFailed(eOutOfMemory);
  return bytes;
}

result_t ParseOCSPResponse(TracerRef tracer, Memo& memo, oxu::byte_range_t body, OCSP_CERTID* id,
                           const Verification& verification, OcspAnswer* answer) {
  const ErrorScope errors;
  return Guarded(tracer, kTag, [&] {
    // Held to the end of the lambda: the memo may drop the answer meanwhile, and `single` points
    // into it.
    const auto verified = GetVerified(tracer, memo, body, verification);

    const SingleStatus single = FindStatus(verified->basic.get(), id);
    const auto& [status, reason, revoked_at, this_update, next_update] = single;
    if (status < 0) {
      Line(tracer, kTraceWarning) << "Certificate " << IdText{id} << " not found in response";
      return eNotFound;
    }

    *answer = {};
    // Set before the validity check, which can raise, so the caller gets both even then.
    answer->this_update = ConvertGeneralizedTime(this_update).value_or(datetime_t());
    answer->has_end = next_update != nullptr;
    // No check of the times here: a revocation counts also from an answer that has expired.
    if (status == V_OCSP_CERTSTATUS_REVOKED) {
      Line(tracer, kTraceInfo) << "Certificate " << IdText{id} << " is revoked, reason: " << reason
                               << " (" << OCSP_crl_reason_str(reason)
                               << "), revokeTime: " << Asn1TimeText{revoked_at};
      answer->status = CertificateStatus::kRevoked;
      answer->valid_till = ConvertGeneralizedTime(revoked_at).value_or(datetime_t());
    } else if (status == V_OCSP_CERTSTATUS_GOOD) {
      // Comes before the status: when it raises, that stays kUnknown.
      answer->valid_till = GoodUntil(tracer, id, verification.time, this_update, next_update);
      answer->status = CertificateStatus::kGood;
    }
    // A status that is neither gets here with kUnknown, and the call still succeeds.
    Line(tracer, kTraceInfo) << "ConvertOcspStatus: " << answer->status;
    return sOk;
  });
}

result_t CheckOcspValidity(datetime_t time, const ASN1_GENERALIZEDTIME* this_update,
                           const ASN1_GENERALIZEDTIME* next_update) {
  const auto now =
      static_cast<std::int64_t>(time.ticks -
                                std::uint64_t{datetime::kUnixEpochSeconds} * datetime::kSecond) /
      datetime::kSecond;
  // The tolerance widens both ends. At 12:00 an update of 12:05:00 still passes and 12:05:01
  // doesn't; a next update of 11:55:01 passes and 11:55:00 has expired.
  const std::time_t latest = now + kToleranceSeconds;
  const std::time_t earliest = now - kToleranceSeconds;

  result_t result = sOk;
  // A later failure replaces an earlier one in the result, while OpenSSL's queue gets both.
  const auto fail = [&](result_t code, int reason) {
    ERR_raise(ERR_LIB_OCSP, reason);
    result = code;
  };
  // Not X509_cmp_time: that lets pass what it cannot compare, as a time with a fraction.
  if (!ASN1_GENERALIZEDTIME_check(this_update)) {
    fail(eUnspecified, OCSP_R_ERROR_IN_THISUPDATE_FIELD);
  } else if (ASN1_TIME_cmp_time_t(this_update, latest) > 0) {
    fail(eOcspResponseIsNotYetValid, OCSP_R_STATUS_NOT_YET_VALID);
  }
  if (!next_update) {
    // On 8 March at 12:00 an undated answer has to be newer than 1 March 11:55.
    const std::time_t oldest = earliest - kUndatedLastsSeconds;
    if (Succeeded(result) && ASN1_TIME_cmp_time_t(this_update, oldest) <= 0) {
      fail(eOcspResponseHasExpired, OCSP_R_STATUS_TOO_OLD);
    }
    return result;
  }
  if (!ASN1_GENERALIZEDTIME_check(next_update)) {
    fail(eUnspecified, OCSP_R_ERROR_IN_NEXTUPDATE_FIELD);
  } else if (ASN1_TIME_cmp_time_t(next_update, earliest) <= 0) {
    fail(eOcspResponseHasExpired, OCSP_R_STATUS_EXPIRED);
  }
  // Compares the text: for times of the form YYYYMMDDHHMMSSZ that is the order of time. Equal ones
  // pass.
  if (ASN1_STRING_cmp(next_update, this_update) < 0) {
    fail(eOcspResponseIsNotYetValid, OCSP_R_NEXTUPDATE_BEFORE_THISUPDATE);
  }
  return result;
}

}  // namespace network_services::certificate_revocation_checker
