// What a client gives each of its requests.
#pragma once

#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>

#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/network_services/tls/tls_services.h>

#include "network_services/curl_client/engine/facades.h"
#include "network_services/curl_client/route/name_resolution.h"
#include "network_services/curl_client/route/proxy_auth_cache.h"
#include "network_services/http/connection_observer.h"
#include "network_services/tls/settings/tls_settings.h"
#include "network_services/tls/verification/zev_checker.h"

namespace network_services::http_client {

// What the oldest factory tells all its clients that were told nothing themselves. Any thread may
// use it.
class FactorySettingsHolder {
 public:
  void SetProxySettings(HttpProxySettings settings) {
    const std::lock_guard lock(mutex_);
    std::swap(proxy_, settings);
  }
  void SetErrorHandler(oxu::ObjectPtr<IHttpErrorHandler> handler) {
    const std::lock_guard lock(mutex_);
    error_handler_.swap(handler);
  }
  HttpProxySettings proxy() const {
    const std::shared_lock lock(mutex_);
    return proxy_;
  }
  oxu::ObjectPtr<IHttpErrorHandler> error_handler() const {
    const std::shared_lock lock(mutex_);
    return error_handler_;
  }

 private:
  mutable std::shared_mutex mutex_;
  HttpProxySettings proxy_;
  oxu::ObjectPtr<IHttpErrorHandler> error_handler_;
};

// Never changed once a request has it: a setter makes a new one.
struct ClientSettings {
  bool Has(HttpClientFlags flag) const { return (flags & flag) != 0; }

  HttpProxySettings GetProxy() const {
    return proxy ? *proxy : holder ? holder->proxy() : HttpProxySettings();
  }
  oxu::ObjectPtr<IHttpErrorHandler> GetErrorHandler() const {
    return error_handler ? *error_handler : holder ? holder->error_handler() : nullptr;
  }

  std::uint64_t flags = kStatisticsClient;
  std::uint32_t http_version = kHttp11;
  bool keep_alive = true;
  std::uint32_t keep_alive_ms = 60'000;
  bool drops_idle_connections = false;  // after that time; else when libcurl thinks fit
  std::string accept_encoding;
  std::uint32_t redirect_protocols = kNotSet;
  ConnectionObserver observer;
  ResolverSet resolvers;

  // The proxy comes from one of these two, or else from those that follow.
  oxu::optional_t<ProxySettings> custom_proxy;
  oxu::ObjectPtr<IProxySettingsProvider> proxy_provider;
  std::shared_ptr<FactorySettingsHolder> holder;
  std::optional<HttpProxySettings> proxy;
  std::optional<oxu::ObjectPtr<IHttpErrorHandler>> error_handler;
  std::uint32_t proxy_auth_flags = kNotSet;

  std::shared_ptr<const TlsSettings> tls;
  std::shared_ptr<const ZevCertificatesChecker> trust_checker;
  oxu::ObjectPtr<ICertificateHandler> certificate_handler;
  oxu::ObjectPtr<IHttpCertificateHandler> older_certificate_handler;
  std::uint64_t handler_id = 0;  // stands for the two in the digest of the policy
  oxu::ObjectPtr<ITrustedTimeProvider> trusted_time;
  std::optional<std::uint32_t> revocation_policy;
};

// What the requests of one client learn for each other.
struct ClientCaches {
  ProxyAuthCache proxy_auth;
  SystemResolverFallbackCache resolver_fallback;
};

struct ClientContext {
  oxu::ObjectPtr<IHttpClient> client;  // keeps the references below alive
  oxu::IServiceLocator& locator;
  const Facades& facades;
  ClientCaches& caches;
  const void* factory;
  std::shared_ptr<const ClientSettings> settings;
};

}  // namespace network_services::http_client
