// One check of a chain: the stapled answer first, then for each certificate its OCSP responders
// and, when none answers, its CRLs.
//
// The walk begins on its caller's thread and goes on where news comes; so only one thread at a time
// has it, and its state needs no lock.
#pragma once

#include "network_services/revocation/facade/chain_check.h"

namespace network_services::certificate_revocation_checker {

// Where the walk over a chain stands.
enum class CheckType : std::uint32_t { kCheckingOscp, kCheckingCrls, kCheckingOscpStatus };

struct CheckState {
  std::uint32_t m_currentCertId = 0;
  std::uint32_t m_currentOscpUrlId = 0;
  std::uint32_t m_currentCrlUrlId = 0;
  CheckType m_checkType = CheckType::kCheckingOscp;
  CertificateStatus m_currentResultStatus = CertificateStatus::kGood;
  result_t m_currentCheckResult = eNotInitialized;  // until a step has reported
};

inline TraceStream& operator<<(TraceStream& stream, const CheckState& state) {
  constexpr std::string_view kTypes[] = {"CheckingOscp", "CheckingCrls", "CheckingOscpStatus"};
  return stream << "{ m_currentCertId " << state.m_currentCertId << "; m_currentOscpUrlId "
                << state.m_currentOscpUrlId << "; m_currentCrlUrlId " << state.m_currentCrlUrlId
                << "; m_checkType " << kTypes[static_cast<std::uint32_t>(state.m_checkType)]
                << "; m_currentResultStatus " << state.m_currentResultStatus
                << "; m_currentCheckResult "
                << ResultCodeWithText{state.m_currentCheckResult, HttpsErrorText} << "} ";
}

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
