/*
 * Translates a caller's client configuration into the settings of the network stack.
 * ConvertClientConfig first refuses impossible authentication strategies, then goes through the
 * fields, narrowing flags to known values and letting the host's feature switches change some of
 * them. The factory's settings serve as defaults that the client's own values override. CA
 * certificates are copied into a CaCertificateList, and the stack later gets views from its
 * GetBlobs.
 */
#include "network_services/asio_wrapper/client_settings.h"

#include <oxu/runtime/exception.h>

#include "network_services/http/configuration.h"
#include "network_services/tls/features.h"

namespace network_services::http_client {

using namespace oxu;
using Selector = network_casablanca::DnsResolverSelector;

namespace {

// Flags outside the mask are dropped. kStatisticsClient counts just together with
// kNeedToReportHttpsErrors: given alone it yields 0, unless the feature below adds its own flag.
// The feature can switch the fallback off, but never back on.
std::uint64_t ConvertFlags(IServiceLocator* locator, ITracer* tracer, std::uint64_t given) {
  std::uint64_t flags = given & (kNeedToReportHttpsErrors | kNeedToUseTrustedTimeProvider |
                                 kSkipCheckCertSubject | kHttpClientBoundConnectionCache |
                                 kDisableFallbackToSystemDnsResolver | kReportZevVerdicts);
  if (given & kNeedToReportHttpsErrors) flags |= given & kStatisticsClient;
  if (IsFeatureTrue(locator, tracer, kDisableFallbackFeature)) {
    Trace(tracer, kTraceNotable)
        << "DisableFallbackToSystemDnsResolver is set according to feature flags";
    flags |= kDisableFallbackToSystemDnsResolver;
  }
  return flags;
}

// What the client asks for holds over what its factory does.
Selector SelectResolver(ITracer* tracer, std::uint32_t usage, std::uint8_t of_factory) {
  // The order of the tests decides. With kDnsClientAlsoForProxy the locator's resolver is used
  // even if the factory says kDnsResolverDefault, while with another usage that same factory value
  // leads to the system resolver.
  if (usage == kDnsClientAlsoForProxy) return Selector::kObtainedFromServiceLocator;
  if (usage == kDnsSystemResolver || of_factory == kDnsResolverDefault) {
    return Selector::kUseOnlySystemDnsResolver;
  }
  if (of_factory != kDnsResolverObtainedFromServiceLocator) return Selector::kDefault;
  Trace(tracer, kTraceNotable) << "SystemDnsResolverStrategy::DontUseSystemDnsResolver is set";
  return Selector::kObtainedFromServiceLocator;
}

// None, one source, or all of them.
std::uint32_t ConvertRevocationPolicy(std::uint32_t policy) {
  // Anything else, such as an unknown number, becomes the full check, so an unexpected value
  // widens the check instead of dropping it.
  const bool is_one =
      policy == kRevocationOcsp || policy == kRevocationOcspStapling || policy == kRevocationCrl;
  return is_one || policy == kRevocationNone ? policy : kRevocationFull;
}

}  // namespace

// Copies the bytes, so the caller's may go afterwards. A type other than PEM is taken as DER.
void CaCertificateList::Add(byte_range_t data, std::uint32_t type) {
  entries_.push_back({bytes_t(data.begin(), data.end()),
                      type == kCertificatePem ? kCertificatePem : kCertificateDer});
}

void CaCertificateList::AddTestRoots(IServiceLocator* locator, ITracer* tracer) {
  const auto roots = GetTestRootCertificates(locator, tracer);
  if (roots.empty()) return;
  Trace(tracer, kTraceInfo) << "ReplaceCertificates: Found " << roots.size() << " ders (was "
                            << entries_.size() << ")";
  // The entries from before stay: a list of 2 with 3 roots found ends up with 5.
  for (const auto& root : roots) Add(root, kCertificateDer);
}

// Call this after the last Add, as the blobs refer to the entries, and keep the list for as long
// as they are in use.
std::vector<CertificateBlob> CaCertificateList::GetBlobs() const {
  std::vector<CertificateBlob> blobs;
  for (const Entry& entry : entries_) blobs.push_back({entry.data, entry.type});
  return blobs;
}

ConvertedConfig ConvertClientConfig(const ClientEnvironment& environment, ITracer* tracer,
                                    const HttpClientConfig& config) {
  IServiceLocator* const locator = environment.locator.get();
  // The strategies are compared by number, with kUseZevTrustSecondMode as the highest one
  // accepted. A strategy added after it has to move this limit.
  if (config.serverAuthenticationStrategy > kUseZevTrustSecondMode) {
    ThrowCheckResultFailed(eInvalidArgument);
  }
  if (config.serverAuthenticationStrategy == kUseCaCertificates && config.caCertificates.empty()) {
    Trace(tracer, kTraceError) << "config.caCertificates must be set!";
    ThrowCheckResultFailed(eInvalidArgument);
  }

  ConvertedConfig converted;
  network_casablanca::HttpClientSettings& settings = converted.settings;
  // A value other than kHttp11 selects HTTP/2, unknown ones included.
  settings.httpVersion = config.httpProtocolVersion != kHttp11 ? kHttp2 : kHttp11;
  settings.certificatePurposeOid = config.certOid;
  settings.connectionPoolSettings = GetPoolSettings(environment.settings);
  // A timeout of 0 is also a given one. If the factory has 60 and the client gives 0, both fields
  // become 0; if the client gives none, the pool keeps 60.
  if (config.connectionIdleTimeout) {
    settings.connectionIdleTimeout = *config.connectionIdleTimeout;
    settings.connectionPoolSettings.m_connectionStaleTimeout = *config.connectionIdleTimeout;
  }
  settings.flags = ConvertFlags(locator, tracer, config.flags);
  settings.dnsResolverSelector =
      SelectResolver(tracer, config.dnsUsage, environment.settings.useSystemDnsResolver);
  // kAllowNegotiate is not taken from the caller: the mask removes it, and it is then set unless
  // the feature forbids it.
  settings.proxyAuthorizationFlags =
      config.proxyAuthorizationFlags &
      (kAllowBasic | kAllowNtlmAsCurrentUser | kAllowNtlmWithPassword);
  if (!IsFeatureTrue(locator, tracer, kDisableNegotiateProxyAuthFeature)) {
    settings.proxyAuthorizationFlags |= kAllowNegotiate;
  }
  // With this feature on, the caller's TLS configuration is left out and the defaults of the
  // settings hold. The result is also returned, so the caller of this function can tell.
  converted.strictTlsDisabled = IsFeatureTrue(locator, tracer, kDisableStrictCertificateFeature);
  if (converted.strictTlsDisabled) {
    Trace(tracer, kTraceNotable) << "Strict tls was disabled by feature flags";
  } else {
    settings.tlsConfig = config.tlsConfig;
  }
  settings.proxyImpersonationStrategy = config.impersonationStrategy == 1;
  settings.supportedRedirectProtocols = config.redirectProtocols;
  settings.serverAuthenticationStrategy = config.serverAuthenticationStrategy;
  // Without a policy from the caller the default of the settings stays.
  if (config.certificateRevocationCheckPolicy) {
    settings.certificateRevocationCheckPolicy =
        ConvertRevocationPolicy(*config.certificateRevocationCheckPolicy);
  }
  for (const CertificateBlob& certificate : config.caCertificates) {
    converted.caCertificates.Add(certificate.data, certificate.type);
  }
  return converted;
}

network_casablanca::ConnectionPoolSettings GetPoolSettings(
    const HttpClientFactorySettings& factory) {
  // The braces keep the pool's own defaults when the factory names no timeout.
  if (!factory.cachedConnectionIdleTimeout) return {};
  return {*factory.cachedConnectionIdleTimeout};
}

}  // namespace network_services::http_client
