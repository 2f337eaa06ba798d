// The proxies of one request: which of them is being tried, what it is told to let the request
// pass, what follows when it doesn't, and what the provider of the list hears about all that.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

#include "network_services/asio_client/client/auth/token_exchange.h"
#include "network_services/asio_client/client/client_services.h"
#include "network_services/asio_client/client/connect_limit.h"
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
  // All that is given must outlive it. `on_asking` is called before somebody is asked for
  // credentials, and the limit then stands still. Raises BadQueryInterfaceException for a provider
  // that can't be asked for them.
  ProxyChain(ClientServices& client, oxu::ITracer* tracer, const RequestSettings& request,
             const oxu::network::RequestTarget& target, oxu::CancellationToken stop,
             ConnectLimit& limit, std::function<void()> on_asking);

  // Gets the list for the target as it is now, and begins with its first entry.
  oxu::Step<> Load();
  void Clear();

  bool empty() const { return proxies_.empty(); }
  // An entry without a host, as for an empty list, stands for the direct connection.
  const network_services::ProxySettings& current() const;
  bool InUse() const { return !current().proxyHost.empty(); }
  oxu::string_t GetHost() const;
  oxu::string_t GetHostAndPort() const;

  // The user whom the current entry names, if any: a tunnel is for its requests only.
  oxu::string_t GetUserName() const;
  // Equal for requests that may go the same way.
  oxu::string_t GetIdentity() const;
  // Whether it is the connection that the proxy lets pass, whoever uses it.
  bool BindsConnection() const { return exchange_ != nullptr; }

  // Before each sending. Where an entry's scheme gives this user nothing to show, like a ticket,
  // the proxy is asked what else it takes.
  oxu::Step<> Prepare();
  void AddHeaders(HttpHeaders& headers);
  bool ExpectsChallenge() const { return exchange_ && exchange_->ExpectsChallenge(); }
  // The answer to it has to go over the same connection.
  bool HasChallenge() const { return exchange_ && exchange_->HasChallenge(); }
  // The proxy has let a request pass on this connection. The provider hears at once of credentials
  // that it has just been asked for, so that it need not ask for them again.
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

  // Tells the provider how the current entry did, if it doesn't know yet.
  void UpdateProxyAuthentication(oxu::result_t result, std::uint16_t status);

 private:
  network_services::ProxyAuthentication& auth() { return proxies_[index_].proxyAuth; }
  bool HasCredentials() const;
  void BeginEntry();
  bool Advance();
  oxu::Step<bool> ChooseScheme(const HttpHeaders& headers);
  oxu::Step<bool> TryScheme(network_services::ProxyAuthType type);
  oxu::Step<> BeginExchange();
  oxu::Step<network_services::ProxyAuthentication> AskForCredentials();
  void Report(oxu::result_t outcome) const;

  ClientServices& client_;
  oxu::ITracer* const tracer_;
  const RequestSettings& request_;
  const oxu::network::RequestTarget& target_;
  const oxu::CancellationToken stop_;
  ConnectLimit& limit_;
  const std::function<void()> on_asking_;
  oxu::ObjectPtr<proxy_settings_provider::IProxySettingsProvider> provider_;
  oxu::ObjectPtr<proxy_settings_provider::ProxySettingsProviderCompatible> credentials_source_;

  const network_services::ProxySettings direct_;
  network_services::ProxyList proxies_;
  std::size_t index_ = 0;
  std::unique_ptr<TokenExchange> exchange_;
  bool chose_scheme_ = false;          // and not the provider or the user
  std::uint32_t refused_schemes_ = 0;  // OfferedSchemes
  enum class Credentials { kKnown, kNew, kReported } credentials_ = Credentials::kKnown;
  // An answer to the prompt without a user may help once: he may have got a ticket meanwhile.
  bool may_name_nobody_ = true;
};

}  // namespace network_casablanca
