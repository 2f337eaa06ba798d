#include "network_services/curl_client/factories/advanced_factory.h"

#include "network_services/curl_client/http_client_impl.h"
#include "network_services/http/configuration.h"
#include "network_services/tls/features.h"

namespace network_services::http_client {

using namespace oxu;

using Factory = AdvancedHttpClientFactoryImpl;

namespace {

template <class Service>
const char* Availability(IServiceLocator* locator) {
  ObjectPtr<Service> service;
  return Succeeded(GetInterface(locator, service)) ? "available" : "not available";
}

}  // namespace

Factory::AdvancedHttpClientFactoryImpl(IServiceLocator* locator,
                                       std::uint32_t impersonation_strategy)
    : ObjectBase(locator), facades_(locator, impersonation_strategy) {
  Trace(tracer(), kTraceInfo) << kTag << "AdvancedHttpClientFactoryImpl " << this;
  if (Failed(GetInterface(locator, proxy_provider_))) {
    Trace(tracer(), kTraceInfo) << kTag
                                << "network_services::IProxySettingsProvider is not available";
    return;
  }
  // It is the provider that asks them.
  Trace(tracer(), kTraceInfo) << kTag << "Sync prompt is "
                              << Availability<IProxyAuthenticationCallback>(locator);
  Trace(tracer(), kTraceInfo) << kTag << "ASync prompt is "
                              << Availability<IAsyncProxyAuthenticationPrompt>(locator);
}

Factory::~AdvancedHttpClientFactoryImpl() {
  Trace(tracer(), kTraceDebug) << kTag << "~AdvancedHttpClientFactoryImpl " << this;
}

result_t Factory::Construct(const HttpClientFactorySettings& settings) {
  return Guarded(tracer(), kTag, [&] { dns_.Construct(GetServiceLocator(), tracer(), settings); });
}

result_t Factory::CreateHttpClient(IHttpClient** client) {
  return CreateHttpClient(CLSID_HttpFactorySelectorForDeprecatedFactory, client);
}

result_t Factory::CreateHttpClient(std::uint32_t creator_id, IHttpClient** client) {
  if (!client) return eInvalidArgument;
  Trace(tracer(), kTraceDebug) << kTag << "-> Create client for 0x" << Hex(creator_id);
  return Guarded(tracer(), kTag, [&] { *client = CreateClient({}).relinquish(); });
}

result_t Factory::CreateHttpClient(const ShortTlsConfig& config, IHttpClient** client) {
  if (!client) return eInvalidArgument;
  Trace(tracer(), kTraceDebug) << kTag << "-> Create client with HttpClientConfig";
  return Guarded(tracer(), kTag, [&] {
    *client = CreateConfiguredClient(FromShortTlsConfig(config)).relinquish();
  });
}

result_t Factory::CreateQvInfrastructureCompatibleHttpClient(IHttpClient** client) {
  Trace(tracer(), kTraceDebug) << kTag << "-> CreateQvInfrastructureCompatibleHttpClient";
  return Guarded(tracer(), kTag,
                 [&] { return CreateHttpClient(QvInfrastructureTlsConfig(), client); });
}

ObjectPtr<HttpClientImpl> Factory::CreateConfiguredClient(const HttpClientConfig& config) {
  ObjectPtr<HttpClientImpl> client = CreateClient(config);
  if (IsFeatureTrue(GetServiceLocator(), tracer(), kDisableStrictCertificateFeature)) {
    Trace(tracer(), kTraceNotable) << kTag << "Strict tls was disabled by feature flags";
    return client;
  }
  const TlsConfig& tls = config.tlsConfig;
  ThrowIfFailed(client->SetEncryptionInfo(&tls.cypherSuites));
  if (tls.certificateRsaPublicKeySize != 0) {
    ThrowIfFailed(client->SetSupportedServerCertificateMinimumPublicKeySize(
        kPublicKeyRsa, tls.certificateRsaPublicKeySize));
  }
  if (const auto& algorithms = tls.serverCertificateSignatureAlgorithms; !algorithms.empty()) {
    ThrowIfFailed(client->SetSupportedServerCertificateSignatures(algorithms));
  }
  if (const auto& policy = config.certificateRevocationCheckPolicy) {
    client->SetCertificateRevocationPolicy(*policy);
  }
  ThrowIfFailed(client->SetSupportedTlsVersion(tls.supportedTlsVersion));
  return client;
}

ObjectPtr<HttpClientImpl> Factory::CreateClient(const HttpClientConfig& config) {
  ClientSettings settings;
  settings.flags = config.flags & ~kHttpClientBoundConnectionCache;
  Trace(tracer(), kTraceInfo) << kTag << "->CreateClient2 needToReportErrors "
                              << settings.Has(kNeedToReportHttpsErrors)
                              << "; needToUseTrustedTimeProvider "
                              << settings.Has(kNeedToUseTrustedTimeProvider)
                              << " customProxySettings" << (config.proxySettings ? "yes" : "no")
                              << " reportZevVerdicts " << settings.Has(kReportZevVerdicts);
  if (settings.Has(kNeedToUseTrustedTimeProvider)) {
    GetInterface(GetServiceLocator(), settings.trusted_time);
    Trace(tracer(), kTraceNotable) << kTag << "Trusted time provider is "
                                   << (settings.trusted_time ? "" : "not ") << "available";
  }
  settings.resolvers.use_dns_client_for_proxy =
      config.dnsUsage == kDnsClientAlsoForProxy || dns_.required;
  settings.resolvers.disable_fallback = settings.Has(kDisableFallbackToSystemDnsResolver);
  settings.custom_proxy = config.proxySettings;
  if (!config.proxySettings) settings.proxy_provider = proxy_provider_;

  IDeprecatedTlsHttpClientFactory* const self = this;
  return Object<HttpClientImpl>::New(GetServiceLocator(), self, facades_, std::move(settings),
                                     ChooseDnsClient(config.dnsUsage).get());
}

ObjectPtr<dns_client::IHostResolver2> Factory::ChooseDnsClient(std::uint32_t dns_usage) const {
  if (dns_usage == kDnsSystemResolver) return nullptr;
  ObjectPtr<dns_client::IHostResolver2> resolver = dns_.resolver;
  if (resolver || (dns_usage != kDnsClientAlsoForProxy && !dns_.required)) return resolver;
  if (const result_t result = GetInterface(GetServiceLocator(), resolver); Failed(result)) {
    ThrowCheckResultFailedWithMessage(
        result,
        "DnsResolverSelector::ObtainedFromServiceLocator is set, but IHostResolver2 was not found");
  }
  return resolver;
}

}  // namespace network_services::http_client
