// A host that works with the module's tasks, and stands on the public headers and the task library
// alone.
#include <pplx/pplxtasks.h>

#include <gtest/gtest.h>

#include <oxu/dns_client/resolver.h>
#include <oxu/host/host.h>
#include <oxu/host/request_outcome.h>
#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>

#include "support/servers/scripted_server.h"

namespace oxu::host {
namespace {

using namespace network_services;
using namespace network_services::http_client;

template <class Result>
result_t ResultOf(const Task<Result>& task) {
  try {
    task.get();
    return sOk;
  } catch (const exception& error) {
    return error.GetResultCode();
  }
}

TEST(AsynchronousHost, ResolvesNamesUntilItStops) {
  const Host host;
  const auto sources = host.Make<ICancellationSourceFactory>(CLSID_SyncPrimitivesFactory);
  ObjectPtr<ICancellationSource> stop;
  ASSERT_EQ(sources->CreateCancellationSource(stop), sOk);
  const auto resolve = [&](const CancellationToken& token) {
    return host.Get<dns_client::ISystemDnsResolver>()->ResolveAsync("localhost", token, 5000);
  };
  const auto ours = host.Get<dns_client::IDnsResolver>()->ResolveAsync(
      "localhost", dns_client::kUseCache, CancellationToken(), 5000);
  EXPECT_EQ(ours.get().addresses.front(), ParseIpAddressOrThrow("127.0.0.1"));
  EXPECT_EQ(ResultOf(resolve(CancellationToken(*stop))), sOk);
  stop->RequestStop();
  EXPECT_EQ(ResultOf(resolve(CancellationToken(*stop))), eCancelled);
}

// Knows the way to "a.test", and looks for all others until it is stopped.
class ProxyProvider : public Implements<proxy_settings_provider::IProxySettingsProvider,
                                        proxy_settings_provider::ProxySettingsProviderCompatible> {
 public:
  explicit ProxyProvider(std::uint16_t port) : port_(port) {}
  ~ProxyProvider() {
    if (token_.object()) token_.object()->RemoveCallback(&search_);
  }

  Task<ProxyList> ResolveProxy(string_view_t url, const CancellationToken& token,
                               std::uint32_t) override {
    if (url.contains("//a.test/")) {
      return pplx::task_from_result(ProxyList{{u"127.0.0.1", port_, {}}});
    }
    token_ = token;
    token_.object()->AddCallback(&search_, [](CancellationCallbackRecord* search) {
      static_cast<Search*>(search)->found.set(ProxyList());
    });
    searching.set();
    return pplx::create_task(search_.found);
  }
  result_t Reserved() override { return eNotImplemented; }
  result_t UpdateProxy(string_view_t, const ProxySettings&, result_t) override { return sOk; }

  Task<ProxySettings> GetProxyAuthentication(const ProxySettings& proxy,
                                             const CancellationToken&) override {
    return pplx::task_from_result(proxy);
  }

  pplx::task_completion_event<void> searching;

 private:
  struct Search : CancellationCallbackRecord {
    pplx::task_completion_event<ProxyList> found;
  };

  const std::uint16_t port_;
  CancellationToken token_;
  Search search_;
};

TEST(AsynchronousHost, FindsProxiesForRequests) {
  ScriptedServer proxy(AnswerRequests([](const auto&) { return HttpAnswer(200); }));
  Host host;
  host.flags().Set("HttpClient.PplIsSupportedByProductFilter", "true");
  host.flags().Set("HttpClient.UsePplInProduction", "1");
  const auto provider = MakeObject<ProxyProvider>(proxy.port());
  host.Provide<proxy_settings_provider::IProxySettingsProvider>(provider);

  HttpClientConfig config;
  config.serverAuthenticationStrategy = kUseZevTrust;
  ObjectPtr<IHttpRequestSender4> client;
  ASSERT_EQ(host.Get<IHttpClientFactory3>()->CreateHttpClientEx(config, client.Ref()), sOk);
  const auto send = [&](const char* url, const ObjectPtr<RequestOutcome>& outcome) {
    ObjectPtr<IHttpAsyncOperation2> request;
    ThrowIfFailed(client->SendRequestAsync(url, {}, RequestType::kGet, nullptr, nullptr,
                                           outcome.get(), request.Ref()));
    return request;
  };
  const auto outcome = MakeObject<RequestOutcome>();
  send("http://a.test/x", outcome)->Wait();
  EXPECT_NO_THROW(outcome->ThrowIfFailed());
  EXPECT_EQ(proxy.Requests(1).at(0).target, "http://a.test/x");

  const auto request = send("http://b.test/", MakeObject<RequestOutcome>());
  pplx::create_task(provider->searching).wait();
  request->Cancel();
  request->Wait();
}

}  // namespace
}  // namespace oxu::host
