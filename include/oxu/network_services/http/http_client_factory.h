// The factories of HTTP clients.
//
// Those on libcurl need IThreadPoolFactory. They use, when the host has them: IFeatureFlags,
// IProxySettingsProvider and its prompts, IHostResolver2, ISslSessionCache, IMemoryCryptor,
// ITrustedTimeProvider, IZevService, IHttpsErrorSink, IHttpQualityStatSender. A client that checks
// revocation fails without ICertificatesRevocationChecker2. A request with a body goes over
// HTTP/1.1 also where the configuration asks for HTTP/2.
//
// The one on the module's own stack needs IThreadPoolFactory too, and IMemoryCryptor for
// credentials. It uses the asynchronous forms of the other services. Its clients tell nothing to
// IExtendedRequestInfoCallback, and its IHttpClient sends no credentials.
//
// Clients of one factory share its threads, and on libcurl its connections. There one that was idle
// for too long, or that the server has closed, is closed with the next request. A client keeps its
// factory alive.
#pragma once

#include <cstdint>

#include <oxu/network_services/http/http_client.h>
#include <oxu/runtime/class_id.h>

namespace network_services {

namespace http_client {

// The current interfaces, on the stack that the host's feature flags choose.
inline constexpr oxu::FactoryClass CLSID_HttpFactorySelector{0x4A83EA56};
// The deprecated ones, likewise.
inline constexpr oxu::FactoryClass CLSID_HttpFactorySelectorForDeprecatedFactory{0x5284BBC5};

// The current interfaces, on libcurl.
inline constexpr oxu::FactoryClass CLSID_AdvancedHttpClientFactoryForUpdaterOld{0xBF0109B1};
// The deprecated ones, on libcurl.
inline constexpr oxu::FactoryClass CLSID_AdvancedHttpClientFactoryOld{0x7D90F6B6};
// IDeprecatedHttpClientFactory alone, on libcurl; its clients are told their proxy by the caller.
inline constexpr oxu::FactoryClass CLSID_HttpClientFactoryImpl{0x69DCD555};
// All interfaces, on the module's own stack.
inline constexpr oxu::FactoryClass CLSID_HttpClientFactoryPplImpl{0x5C1C251B};

// With this feature flag at "true" the clients on libcurl wait for the DNS client without a thread.
// By default a dozen names that nobody answers for hold up all other requests of a factory, and a
// cancel of theirs is heard when the lookup ends.
inline constexpr char kAsyncDnsFlag[] = "HttpClient.UseAsyncDnsClientForCurlHttpClient";

enum DnsResolverSelector : std::uint8_t {
  // On libcurl the host's DNS client, if it has one; on the module's own stack the system's
  // resolver.
  kDnsResolverDefault = 1,
  kDnsResolverObtainedFromServiceLocator = 2,  // it must have one
};

struct HttpClientFactorySettings {
  std::uint8_t useSystemDnsResolver = kDnsResolverDefault;
  oxu::optional_t<std::uint32_t> cachedConnectionIdleTimeout;  // milliseconds
};
OXU_RECORD(HttpClientFactorySettings, 0xE644926F, useSystemDnsResolver,
           cachedConnectionIdleTimeout);

// All answer eInvalidArgument when the strategy needs CA certificates and there are none.
struct IHttpClientFactory : oxu::Interface<0x0B1D0D6B> {
  virtual oxu::result_t CreateHttpClient(const HttpClientConfig& config,
                                         IHttpRequestSender** client) = 0;
};

struct IHttpClientFactory2 : oxu::Interface<0xC0BE1BD0> {
  // Here the flags are 0x1 for kNeedToReportHttpsErrors and 0x2 for kReportZevVerdicts.
  virtual oxu::result_t CreateHttpClient2(const HttpClientConfig& config,
                                          IHttpRequestSender** client) = 0;
};

struct IHttpClientFactory3 : oxu::Interface<0xB7B92B46> {
  virtual oxu::result_t CreateHttpClient(const HttpClientConfig& config,
                                         IHttpRequestSender3** client) = 0;
  virtual oxu::result_t CreateHttpClientEx(const HttpClientConfig& config,
                                           IHttpRequestSender4** client) = 0;
};

enum SubComponent : std::uint32_t {
  kComponentHttpClient = 0,
  kComponentCurl = 1,
  kComponentOpenSsl = 2,
  kComponentZlib = 3,
};

struct ISubComponentVersion : oxu::Interface<0x8DE32E37> {
  // The text lives as long as the factory. eUnexpected for an unknown component.
  virtual oxu::result_t GetVersionString(std::uint32_t component, TextRange* version) = 0;
};

struct IDeprecatedHttpClientFactory : oxu::Interface<0xF623E84A> {
  virtual oxu::result_t CreateHttpClient(IHttpClient** client) = 0;
  // For all its clients that were given none of their own. eInvalidState from every class but
  // CLSID_HttpClientFactoryImpl.
  virtual oxu::result_t SetProxySettings(const HttpProxySettings* settings) = 0;
  virtual oxu::result_t SetErrorHandler(IHttpErrorHandler* handler) = 0;
};

struct IDeprecatedHttpClientFactory2 : oxu::Interface<0x8C2A356B> {
  virtual oxu::result_t CreateHttpClient(std::uint32_t creator_id, IHttpClient** client) = 0;
};

struct IDeprecatedTlsHttpClientFactory : oxu::Interface<0xFB2D05FD> {
  virtual oxu::result_t CreateHttpClient(const ShortTlsConfig& config, IHttpClient** client) = 0;
  // TLS 1.2 or later with ECDHE and AES, and RSA certificates of 2048 bits or more.
  virtual oxu::result_t CreateQvInfrastructureCompatibleHttpClient(IHttpClient** client) = 0;
};

}  // namespace http_client

struct IHttpClientFactoryConstruct : oxu::Interface<0xFE13B606> {
  // Optional, and before the first client is made.
  virtual oxu::result_t Construct(const http_client::HttpClientFactorySettings& settings) = 0;
};

}  // namespace network_services
