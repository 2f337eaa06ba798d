// One check of a chain: the stapled answer first, then for each certificate its OCSP responders
// and, when none answers, its CRLs.
//
// The walk begins on its caller's thread and goes on where news comes; so only one thread at a time
// has it, and its state needs no lock.
#pragma once

#include "network_services/revocation/facade/chain_check.h"
#include "network_services/revocation/facade/check_state.h"

namespace network_services::certificate_revocation_checker {

class RequestContext : public ChainCheck, public std::enable_shared_from_this<RequestContext> {
 public:
  // With the facade's tracer, and the host's.
  RequestContext(const Parameters& parameters, ITracer* tracer, ITracer* untagged_tracer);
  ~RequestContext();

  ITracer* tracer() const { return tracer_.get(); }

  // The stapled answer isn't used any more when this returns.
  Task<Known> Run();

 private:
  bool HasStep() const;
  void Record(Answer answer);

  // These move the state on, and answer whether there is more to do.
  bool Advance();
  bool AdvanceAfterFailure();
  bool AdvanceAfterSuccess();
  void SwitchTo(std::uint32_t certificate);

  const UrlList& ocsp_urls() const { return urls(Source::kOcsp, state_.m_currentCertId); }
  const UrlList& crl_urls() const { return urls(Source::kCrl, state_.m_currentCertId); }

  const ObjectPtr<ITracer> facade_tracer_;
  const ObjectPtr<ITracer> untagged_tracer_;
  oxu::byte_range_t stapled_;
  CheckState state_;
  bool stapling_checked_ = false;
  string_t pki_host_;
  ip_endpoint_t pki_endpoint_;
};

}  // namespace network_services::certificate_revocation_checker
