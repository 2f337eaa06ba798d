// Where the walk over a chain stands.
#pragma once

#include <oxu/network_services/http/http_errors.h>

#include "network_services/revocation/contract/trace_forms.h"

namespace network_services::certificate_revocation_checker {

// Records where a walk over a certificate chain stands, with the kind of source in turn and the
// outcome of the latest step, and writes it to a trace stream.
enum class CheckType : std::uint32_t { kCheckingOscp, kCheckingCrls, kCheckingOscpStatus };

struct CheckState {
  std::uint32_t m_currentCertId = 0;
  std::uint32_t m_currentOscpUrlId = 0;
  std::uint32_t m_currentCrlUrlId = 0;
  CheckType m_checkType = CheckType::kCheckingOscp;
  // Good from the start, so a walk in which no source is asked ends with a good status.
  CertificateStatus m_currentResultStatus = CertificateStatus::kGood;
  result_t m_currentCheckResult = eNotInitialized;  // until a step has reported
};

inline TraceStream& operator<<(TraceStream& stream, const CheckState& state) {
  // In the enumerators' order: kCheckingOscpStatus is 2 and prints the third name, so a new
  // enumerator needs its name at the same place.
  constexpr std::string_view kTypes[] = {"CheckingOscp", "CheckingCrls", "CheckingOscpStatus"};
  return stream << "{ m_currentCertId " << state.m_currentCertId << "; m_currentOscpUrlId "
                << state.m_currentOscpUrlId << "; m_currentCrlUrlId " << state.m_currentCrlUrlId
                << "; m_checkType " << kTypes[static_cast<std::uint32_t>(state.m_checkType)]
                << "; m_currentResultStatus " << state.m_currentResultStatus
                << "; m_currentCheckResult "
                << ResultCodeWithText{state.m_currentCheckResult, HttpsErrorText} << "} ";
}

}  // namespace network_services::certificate_revocation_checker
