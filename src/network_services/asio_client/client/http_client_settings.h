// How an HTTP client is set up. The client copies what the ranges hold.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include <oxu/dns_client/resolver.h>
#include <oxu/network_services/http/http_client.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>

#include "network_services/revocation/contract/async_checker.h"
#include "oxu/runtime/trace/trace_stream.h"

struct ssl_ctx_st;

namespace network_casablanca {

namespace http = network_services::http_client;

enum class DnsResolverSelector : std::uint32_t {
  kDefault = 0,  // the host's IDnsResolver if it has one; the system's for proxies and as fallback
  kObtainedFromServiceLocator = 1,
  kUseOnlySystemDnsResolver = 2,
};

struct ConnectionPoolSettings {
  std::uint64_t m_connectionStaleTimeout = 118'000;  // milliseconds
};

// The callbacks are called on the I/O thread, and must not block.
struct HttpClientSettings {
  // Has the last word on a server's chain, whose first entry is the server's own certificate.
  using CertificatesHandler = std::function<bool(const http::CertificateRequestView&,
                                                 oxu::range_t<const http::CertificateView*>)>;

  // With kHttp2, https goes over HTTP/2 where the server speaks it.
  std::uint32_t httpVersion = http::kHttp11;
  oxu::range_t<const network_services::CertificateBlob*> caCertificates;
  network_services::TlsConfig tlsConfig;
  std::uint32_t proxyImpersonationStrategy = 1;  // 1: as the user that makes the client
  std::uint32_t serverAuthenticationStrategy = network_services::kUseCaCertificates;
  std::optional<std::uint64_t> connectionIdleTimeout;  // for the trace: see connectionPoolSettings
  // Asked first; an answer without addresses leaves the host to the others.
  oxu::ObjectPtr<dns_client::IDnsResolver> customDnsResolver;
  // In place of the host's.
  oxu::ObjectPtr<proxy_settings_provider::IProxySettingsProvider> customProxySettingsProvider;
  std::uint32_t proxyAuthorizationFlags = http::kNotSet;  // ProxyAuthFlags
  CertificatesHandler certificatesHandler;
  // A NewPolicyId() for clients whose callbacks judge servers alike, so that they may use each
  // other's connections and TLS sessions. Without it a client that has such callbacks is on its
  // own.
  std::optional<std::uint64_t> callbacksId;
  std::function<void(http::ConnectionEvent, const http::ConnectionInfo&)> connectionObserver;
  // Sets each new TLS context up in place of the client, which then checks no certificate.
  std::function<void(ssl_ctx_st*)> sslContextCallback;
  ConnectionPoolSettings connectionPoolSettings;
  std::uint64_t flags = http::kNeedToUseTrustedTimeProvider;  // HttpClientFlags
  DnsResolverSelector dnsResolverSelector = DnsResolverSelector::kDefault;
  oxu::byte_range_t certificatePurposeOid;  // in DER
  // Bytes that are read from a body, and from a connection, at a time. 0 is the default too.
  std::optional<std::uint32_t> internalSendBufferSize;
  std::optional<std::uint32_t> internalReceiveBufferSize;
  std::uint32_t supportedRedirectProtocols = http::kNotSet;       // RedirectProtocols
  std::optional<std::uint32_t> certificateRevocationCheckPolicy;  // RevocationPolicy
  // In place of the host's. Nothing is sent to a server before its answer.
  oxu::ObjectPtr<
      network_services::certificate_revocation_checker::IAsyncCertificatesRevocationChecker>
      customRevocationChecker;
  std::optional<network_services::ClientCertificateAuth> clientCertificateAuth;
};

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const HttpClientSettings& settings);

}  // namespace network_casablanca
