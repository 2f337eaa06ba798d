/*
 * Writes a client's settings as one line for the trace, both when the client is made and for each
 * of its requests. Of ranges it prints the sizes, of objects the addresses and of callbacks
 * whether they are set, so it still works when the memory behind the ranges is gone.
 */
#include "network_services/asio_client/client/http_client_settings.h"

namespace network_casablanca {

oxu::TraceStream& operator<<(oxu::TraceStream& stream, const HttpClientSettings& settings) {
  const auto is_set = [](const auto& callback) { return callback ? "yes" : "no"; };
  // Flag words are shown as signed numbers: with all 32 bits set, 4294967295 appears as -1.
  const auto with_sign = [](std::uint32_t bits) { return static_cast<std::int32_t>(bits); };
  // An optional without a value prints as 0, so the trace can't tell it from one that was set to
  // 0. The selector needs its cast because a scoped enum does not convert to a number by itself.
  return stream << "httpVersion " << settings.httpVersion
                << "; caCertificates: " << settings.caCertificates.size()
                << "; proxyImpersonationStrategy: " << settings.proxyImpersonationStrategy
                << "; serverAuthenticationStrategy: " << settings.serverAuthenticationStrategy
                << "; connectionIdleTimeout: " << settings.connectionIdleTimeout.value_or(0)
                << "; customDnsResolver: " << settings.customDnsResolver.get()
                << "; customProxySettingsProvider: " << settings.customProxySettingsProvider.get()
                << "; proxyAuthorizationFlags: " << with_sign(settings.proxyAuthorizationFlags)
                << "; certificatesHandler: " << is_set(settings.certificatesHandler)
                << "; connectionObserver: " << is_set(settings.connectionObserver)
                << "; sslContextCallback: " << is_set(settings.sslContextCallback)
                << "; flags: " << settings.flags
                << "; dnsResolverSelector: " << static_cast<int>(settings.dnsResolverSelector)
                << "; certificatePurposeOid: " << settings.certificatePurposeOid.size()
                << "; internalSendBufferSize: " << settings.internalSendBufferSize.value_or(0)
                << "; internalReceiveBufferSize: " << settings.internalReceiveBufferSize.value_or(0)
                << "; supportedRedirectProtocols: "
                << with_sign(settings.supportedRedirectProtocols)
                << "; connectionPoolSettings: m_connectionStaleTimeout "
                << settings.connectionPoolSettings.m_connectionStaleTimeout
                << "; certificateRevocationCheckPolicy "
                << settings.certificateRevocationCheckPolicy.value_or(0);
}

}  // namespace network_casablanca
