#include "network_services/proxy_settings/proxy_settings_provider.h"

#include "network_services/auth/credentials.h"
#include "network_services/proxy_settings/credential_encryption.h"
#include "network_services/proxy_settings/user_proxy_settings.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services {

using namespace oxu;

ProxySettingsProvider::ProxySettingsProvider(IServiceLocator* locator)
    : ObjectBase(locator), tracer_(MakePrefixTracer("proxysp", tracer())) {
  GetInterface(locator, cryptor_);
}

result_t ProxySettingsProvider::ResolveProxy(const wstring_t& url, std::uint32_t, std::uint32_t,
                                             ProxyList* proxies) {
  if (!proxies) return eInvalidArgument;
  return Guarded(tracer_, "ResolveProxy ", [&] {
    ProxyList found = FindUserProxies(url);
    for (ProxySettings& proxy : found) {
      Trace(tracer_, kTraceInfo) << "ResolveProxy: " << proxy.proxyHost << ":" << proxy.proxyPort;
      EncryptCredentials(cryptor_.get(), proxy.proxyAuth);
      const std::lock_guard guard(mutex_);
      const auto known = credentials_.find({proxy.proxyHost, proxy.proxyPort});
      if (known != credentials_.end()) proxy.proxyAuth = known->second;
    }
    *proxies = std::move(found);
  });
}

result_t ProxySettingsProvider::GetProxyAuthenticationAsync(const ProxySettings& proxy,
                                                            IAsyncPromptCallbacks* callbacks,
                                                            ITaskHandle** operation) {
  if (!callbacks || !operation) return eInvalidArgument;
  return Guarded(tracer_, "GetProxyAuthenticationAsync ", [&] {
    Trace(tracer_, kTraceInfo) << "-> GetProxyAuthenticationAsync " << proxy.proxyHost << ":"
                               << proxy.proxyPort;
    *operation = prompts_.Ask(GetServiceLocator(), tracer_.get(), cryptor_.get(), proxy, callbacks)
                     .relinquish();
  });
}

result_t ProxySettingsProvider::UpdateProxy(const wstring_t&, const ProxySettings& proxy,
                                            result_t outcome) {
  return Guarded(tracer_, "UpdateProxy ", [&] {
    Trace(tracer_, outcome == sOk ? kTraceDebug : kTraceWarning)
        << "UpdateProxy '" << proxy.proxyHost << ":" << proxy.proxyPort << "' "
        << ResultCodeWithText{outcome};
    if (outcome == sOk) {
      Remember(proxy);
      prompts_.OnAccepted(proxy);
    } else if (outcome == eProxyAccessDenied) {
      prompts_.OnRefused(proxy);
      Forget(proxy);
    }
  });
}

result_t ProxySettingsProvider::InvalidateCache() {
  Trace(tracer_, kTraceInfo) << "-> InvalidateCache";
  prompts_.ForgetAnswers();
  const std::lock_guard guard(mutex_);
  credentials_.clear();
  return sOk;
}

// A proxy may let some requests pass unasked: that says nothing against what is known.
void ProxySettingsProvider::Remember(const ProxySettings& proxy) {
  if (proxy.proxyHost.empty() || proxy.proxyAuth == ProxyAuthentication()) return;
  ProxyAuthentication auth = proxy.proxyAuth;
  EncryptCredentials(cryptor_.get(), auth);
  const std::lock_guard guard(mutex_);
  credentials_.insert_or_assign({proxy.proxyHost, proxy.proxyPort}, std::move(auth));
}

// The refusal may come late, and mean a former password. One that names nobody means any.
void ProxySettingsProvider::Forget(const ProxySettings& proxy) {
  const std::lock_guard guard(mutex_);
  const auto known = credentials_.find({proxy.proxyHost, proxy.proxyPort});
  if (known != credentials_.end() &&
      (!HasCredentials(cryptor_.get(), proxy.proxyAuth) ||
       HaveSameCredentials(cryptor_.get(), proxy.proxyAuth, known->second))) {
    credentials_.erase(known);
  }
}

}  // namespace network_services
