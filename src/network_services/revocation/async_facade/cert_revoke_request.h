// One check of a chain on the module's own HTTP stack: the stapled answer first, then for each
// certificate its OCSP responders and, when these don't know it, its CRLs.
#pragma once

#include "network_services/revocation/facade/chain_check.h"

namespace network_services::certificate_revocation_checker {

class CertRevokeRequest : public ChainCheck {
 public:
  // Verifies the stapled answer at once, but keeps what is wrong with it for the walk. Raises for a
  // chain that can't be read, and when a staple is the only source and is missing.
  CertRevokeRequest(const Parameters& parameters, ITracer* tracer);
  ~CertRevokeRequest();

  // On the I/O thread.
  Step<Known> Run();

 private:
  void RequireNoStaple() const;
  void CheckStapled(oxu::byte_range_t stapled);

  Step<> Walk();
  bool SwitchToNextCertificate();
  // Asks the current certificate's sources of one kind until one knows it.
  Step<> AskAll(Source source);
  void AllDone(result_t error);

  bool stapled_ = false;
  std::exception_ptr staple_error_;

  std::size_t current_ = 0;                                 // certificate
  CertificateStatus status_ = CertificateStatus::kUnknown;  // as the last source gave it
  string_view_t pki_url_;
  ip_endpoint_t pki_endpoint_;
};

}  // namespace network_services::certificate_revocation_checker
