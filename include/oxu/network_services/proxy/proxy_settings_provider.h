// Finding the proxy for a URL, and credentials for it.
//
// The user's settings are the variables https_proxy, http_proxy, all_proxy and no_proxy of the
// process, also in upper case save HTTP_PROXY. A value that can't be used is a failure, never a
// direct connection. Credentials stand in the proxy's URL or come from the host's prompt.
//
// Every operation may be called from any thread.
#pragma once

#include <cstdint>

#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/runtime/class_id.h>
#include <oxu/threading/cancellation_token.h>
#include <oxu/threading/task.h>
#include <oxu/threading/thread_pool.h>

namespace network_services {

// The provider uses the IMemoryCryptor and the prompts of the host when it has them, and needs
// IThreadProvider to run a prompt that blocks. The asynchronous one works through the
// IProxySettingsProvider of the host, so that both know the same credentials, or else through one
// of its own.
inline constexpr oxu::FactoryClass CLSID_ProxySettingsProvider{0x38255634};
inline constexpr oxu::FactoryClass CLSID_AsyncProxySettingsProvider{0xD2B2F545};
inline constexpr oxu::FactoryClass CLSID_ProxyDetector{0xB4CB1E28};

// What the clients pass as `mode`. Providers of this module have no other.
inline constexpr std::uint32_t kResolveProxyMode = 1;
// The time limit of callers that have none of their own.
inline constexpr std::uint32_t kResolveProxyTimeoutMs = 30'000;
// What prompts are given as `reason`.
inline constexpr std::uint32_t kPromptReason = 0;

// The end of a prompt: one of the two is called once, on any thread, maybe before the call that
// started the prompt returns.
struct IAsyncPromptCallbacks : oxu::Interface<0xF9C64829> {
  virtual oxu::result_t CompleteSuccess(const ProxySettings& settings) = 0;
  virtual oxu::result_t CompleteError(oxu::result_t error) = 0;  // eCancelled: the user declined
};

struct IPromptTaskController : oxu::Interface<0xAA5E7C67> {
  virtual oxu::result_t Cancel() = 0;
};

// The host's prompts, of which the first is preferred.
struct IAsyncProxyAuthenticationPrompt : oxu::Interface<0xC5BF34AF> {
  virtual oxu::result_t PromptAuthenticationAsync(std::uint32_t reason, const ProxySettings& proxy,
                                                  IAsyncPromptCallbacks* callbacks,
                                                  IPromptTaskController** controller) = 0;
};
struct IProxyAuthenticationCallback : oxu::Interface<0x4081CB4F> {
  // May block. Fills in `proxy->proxyAuth`.
  virtual oxu::result_t PromptAuthentication(std::uint32_t reason, ProxySettings* proxy) = 0;
};

struct IResolveProxyCallback : oxu::Interface<0x70D72B1C> {
  virtual oxu::result_t OnProxyResolved(oxu::result_t result, const ProxyList& proxies) = 0;
};

struct IProxySettingsProvider : oxu::Interface<0x7EEC5F72> {
  // eInvalidArgument for a setting or a URL that makes no sense, eNotSupported for a proxy that
  // doesn't speak plain HTTP.
  virtual oxu::result_t ResolveProxy(const oxu::wstring_t& url, std::uint32_t mode,
                                     std::uint32_t timeout_ms, ProxyList* proxies) = 0;
  // eNotImplemented.
  virtual oxu::result_t ResolveProxyAsync(const oxu::wstring_t& url, std::uint32_t mode,
                                          IResolveProxyCallback* callback,
                                          oxu::ITaskHandle** operation) = 0;
  // Asks the host's prompt, once for all who ask about the same proxy meanwhile; eNotFound when it
  // has none. One of them hears the answer at once, the others when he has told UpdateProxy that it
  // is right, or after five seconds. No callback is called after a failure, nor once the
  // operation's Cancel has returned.
  virtual oxu::result_t GetProxyAuthenticationAsync(const ProxySettings& proxy,
                                                    IAsyncPromptCallbacks* callbacks,
                                                    oxu::ITaskHandle** operation) = 0;
  // Says how the proxy did. After sOk it is handed out with these credentials, until an outcome of
  // eProxyAccessDenied for the same.
  virtual oxu::result_t UpdateProxy(const oxu::wstring_t& url, const ProxySettings& proxy,
                                    oxu::result_t outcome) = 0;
  // UpdateProxy with sOk.
  virtual oxu::result_t ConfirmProxy(const oxu::wstring_t& url, const ProxySettings& proxy) = 0;
};

struct IProxySettingsCache : oxu::Interface<0x8A7079F3> {
  // Forgets all credentials.
  virtual oxu::result_t InvalidateCache() = 0;
};

// The user's settings alone: nothing is remembered, and nobody is asked.
struct IProxyDetector : oxu::Interface<0xF6664E8D> {
  virtual oxu::result_t DetectProxy(const oxu::wstring_t& url, ProxyList* proxies) = 0;
  // sFalse: there are no auto-configuration scripts.
  virtual oxu::result_t IsAutoConfigurationUsed() = 0;
};

}  // namespace network_services

// The provider for callers that work with tasks. URLs are UTF-8. A host's own, which the module's
// HTTP client then asks, answers both interfaces.
namespace proxy_settings_provider {

struct IProxySettingsProvider : oxu::Interface<0x948CB0B1> {
  virtual oxu::Task<network_services::ProxyList> ResolveProxy(oxu::string_view_t url,
                                                              const oxu::CancellationToken& token,
                                                              std::uint32_t mode) = 0;
  virtual oxu::result_t Reserved() = 0;
  virtual oxu::result_t UpdateProxy(oxu::string_view_t url,
                                    const network_services::ProxySettings& proxy,
                                    oxu::result_t outcome) = 0;
};

struct ProxySettingsProviderCompatible : oxu::Interface<0x8558B3BF> {
  virtual oxu::result_t Reserved() = 0;
  // The proxy with new credentials. Fails when there are none: with eCancelled when the token
  // stopped or the user declined.
  virtual oxu::Task<network_services::ProxySettings> GetProxyAuthentication(
      const network_services::ProxySettings& proxy, const oxu::CancellationToken& token) = 0;
};

}  // namespace proxy_settings_provider
