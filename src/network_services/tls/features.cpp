/*
 * Reads feature values from the host and turns them into booleans and a mask of revocation checks.
 * Lookups go through GetFeatureValue, which answers an empty string for whatever goes wrong, so
 * its callers need no error path and only decide what empty means. The mask is then intersected
 * with the host's policy object, if there is one, so that object can take checks away but not add
 * them. Nothing is kept between calls.
 */
#include "network_services/tls/features.h"

#include <oxu/runtime/host_services.h>

namespace network_services {

using oxu::Trace;

oxu::string_t GetFeatureValue(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                              oxu::string_view_t key) {
  oxu::ObjectPtr<oxu::IFeatureFlags> flags;
  if (oxu::Failed(GetInterface(locator, flags))) {
    Trace(tracer, oxu::kTraceDebug) << "httpcli\tIFeatureFlags was not found";
    return {};
  }
  Trace(tracer, oxu::kTraceDebug) << "httpcli\tIFeatureFlags found";
  // The answer is in the result code: any failure counts as disabled, whatever its cause.
  if (oxu::Failed(flags->IsEnabled(key.data(), key.size()))) {
    Trace(tracer, oxu::kTraceInfo) << "httpcli\tFeature " << key << " is disabled";
    return {};
  }
  oxu::string_t value;
  if (oxu::Failed(flags->GetValue(key.data(), key.size(), &value))) {
    Trace(tracer, oxu::kTraceInfo) << "httpcli\tCant get feature value for " << key;
    return {};
  }
  Trace(tracer, oxu::kTraceInfo) << "httpcli\tFeature " << key << ": value " << value;
  return value;
}

bool IsFeatureTrue(oxu::IServiceLocator* locator, oxu::TracerRef tracer, oxu::string_view_t key) {
  // The comparison is exact, so "1" and the empty answer of a failed lookup are both false.
  return GetFeatureValue(locator, tracer, key) == "true";
}

bool IsZevChecksDisabled(oxu::IServiceLocator* locator, oxu::TracerRef tracer) {
  return IsFeatureTrue(locator, tracer, "HttpClient.DisableZevChecks");
}

std::uint32_t GetCertRevokeCheckPolicyFeature(oxu::IServiceLocator* locator,
                                              oxu::TracerRef tracer) {
  const oxu::string_t value =
      GetFeatureValue(locator, tracer, "HttpClient.CertificateVerificationPolicy");
  // No value means every check, while a value with none of the words below ends as
  // kRevocationNone.
  if (value.empty()) return kRevocationFull;
  std::uint32_t policy = kRevocationNone;
  // The words are looked for as substrings, in any order and with any separator. "OcspStapling"
  // contains "Ocsp" too and sets both bits.
  if (value.find("Stapling") != oxu::npos) policy |= kRevocationOcspStapling;
  if (value.find("Ocsp") != oxu::npos) policy |= kRevocationOcsp;
  if (value.find("Crl") != oxu::npos) policy |= kRevocationCrl;
  return policy;
}

std::uint32_t GetCertRevokeCheckPolicy(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                                       ICertificateVerificationPolicy* policy) {
  const std::uint32_t feature = GetCertRevokeCheckPolicyFeature(locator, tracer);
  Trace(tracer, oxu::kTraceInfo) << "httpcli\tGetCertRevokeCheckPolicyFeature returned "
                                 << RevocationPolicyText{feature};
  if (!policy) return feature;

  std::uint32_t allowed = kRevocationNone;
  if (const oxu::result_t result = policy->GetCertificateVerificationPolicy(&allowed);
      oxu::Failed(result)) {
    Trace(tracer, oxu::kTraceError) << "httpcli\tGetCertificateVerificationPolicy returned error "
                                    << oxu::ResultCodeWithText{result};
    // Without an answer from the policy object the feature decides alone, as if there were no
    // object.
    return feature;
  }
  Trace(tracer, oxu::kTraceInfo) << "httpcli\tGetCertificateVerificationPolicy returned "
                                 << RevocationPolicyText{allowed};
  Trace(tracer, oxu::kTraceInfo) << "httpcli\tFinal policy "
                                 << RevocationPolicyText{feature & allowed};
  // A check must be wanted by both sides: 7 from the feature and 5 from the host give 5.
  return feature & allowed;
}

oxu::TraceStream& operator<<(oxu::TraceStream& stream, RevocationPolicyText text) {
  stream << text.policy << " : ";
  if (text.policy == kRevocationFull) return stream << "Full";
  if (text.policy == kRevocationNone) return stream << "None";
  if (text.policy & kRevocationCrl) stream << "Crl;";
  if (text.policy & kRevocationOcsp) stream << "Ocsp;";
  if (text.policy & kRevocationOcspStapling) stream << "OcspStapling;";
  return stream;
}

}  // namespace network_services
