// Asking a caller's certificate handler, of either form, about a chain.
#pragma once

#include <span>

#include <oxu/network_services/http/http_client.h>

#include "network_services/tls/verification/check_result.h"

namespace network_services::http_client {

// Answers the handler's result: exactly sOk accepts.
oxu::result_t ValidateCertificateChain(ICertificateHandler& handler,
                                       const CertificateRequestView& request,
                                       std::span<const CertificateCheckResult> chain);

// Answers the handler's result, which has no say: `*accepted` has.
oxu::result_t OnHttpsValidateCertificates(IHttpCertificateHandler& handler, IHttpClient* client,
                                          const HttpRequestInfo& request,
                                          std::span<const CertificateCheckResult> chain,
                                          bool* accepted);

}  // namespace network_services::http_client
