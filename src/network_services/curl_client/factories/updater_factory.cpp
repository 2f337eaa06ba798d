#include "network_services/curl_client/factories/updater_factory.h"

#include "network_services/curl_client/factories/advanced_factory.h"
#include "network_services/curl_client/http_client_impl.h"
#include "network_services/http/configuration.h"
#include "network_services/http/printers.h"
#include "network_services/tls/features.h"
#include "oxu/runtime/process/product_version.h"

namespace network_services::http_client {

using namespace oxu;

using UpdaterFactory = AdvancedHttpClientFactoryForUpdaterImpl;

namespace {

constexpr char kName[] = "AdvancedHttpClientFactoryForUpdaterImpl";

}  // namespace

UpdaterFactory::AdvancedHttpClientFactoryForUpdaterImpl(IServiceLocator* locator)
    : ObjectBase(locator), version_(GetThisModuleProductVersion()) {
  Trace(tracer(), kTraceInfo) << kTag << kName << " " << this << " " << version_;
}

UpdaterFactory::~AdvancedHttpClientFactoryForUpdaterImpl() {
  Trace(tracer(), kTraceDebug) << kTag << "~" << kName << " " << this;
}

result_t UpdaterFactory::Construct(const HttpClientFactorySettings& settings) {
  Trace(tracer(), kTraceInfo) << kTag << kName << " contruct useSystemDnsResolver: "
                              << settings.useSystemDnsResolver;
  settings_ = settings;
  return sOk;
}

result_t UpdaterFactory::CreateHttpClient(const HttpClientConfig& config,
                                          IHttpRequestSender** client) {
  return Guarded(tracer(), kTag, [&] { return Create(FromOldestConfig(config), client); });
}

result_t UpdaterFactory::CreateHttpClient2(const HttpClientConfig& config,
                                           IHttpRequestSender** client) {
  Trace(tracer(), kTraceInfo) << kTag << kName << "->CreateHttpClient2 " << config.flags;
  return Guarded(tracer(), kTag, [&] { return Create(FromOlderConfig(config), client); });
}

result_t UpdaterFactory::CreateHttpClient(const HttpClientConfig& config,
                                          IHttpRequestSender3** client) {
  return Guarded(tracer(), kTag, [&] { return Create(config, client); });
}

result_t UpdaterFactory::CreateHttpClientEx(const HttpClientConfig& config,
                                            IHttpRequestSender4** client) {
  return Guarded(tracer(), kTag, [&] { return Create(config, client); });
}

template <class Sender>
result_t UpdaterFactory::Create(const HttpClientConfig& given, Sender** out) {
  if (!out) return eInvalidArgument;
  CheckCertificateOidFormat(tracer(), given.certOid);
  Trace(tracer(), kTraceInfo) << kTag << kName << "->CreateHttpClient : " << given;
  if (given.serverAuthenticationStrategy == kUseCaCertificates && given.caCertificates.empty()) {
    Trace(tracer(), kTraceError) << kTag << "config.caCertificates must be set!";
    return eInvalidArgument;
  }
  const Advanced factory = ChooseFactory(given);
  if (given.maximumConnections != kNotSet) factory->SetMaxConnections(given.maximumConnections);

  HttpClientConfig config = given;
  if (IsFeatureTrue(GetServiceLocator(), tracer(), kDisableStrictCertificateFeature)) {
    config.tlsConfig = {};
    config.certOid = {};
  }
  ObjectPtr<HttpClientImpl> client = factory->CreateConfiguredClient(config);
  ConfigureRequests(*client, config);
  ConfigureTrust(*client, config);
  *out = client.relinquish();
  return sOk;
}

UpdaterFactory::Advanced UpdaterFactory::ChooseFactory(const HttpClientConfig& config) {
  if (config.flags & kHttpClientBoundConnectionCache) {
    Trace(tracer(), kTraceInfo)
        << kTag
        << "HttpClientBoundConnectionCache flag is set. Creating seperate http client factory";
    return MakeFactory(config.impersonationStrategy);
  }
  const std::lock_guard lock(mutex_);
  Advanced& cached = factories_[{config.maximumConnections, config.impersonationStrategy}];
  if (cached) {
    Trace(tracer(), kTraceInfo) << kTag << " found cached http factory with maxConn "
                                << config.maximumConnections << " impersonation "
                                << config.impersonationStrategy;
  } else {
    cached = MakeFactory(config.impersonationStrategy);
  }
  return cached;
}

UpdaterFactory::Advanced UpdaterFactory::MakeFactory(std::uint32_t impersonation_strategy) const {
  Advanced factory =
      Object<AdvancedHttpClientFactoryImpl>::New(GetServiceLocator(), impersonation_strategy);
  ThrowIfFailed(factory->Construct(settings_));
  return factory;
}

void UpdaterFactory::ConfigureRequests(HttpClientImpl& client,
                                       const HttpClientConfig& config) const {
  if (const auto& idle_ms = config.connectionIdleTimeout) {
    ThrowIfFailed(client.SetKeepAlive(*idle_ms != 0, *idle_ms));
  }
  if (config.redirectProtocols != kNotSet) {
    ThrowIfFailed(client.SetRedirectProtocols(config.redirectProtocols));
  }
  std::uint32_t proxy_auth_flags = config.proxyAuthorizationFlags;
  if (IsFeatureTrue(GetServiceLocator(), tracer(), kDisableNegotiateProxyAuthFeature)) {
    proxy_auth_flags &= ~kAllowNegotiate;
  }
  client.SetRequestObjects(config.connectionObserver, config.dnsResolver, config.certificateHandler,
                           config.tlsConfig.checkCertificateRevocation, config.httpProtocolVersion,
                           proxy_auth_flags, config.flags & kHttpClientBoundConnectionCache);
}

void UpdaterFactory::ConfigureTrust(HttpClientImpl& client, const HttpClientConfig& config) const {
  if (const std::uint32_t bytes = config.tlsConfig.certificateECDSAPublicKeySize; bytes != 0) {
    ThrowIfFailed(client.SetSupportedServerCertificateMinimumPublicKeySize(kPublicKeyEcdsa, bytes));
  }
  if (!config.certOid.empty()) ThrowIfFailed(client.SetOidForLeafCertificate(config.certOid));
  if (config.flags & kSkipCheckCertSubject) client.DisableCertificateSubjectCheck();
  if (config.clientCertificateAuth) client.SetClientAuth(*config.clientCertificateAuth);

  const bool has_roots = !config.caCertificates.empty();
  if (has_roots) {
    ThrowIfFailed(client.SetCaCertificateInfo(config.caCertificates));
  } else if (config.serverAuthenticationStrategy == kDontUseCaCertificates) {
    client.DisableServerCertificateCheckOnEmptyCaCertificates();
  }
  if (Failed(client.SetServerAuthenticationStrategy(config.serverAuthenticationStrategy)) &&
      !has_roots) {
    Trace(tracer(), kTraceError) << kTag
                                 << "zev is not available. config.caCertificates must be set!";
    ThrowCheckResultFailed(eInvalidArgument);
  }
}

result_t UpdaterFactory::GetVersionString(std::uint32_t component, TextRange* version) {
  if (!version) return eInvalidArgument;
  return Guarded(tracer(), kTag, [&] {
    const HttpInit library(tracer());
    const curl_version_info_data& info = *curl_version_info(CURLVERSION_NOW);
    const std::pair<const char*, TextRange> versions[] = {{"HttpClient", version_},
                                                          {"CurlLib", info.version},
                                                          {"OsslLib", info.ssl_version},
                                                          {"ZlibLib", info.libz_version}};
    if (component >= std::size(versions)) {
      Trace(tracer(), kTraceError) << kTag << "GetVersionString: unknown id " << component;
      return eUnexpected;
    }
    *version = versions[component].second;
    Trace(tracer(), kTraceError) << kTag << "GetVersionString: " << versions[component].first
                                 << " '" << *version << "'";
    return sOk;
  });
}

}  // namespace network_services::http_client
