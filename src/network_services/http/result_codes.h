// Result codes on their way to the trace and to callers that know only some of them.
#pragma once

#include <oxu/network_services/http/http_errors.h>
#include <oxu/network_services/http/http_request.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services::http_client {

inline oxu::ResultCodeWithText HttpsResultCodeWithText(oxu::result_t code) {
  return {code, HttpsErrorText};
}

constexpr oxu::result_t MapRevocationNetworkErrors(oxu::result_t code) {
  switch (code) {
    case eUnexpectedNetworkError:
      return oxu::eUnexpected;
    case eUnexpectedNetworkErrorOnCertificateRevocation:
    case eCertificateRevocationRequestLimitExceeded:
      return eInvalidPeerCertificate;
  }
  return code;
}

constexpr oxu::result_t MapCertificateErrorForOlderCallers(oxu::result_t code) {
  code = MapRevocationNetworkErrors(code);
  if (!IsClientError(code)) return code;
  const bool known = oxu::Failed(code) && code < eServerCertificateIsNotYetValid &&
                     code != eCertificateUntrustedByOscpStappling;
  return known ? code : eInvalidPeerCertificate;
}

// What callers of each form of callback hear for a failure.
constexpr oxu::result_t MapFailureFor(const IHttpClientRequestCallback*, oxu::result_t code) {
  return MapRevocationNetworkErrors(code);
}
constexpr oxu::result_t MapFailureFor(const IHttpRequestCallbackA*, oxu::result_t code) {
  return MapCertificateErrorForOlderCallers(code);
}
constexpr oxu::result_t MapFailureFor(const IHttpRequestCallbackB*, oxu::result_t code) {
  return MapRevocationNetworkErrors(code);
}
constexpr oxu::result_t MapFailureFor(const IHttpRequestCallbackC*, oxu::result_t code) {
  return code;
}

// What a request ends with when its revocation check failed with `code`.
constexpr oxu::result_t ConvertRevocationError(oxu::result_t code) {
  switch (code) {
    case oxu::eTimeout:
    case eCouldntResolveHost:
    case eCouldntConnect:
    case eUnexpectedNetworkError:
      return eUnexpectedNetworkErrorOnCertificateRevocation;
  }
  const bool kept =
      code >= eServerCertificateIsNotYetValid && code <= eCertificateRevocationRequestLimitExceeded;
  return kept ? code : eInvalidPeerCertificate;
}

}  // namespace network_services::http_client
