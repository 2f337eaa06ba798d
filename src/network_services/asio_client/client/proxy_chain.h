// The proxies of one request: which of them is being tried, what it is told to let the request
// pass, what follows when it doesn't, and what the provider of the list hears about all that.
#pragma once

#include <cstddef>
#include <memory>

#include "network_services/asio_client/client/auth/token_exchange.h"
#include "network_services/asio_client/client/client_services.h"
#include "network_services/url/request_target.h"

namespace network_casablanca {

// Those that may be used with these ProxyAuthFlags, in their order.
network_services::ProxyList FilterProxiesByAuthorization(const network_services::ProxyList& proxies,
                                                         std::uint32_t flags,
                                                         oxu::IMemoryCryptor* cryptor);

enum OfferedSchemes : std::uint32_t {
  kOffersNtlm = 0x1,
  kOffersBasic = 0x2,
  kOffersNegotiate = 0x4
};

// What the Proxy-Authenticate headers offer and the ProxyAuthFlags allow.
std::uint32_t ProxyAuthenticateSchemes(const HttpHeaders& headers, std::uint32_t flags);

class ProxyChain {
 public:
  // The request and its target must outlive it. Raises BadQueryInterfaceException for a provider
  // that can't be asked for credentials.
  ProxyChain(ClientServices& client, oxu::ITracer* tracer, const RequestSettings& request,
             const oxu::network::RequestTarget& target, oxu::CancellationToken stop);

  // Gets the list for the target as it is now, and begins with its first entry.
  oxu::Step<> Load();
  void Clear();

  bool empty() const { return proxies_.empty(); }
  // An entry without a host, as for an empty list, stands for the direct connection.
  const network_services::ProxySettings& current() const;
  bool InUse() const { return !current().proxyHost.empty(); }
  oxu::string_t GetHost() const;
  oxu::string_t GetHostAndPort() const;

  // Before each sending.
  oxu::Step<> Prepare();
  void AddHeaders(HttpHeaders& headers);
  bool ExpectsChallenge() const { return exchange_ && exchange_->ExpectsChallenge(); }
  // The answer to it has to go over the same connection.
  bool HasChallenge() const { return exchange_ && exchange_->HasChallenge(); }
  // The proxy has let a request pass on this connection.
  void OnAccepted();
  // What it has accepted held for that connection only.
  void OnConnectionReleased();
  void ResetAuthentication() { exchange_.reset(); }

  // Whether it is no use trying before there are credentials.
  bool NeedsLogin() const;

  // These two answer true when there is something new to try: another scheme, other credentials or
  // the next proxy. False means that the refusal stands; where a request can't end with that, they
  // raise eProxyConnectNoAuth.
  oxu::Step<bool> HandleAuthenticationRequired(const HttpHeaders& headers);
  oxu::Step<bool> RequestCredentials();

  // Reports the failure and goes on to the next entry. False when none is left.
  bool TryNextProxy(oxu::result_t result, std::uint16_t status);

  // Tells the provider how the current entry did.
  void UpdateProxyAuthentication(oxu::result_t result, std::uint16_t status) const;

 private:
  network_services::ProxyAuthentication& auth() { return proxies_[index_].proxyAuth; }
  bool HasCredentials() const;
  bool Advance();
  oxu::Step<bool> ChooseScheme(const HttpHeaders& headers);
  oxu::Step<bool> TryScheme(network_services::ProxyAuthType type);
  void Report(oxu::result_t outcome) const;

  ClientServices& client_;
  oxu::ITracer* const tracer_;
  const RequestSettings& request_;
  const oxu::network::RequestTarget& target_;
  const oxu::CancellationToken stop_;
  oxu::ObjectPtr<proxy_settings_provider::IProxySettingsProvider> provider_;
  oxu::ObjectPtr<proxy_settings_provider::ProxySettingsProviderCompatible> credentials_source_;

  const network_services::ProxySettings direct_;
  network_services::ProxyList proxies_;
  std::size_t index_ = 0;
  std::unique_ptr<TokenExchange> exchange_;
};

}  // namespace network_casablanca
