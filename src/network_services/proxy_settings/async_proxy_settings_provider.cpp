#include "network_services/proxy_settings/async_proxy_settings_provider.h"

#include "network_services/proxy_settings/proxy_settings_provider.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"
#include "oxu/threading/io_context/task.h"

namespace network_services {

using namespace oxu;

namespace {

constexpr char kTag[] = "proxysp\t";

using Provider = ObjectPtr<IProxySettingsProvider>;

Provider FindOrMakeProvider(IServiceLocator* locator) {
  Provider hosts;
  GetInterface(locator, hosts);
  if (hosts) return hosts;
  return Object<ProxySettingsProvider>::New(locator);
}

class PromptCompletion : public Implements<IAsyncPromptCallbacks> {
 public:
  explicit PromptCompletion(const Completion<ProxySettings>& completion)
      : completion_(completion) {}

  result_t CompleteSuccess(const ProxySettings& settings) override {
    return Guarded([&] { completion_.Set(settings); });
  }
  result_t CompleteError(result_t error) override {
    return Guarded([&] { completion_.Fail(error); });
  }

 private:
  const Completion<ProxySettings> completion_;
};

Step<ProxyList> Resolve(IProxySettingsProvider& provider, const wstring_t& url,
                        std::uint32_t mode) {
  ProxyList proxies;
  ThrowIfFailed(provider.ResolveProxy(url, mode, kResolveProxyTimeoutMs, &proxies));
  co_return proxies;
}

Step<ProxySettings> Prompt(IProxySettingsProvider& provider, const ProxySettings& proxy,
                           const CancellationToken& token) {
  if (token.IsStopRequested()) throw ResultCodeException(eCancelled);
  const Completion<ProxySettings> completion;
  const auto callbacks = Object<PromptCompletion>::New(completion);
  ObjectPtr<ITaskHandle> operation;
  ThrowIfFailed(provider.GetProxyAuthenticationAsync(proxy, callbacks.get(), operation.Ref()));
  const Task<ProxySettings> answer = UntilStopped(completion.GetTask(), token);
  try {
    co_return co_await answer;
  } catch (...) {
    if (operation && token.IsStopRequested()) operation->Cancel();
    throw;
  }
}

}  // namespace

AsyncProxySettingsProvider::AsyncProxySettingsProvider(IServiceLocator* locator)
    : ObjectBase(locator),
      provider_(FindOrMakeProvider(locator)),
      io_(CreateIoContextThreadPool(locator, u"proxysp")) {}

Task<ProxyList> AsyncProxySettingsProvider::ResolveProxy(string_view_t url,
                                                         const CancellationToken& token,
                                                         std::uint32_t mode) {
  try {
    if (token.IsStopRequested()) return FailedTask<ProxyList>(eCancelled);
    const auto resolve = [provider = provider_, wide = text::ToWideLossy(url), mode] {
      return Resolve(*provider, wide, mode);
    };
    return UntilStopped(RunOn(*io_, resolve), token);
  } catch (...) {
    return FailedTask<ProxyList>(TraceCurrentException(tracer(), kTag));
  }
}

// At once, so that the caller's next resolve knows of it.
result_t AsyncProxySettingsProvider::UpdateProxy(string_view_t url, const ProxySettings& proxy,
                                                 result_t outcome) {
  return Guarded(tracer(), kTag,
                 [&] { return provider_->UpdateProxy(text::ToWideLossy(url), proxy, outcome); });
}

Task<ProxySettings> AsyncProxySettingsProvider::GetProxyAuthentication(
    const ProxySettings& proxy, const CancellationToken& token) {
  try {
    // The thread has to stay for as long as the user takes.
    return RunOn(*io_, [io = io_, provider = provider_, proxy, token] {
      return Prompt(*provider, proxy, token);
    });
  } catch (...) {
    return FailedTask<ProxySettings>(TraceCurrentException(tracer(), kTag));
  }
}

}  // namespace network_services
