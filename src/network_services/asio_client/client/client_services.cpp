/*
 * Puts together what the requests of one client share. The constructor copies the settings, looks
 * up the host's services where the caller gave none, and then fills the TLS policy through helpers
 * that read the half-built object, so each helper relies on members that are set by then. An
 * optional service that the host lacks leaves a null pointer. A missing source of trust, or a
 * missing revocation checker when revocation is to be checked, raises out of the constructor
 * instead.
 */
#include "network_services/asio_client/client/client_services.h"

#include "network_services/tls/features.h"
#include "network_services/tls/session/session_cache.h"
#include "network_services/tls/settings/policy_digest.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services;

namespace {

// The first that applies wins: no checking at all, then the caller's policy, then the host's. The
// last two are masked with kRevocationFull, so that no bit outside it gets into the TLS policy.
std::uint32_t GetRevocationPolicy(const ClientServices& client) {
  const HttpClientSettings& settings = client.settings;
  if (!settings.tlsConfig.checkCertificateRevocation) return kRevocationNone;
  if (settings.certificateRevocationCheckPolicy) {
    Trace(client.tracer, kTraceInfo) << "Use custom certificateRevocationCheckPolicy";
    return *settings.certificateRevocationCheckPolicy & kRevocationFull;
  }
  ObjectPtr<ICertificateVerificationPolicy> policy;
  if (Succeeded(GetInterface(client.locator.get(), policy))) {
    Trace(client.tracer, kTraceInfo)
        << "Found http_client::workaround::ICertificateVerificationPolicy";
  }
  return GetCertRevokeCheckPolicy(client.locator.get(), client.tracer, policy.get()) &
         kRevocationFull;
}

std::shared_ptr<const TlsSettings> MakeTlsSettings(const ClientServices& client) {
  const HttpClientSettings& settings = client.settings;
  // This has to happen during construction, while the caller's memory behind the certificate and
  // OID ranges still exists. Later only their sizes may be used.
  return std::make_shared<TlsSettings>(
      client.tracer, TlsOptions{.config = settings.tlsConfig,
                                .ca_certificates = settings.caCertificates,
                                .strategy = settings.serverAuthenticationStrategy,
                                .skip_host_name_check = client.HasFlag(http::kSkipCheckCertSubject),
                                .allows_tls10 = IsFeatureTrue(client.locator.get(), client.tracer,
                                                              kAllowTls10Flag),
                                .purpose_oid = settings.certificatePurposeOid,
                                .client_certificate = settings.clientCertificateAuth});
}

std::shared_ptr<const ZevCertificatesChecker> MakeTrustChecker(const ClientServices& client) {
  const std::uint32_t strategy = client.settings.serverAuthenticationStrategy;
  // Under another strategy trust_checker stays null. The two that pass are told apart by the last
  // constructor argument below.
  if (strategy != kUseZevTrust && strategy != kUseZevTrustSecondMode) return nullptr;
  auto checker = std::make_shared<ZevCertificatesChecker>(client.locator.get(), client.tracer,
                                                          "zev", strategy == kUseZevTrust);
  // Either a verifier or at least one CA certificate is enough. With neither there would be
  // nothing to judge a server by, so the client is not made.
  if (client.settings.caCertificates.empty() && !checker->HasVerifier()) {
    Trace(client.tracer, kTraceInfo)
        << "Http client "
        << " zev services are not available and trusted root certificates are not set";
    ThrowCheckResultFailed(eInvalidArgument);
  }
  return checker;
}

}  // namespace

// Members are set in the order of the header, and later ones read earlier ones: tracer and
// settings must stay declared before proxy_impersonation, proxy_provider and revocation_checker.
ClientServices::ClientServices(IServiceLocator* host, TracerRef client_tracer,
                               std::shared_ptr<IIoContextProvider> io_provider,
                               const HttpClientSettings& client_settings,
                               ClientConnections& shared_connections)
    : tracer(client_tracer.get()),
      locator(host),
      io(std::move(io_provider)),
      settings(client_settings),
      connections(shared_connections),
      proxy_impersonation(host, tracer, settings.proxyImpersonationStrategy),
      proxy_provider(settings.customProxySettingsProvider),
      revocation_checker(settings.customRevocationChecker) {
  // Under kUseOnlySystemDnsResolver dns_client stays null even if the host has one, and
  // HostResolution then goes to the system.
  if (settings.dnsResolverSelector != DnsResolverSelector::kUseOnlySystemDnsResolver) {
    GetInterface(host, dns_client);
  }
  if (!proxy_provider) GetInterface(host, proxy_provider);
  GetInterface(host, error_sink);
  GetInterface(host, cryptor);

  tls_policy.cryptor = cryptor;
  tls_policy.revocation_policy = GetRevocationPolicy(*this);
  tls_policy.trust.settings = MakeTlsSettings(*this);
  // Function objects can't be compared, so a number stands for them in the policy. A callbacksId
  // counts only when one of these three is set.
  if (settings.certificatesHandler || settings.sslContextCallback ||
      settings.customRevocationChecker) {
    tls_policy.policy_id = settings.callbacksId ? *settings.callbacksId : NewPolicyId();
  }
  Trace(tracer, kTraceInfo) << "HttpClient base "
                            << " " << settings;
  Trace(tracer, kTraceInfo) << "HttpClient base "
                            << " Tls settings: " << *tls_policy.trust.settings;
  tls_policy.trust.trust_checker = MakeTrustChecker(*this);

  // The flag is tested first, so without it trusted_time stays null even if the host offers the
  // service.
  if (HasFlag(http::kNeedToUseTrustedTimeProvider) && Succeeded(GetInterface(host, trusted_time))) {
    Trace(tracer, kTraceInfo) << "Http client "
                              << " will use trusted time provider";
  }
  if (HasFlag(http::kHttpClientBoundConnectionCache)) {
    Trace(tracer, kTraceInfo) << "Http client "
                              << " will use local ssl session cache";
    tls_policy.session_cache = MakePrivateSessionCache(tracer);
  } else {
    GetInterface(host, tls_policy.session_cache);
  }
  // A checker from the caller is already in place here and spares the lookup.
  if (settings.tlsConfig.checkCertificateRevocation && !revocation_checker) {
    if (const result_t result = GetInterface(host, revocation_checker); Failed(result)) {
      ThrowCheckResultFailedWithMessage(result, "Cant get ICertificatesRevocationChecker");
    }
  }
  ObjectPtr<http::ITracerCategoryFilter> filter;
  // The comparison is with sOk and not through Succeeded, so another success code, like a missing
  // filter, keeps bodies out of the trace.
  trace_protected = Succeeded(GetInterface(host, filter)) &&
                    filter->CheckCategory(http::kProtectedMessagesCategory) == sOk;
  if (!trace_protected) {
    Trace(tracer, kTraceInfo) << "Http client "
                              << " trace ProtectedMessage is disabled";
  }
}

}  // namespace network_casablanca
