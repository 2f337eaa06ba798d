/*
 * Puts a server's certificate chain before the caller's handler and turns its reply into yes or
 * no. The call operator wraps AskHandler so that an exception, from the handler or from the
 * preparation, ends as a refusal.
 */
#include "dns_client/doh/doh_certificate_check.h"

#include <vector>

#include "network_services/url/url.h"
#include "oxu/runtime/trace/boundary.h"

namespace dns_client {

using namespace oxu;
using network_services::http_client::RequestType;

bool DohCertificateCheck::operator()(const Request& request, Chain chain) const {
  // Stays false unless AskHandler returns normally.
  bool accepted = false;
  const result_t result = Guarded([&] { accepted = AskHandler(request, chain); });
  if (Failed(result)) {
    Trace(tracer_, kTraceError) << "doh\tcertificate handler exception "
                                << ResultCodeWithText{result};
  }
  return accepted;
}

bool DohCertificateCheck::AskHandler(const Request& request, Chain chain) const {
  if (request.type > RequestType::kHead) ThrowCheckResultFailed(eNotSupported);
  std::vector<DohCertificate> certificates;
  for (const auto& entry : chain) {
    // Only pointers into the chain are passed, so they hold no longer than the chain does.
    certificates.push_back({entry.der.data(), entry.der.size(), entry.status});
  }
  const DohVerification verification{network::ParseUrl(string_view_t(request.url)).host,
                                     static_cast<std::uint32_t>(request.type)};
  const result_t result = handler_->VerifyCertificates(verification, certificates);
  Trace(tracer_, kTraceError) << "doh\tcertificate handler returned " << ResultCodeWithText{result};
  // Other success codes refuse too.
  return result == sOk;
}

}  // namespace dns_client
