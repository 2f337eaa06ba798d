// What only the clients on the module's own stack do. What they have in common with those on
// libcurl is tested for both in one table.
#include <future>
#include <latch>

#include <gtest/gtest.h>

#include "network_services/asio_wrapper/client_factory.h"
#include "network_services/asio_wrapper/client_settings.h"
#include "network_services/asio_wrapper/custom_dns_resolver_wrapper.h"
#include "network_services/http/configuration.h"
#include "network_services/http/headers.h"
#include "platform/files/file.h"
#include "support/ca/test_ca.h"
#include "support/pool_fixture.h"
#include "support/servers/scripted_server.h"

namespace network_services::http_client {
namespace {

using namespace oxu;
using Selector = network_casablanca::DnsResolverSelector;

template <class Form>
class Callback : public Implements<Form> {
 public:
  result_t RequestCompleted(result_t code, const HttpResponseView* response) override {
    ++calls;
    result = code;
    if (response) content_type = ToView(response->contentType);
    if (then) then();
    return sOk;
  }

  std::function<void()> then;
  int calls = 0;
  result_t result = eNotInitialized;
  std::string content_type;
};

class Resolver : public Implements<ICustomDnsResolver> {
 public:
  result_t ResolveDomainName(TextRange host, std::uint32_t timeout,
                             dns_client::DnsResolveResult* answer) override {
    answer->addresses.push_back(ParseIpAddressOrThrow(string_view_t("127.0.0.1")));
    answer->ttl = timeout;
    return ToView(host) == "known.test" ? sOk : eUnexpected;
  }
};

class Handler : public Implements<IHttpCertificateHandler> {
 public:
  result_t OnHttpsValidateCertificates(IHttpClient* client, const HttpRequestInfo&,
                                       range_t<const CertificateWithStatuses*> chain,
                                       bool* accepted) override {
    *accepted = client && !chain.empty();
    return eUnexpected;
  }
};

class RefusingPools : public Implements<IThreadPoolFactory, IThreadPool2> {
 public:
  result_t CreateThreadPool(const ThreadPoolSettings*, IThreadContextGenerator*,
                            IThreadPool2** pool) override {
    return QueryInterface(IThreadPool2::Id, reinterpret_cast<void**>(pool));
  }
  result_t AddTask(IRunnable*, ITaskHandle**) override { return eInsufficientResources; }
  result_t WaitForAllTasks() override { return sOk; }
  result_t CancelAllTasks() override { return sOk; }
};

class Wrapper : public ThreadPoolTest {
 protected:
  Wrapper() {
    services_.locator->Set(ObjectPtr<IThreadPoolFactory>(manager_));
    config_.caCertificates = {&blob_, &blob_ + 1};
  }
  ~Wrapper() override {
    WaitForTeardowns();
    services_.locator->Set(IThreadPoolFactory::Id, 0, nullptr);
  }

  ObjectPtr<HttpClientFactoryPplImpl> NewFactory() {
    ObjectPtr<HttpClientFactoryPplImpl> factory;
    ThrowIfFailed(
        Object<HttpClientFactoryPplImpl>::CreateInstance(services_.locator.get(), factory));
    return factory;
  }
  ObjectPtr<IHttpRequestSender4> NewClient() {
    ObjectPtr<IHttpRequestSender4> client;
    ThrowIfFailed(NewFactory()->CreateHttpClientEx(config_, client.Ref()));
    return client;
  }
  ObjectPtr<IHttpClient> NewDeprecatedClient() {
    ObjectPtr<IHttpClient> client;
    ThrowIfFailed(NewFactory()->CreateHttpClient(client.Ref()));
    return client;
  }

  template <class Sender, class Form>
  static ObjectPtr<IHttpAsyncOperation2> Get(const ObjectPtr<Sender>& client,
                                             const std::string& url,
                                             const ObjectPtr<Callback<Form>>& callback) {
    ObjectPtr<IHttpAsyncOperation2> operation;
    ThrowIfFailed(client->SendRequestAsync(url, optional_t<ip_t>(), {}, RequestType::kGet, nullptr,
                                           nullptr, callback.get(), operation.Ref()));
    return operation;
  }
  static result_t Get(const ObjectPtr<IHttpClient>& client, const std::string& url,
                      const HttpRequestParams& params = {},
                      HttpResponseParams* response = nullptr) {
    return client->SendRequest(text::ToWide(url), params, RequestType::kGet, nullptr, nullptr,
                               response);
  }

  network_casablanca::HttpClientSettings Convert(std::uint8_t factory_resolver = 1) {
    ClientEnvironment environment;
    environment.locator = services_.locator;
    environment.settings.useSystemDnsResolver = factory_resolver;
    return ConvertClientConfig(environment, nullptr, config_).settings;
  }

  static ScriptedServer::Script Hello() {
    return AnswerRequests([](const auto&) {
      return HttpAnswer(200, "hello", "Content-Type: first\r\ncontent-type: last\r\n");
    });
  }
  static void Silence(ScriptedServer::Connection& peer) {
    peer.ReadRequest();
    peer.WaitForClose();
  }

  const TestCertificate root_ = TestCertificate::Root();
  const std::vector<std::uint8_t> der_ = root_.Der();
  const CertificateBlob blob_{der_};
  HttpClientConfig config_;
  const ObjectPtr<Callback<IHttpRequestCallbackC>> callback_ =
      MakeObject<Callback<IHttpRequestCallbackC>>();
};

TEST_F(Wrapper, ConvertsTheConfiguration) {
  for (const auto& [given, flags] : {std::pair(0x08, 0), {0x09, 0x09}, {0xFFF, 0x7F}}) {
    config_.flags = given;
    EXPECT_EQ(Convert().flags, static_cast<std::uint64_t>(flags));
  }
  const struct {
    std::uint32_t usage;
    std::uint8_t of_factory;
    Selector selector;
  } resolvers[] = {{0, 0, Selector::kDefault},
                   {0, 1, Selector::kUseOnlySystemDnsResolver},
                   {0, 2, Selector::kObtainedFromServiceLocator},
                   {1, 1, Selector::kObtainedFromServiceLocator},
                   {2, 2, Selector::kUseOnlySystemDnsResolver}};
  for (const auto& [usage, of_factory, selector] : resolvers) {
    config_.dnsUsage = usage;
    EXPECT_EQ(Convert(of_factory).dnsResolverSelector, selector) << usage << +of_factory;
  }

  config_.flags = 0;
  config_.certificateRevocationCheckPolicy = kRevocationOcsp | kRevocationOcspStapling;
  config_.tlsConfig.certificateRsaPublicKeySize = 256;
  EXPECT_EQ(Convert().certificateRevocationCheckPolicy, 7u);
  EXPECT_EQ(Convert().proxyAuthorizationFlags, 0xFu);
  EXPECT_EQ(Convert().tlsConfig.certificateRsaPublicKeySize, 256u);
  for (const char* feature : {kDisableStrictCertificateFeature, kDisableNegotiateProxyAuthFeature,
                              kDisableFallbackFeature}) {
    services_.flags->Set(feature, "true");
  }
  EXPECT_EQ(Convert().flags, 0x20u);
  EXPECT_EQ(Convert().proxyAuthorizationFlags, 0x7u);
  EXPECT_EQ(Convert().tlsConfig.certificateRsaPublicKeySize, 0u);

  config_.caCertificates = {};
  for (const std::uint32_t strategy : {0, 4}) {
    config_.serverAuthenticationStrategy = strategy;
    EXPECT_EQ(Guarded([&] { NewClient(); }), eInvalidArgument);
  }
}

TEST_F(Wrapper, StartsNothingForArgumentsThatItRefuses) {
  const auto client = NewClient();
  HttpRequestParamsView authorized;
  authorized.authorization.kind = HttpAuthorizationKind::kBasic;
  const struct {
    std::string url;
    std::uint32_t type;
    HttpRequestParamsView params;
    result_t result;
  } cases[] = {{"ftp://127.0.0.1/", 0, {}, eInvalidArgument},
               {"http://127.0.0.1/", 5, {}, eNotSupported},
               {"http://127.0.0.1/", 0, authorized, eNotSupported}};  // the host has no cryptor
  for (const auto& [url, type, params, result] : cases) {
    ObjectPtr<IHttpAsyncOperation2> operation;
    EXPECT_EQ(client->SendRequestAsync(url, params, RequestType{type}, nullptr, nullptr,
                                       callback_.get(), operation.Ref()),
              result);
    EXPECT_FALSE(operation);
  }
  EXPECT_EQ(callback_->calls, 0);
}

TEST_F(Wrapper, ReportsOnAPoolThreadAndLetsTheCallbackGoBeforeAWaitReturns) {
  const ScriptedServer server(Hello());
  const auto client = NewClient();
  callback_->then = [] {
    EXPECT_FALSE(CurrentIoScheduler());
    throw std::runtime_error("the caller's own trouble");
  };
  const auto operation = Get(client, "HTTP" + server.Url().substr(4), callback_);
  EXPECT_EQ(operation->Wait(), sOk);
  EXPECT_EQ(callback_->calls, 1);
  EXPECT_EQ(callback_->content_type, "last");
  EXPECT_EQ(callback_->AddRef(), 2u);
  callback_->Release();
  EXPECT_TRUE(services_.tracer->Contains("Func failed"));
  HttpProgressInfo progress;
  EXPECT_EQ(operation->GetRequestProgress(&progress), sOk);
  EXPECT_EQ(progress, (HttpProgressInfo{0, 0, 5, 5}));
}

TEST_F(Wrapper, TheClientsEndCancelsItsRequestsAndWaitsForTheirCallbacks) {
  const ScriptedServer server(Silence);
  auto client = NewClient();
  const auto operation = Get(client, server.Url(), callback_);
  server.Requests(1);
  EXPECT_EQ(operation->TimedWait(0), eTimeout);
  client.reset();
  EXPECT_EQ(callback_->result, eCancelled);
  EXPECT_EQ(operation->TimedWait(0), sOk);
}

TEST_F(Wrapper, ACallbackMayReleaseTheClient) {
  const ScriptedServer silent(Silence), server(Hello());
  auto client = NewClient();
  std::promise<void> started;
  callback_->then = [&] {
    started.get_future().wait();
    client.reset();
  };
  const auto other = MakeObject<Callback<IHttpRequestCallbackC>>();
  const auto pending = Get(client, silent.Url(), other);
  Get(client, server.Url(), callback_);
  started.set_value();
  EXPECT_EQ(pending->Wait(), sOk);
  EXPECT_EQ(other->result, eCancelled);
}

TEST_F(Wrapper, TheCallerIsToldEvenWhenThePoolRefuses) {
  services_.locator->Set(ObjectPtr<IThreadPoolFactory>(MakeObject<RefusingPools>()));
  const ScriptedServer server(Hello());
  const auto client = NewClient();
  EXPECT_EQ(Get(client, server.Url(), callback_)->Wait(), sOk);
  EXPECT_EQ(callback_->calls, 1);
  EXPECT_EQ(callback_->result, eUnexpected);
}

TEST_F(Wrapper, EachFormOfCallbackHearsTheCodesThatItKnows) {
  const auto expired = root_.Issue({.not_after = -std::chrono::hours(1)});
  const ScriptedServer server({expired.ChainPem(), expired.KeyPem()}, Hello());
  const auto client = NewClient();
  const auto older = QueryInterfaceOrThrow<IHttpRequestSender3>(client.get());
  const auto a = MakeObject<Callback<IHttpRequestCallbackA>>();
  Get(older, server.Url(), a)->Wait();
  Get(client, server.Url(), callback_)->Wait();
  EXPECT_EQ(a->result, eInvalidPeerCertificate);
  EXPECT_EQ(callback_->result, eServerCertificateHasExpired);
}

TEST_F(Wrapper, AsksTheCallersResolver) {
  const auto resolver = MakeObject<Resolver>();
  const auto wrapper =
      Object<AsyncCustomDnsResolverWrapper>::New(services_.locator.get(), resolver.get(), nullptr);
  EXPECT_EQ(wrapper->ResolveAsync("known.test", 0, {}, {}).get().ttl, 10'000u);
  EXPECT_EQ(wrapper->ResolveAsync("known.test", 0, {}, 2500u).get().ttl, 2500u);
  EXPECT_EQ(Guarded([&] { wrapper->ResolveAsync("other.test", 0, {}, {}).get(); }),
            eCouldntResolveHost);
  const CancellationSource stopped;
  stopped.RequestStop();
  EXPECT_EQ(Guarded([&] { wrapper->ResolveAsync("known.test", 0, stopped.GetToken(), {}).get(); }),
            eCancelled);

  const ScriptedServer server(Hello());
  config_.dnsResolver = resolver.get();
  const auto client = NewClient();
  Get(client, server.Url("/", "known.test"), callback_)->Wait();
  EXPECT_EQ(callback_->result, sOk);
}

TEST_F(Wrapper, KeepsNoConnectionWithoutTimeToBeIdle) {
  const ScriptedServer server(Hello());
  for (const auto& [idle, connections] : {std::pair(60'000, 1u), {0, 3u}}) {
    config_.connectionIdleTimeout = idle;
    const auto client = NewClient();
    for (int i = 0; i < 2; ++i) Get(client, server.Url(), callback_)->Wait();
    EXPECT_EQ(server.connections(), connections);
  }
}

TEST_F(Wrapper, CallbacksMayWaitForOtherRequests) {
  constexpr int kRequests = 5;  // more than there are threads for callbacks
  const ScriptedServer server(Hello());
  const auto client = NewClient();
  std::vector<ObjectPtr<IHttpAsyncOperation2>> operations;
  std::vector<ObjectPtr<Callback<IHttpRequestCallbackC>>> others;
  for (int i = 0; i < kRequests; ++i) {
    const auto callback = MakeObject<Callback<IHttpRequestCallbackC>>();
    const auto other = others.emplace_back(MakeObject<Callback<IHttpRequestCallbackC>>());
    callback->then = [&, other] { Get(client, server.Url(), other)->Wait(); };
    operations.push_back(Get(client, server.Url(), callback));
  }
  for (const auto& operation : operations) operation->Wait();
  for (const auto& other : others) EXPECT_EQ(other->calls, 1);
}

TEST_F(Wrapper, ADeprecatedClientsSettersHoldForLaterRequests) {
  const ScriptedServer server(Hello());
  const auto client = NewDeprecatedClient();
  EXPECT_EQ(client->SetProxySettings(nullptr), eInvalidState);
  HttpResponseParams response;
  EXPECT_EQ(Get(client, server.Url(), {}, &response), sOk);
  EXPECT_EQ(response.DataContentType, "last");
  EXPECT_EQ(response.ServerAddress, "127.0.0.1:" + std::to_string(server.port()));

  client->SetKeepAlive(false, 5000);
  QueryInterfaceOrThrow<IHttpClientAcceptEncoding>(client.get())->SetAcceptEncoding("gzip");
  EXPECT_EQ(Get(client, server.Url()), sOk);
  EXPECT_EQ(server.connections(), 1u);
  EXPECT_EQ(server.Requests(2).back().Header("Accept-Encoding"), "gzip");

  ObjectPtr<IAsyncOperationController> operation;
  const wstring_t url = text::ToWide(server.Url("/last"));
  ASSERT_EQ(client->SendRequestAsync(url, {}, RequestType::kGet, nullptr, nullptr, nullptr,
                                     operation.Ref()),
            sOk);
  operation->Wait();
  EXPECT_EQ(server.connections(), 2u);
  string_t effective;
  EXPECT_EQ(QueryInterfaceOrThrow<IHttpRedirectInfo>(operation.get())->GetEffectiveUrl(&effective),
            sOk);
  EXPECT_EQ(effective, server.Url("/last"));
}

TEST_F(Wrapper, ADeprecatedClientTrustsWhatEachRequestIsGiven) {
  const auto leaf = root_.Issue();
  const auto stranger = TestCertificate::Root("Another root");
  const ScriptedServer server({leaf.ChainPem(), leaf.KeyPem()}, Hello());
  const ScriptedServer plain(AnswerRequests(
      [&](const auto&) { return HttpAnswer(302, "", "Location: " + server.Url() + "\r\n"); }));
  const TemporaryFolder folder;
  const auto with_file = [](const std::filesystem::path& path) {
    HttpRequestParams params;
    params.SslCerificatesFile = text::ToWide(path.string());
    return params;
  };
  const auto right = with_file(root_.WriteFiles(folder.path(), "right").chain);
  const auto wrong = with_file(stranger.WriteFiles(folder.path(), "wrong").chain);

  platform::File holder;  // any user who may read the file can lock it
  ASSERT_EQ(holder.Open(right.SslCerificatesFile, platform::kAccessRead, platform::kOpenExisting),
            platform::kNoError);

  const auto client = NewDeprecatedClient();
  EXPECT_EQ(Get(client, server.Url()), eInvalidPeerCertificate);
  EXPECT_EQ(Get(client, server.Url(), right), sOk);
  // Neither the connection that is idle now nor a redirect gets around the check.
  EXPECT_EQ(Get(client, server.Url(), wrong), eInvalidPeerCertificate);
  EXPECT_EQ(Get(client, plain.Url(), wrong), eInvalidPeerCertificate);
  EXPECT_EQ(Get(client, server.Url(), with_file(folder.path() / "missing")), eFileNotFound);

  const byte_range_t der = der_;
  const auto certificates = QueryInterfaceOrThrow<IHttpClientCaCertificates>(client.get());
  certificates->SetCaCertificateInfo({&der, &der + 1});
  EXPECT_EQ(Get(client, server.Url(), wrong), sOk);
  certificates->SetCaCertificateInfo({});
  const auto handlers = QueryInterfaceOrThrow<IHttpClientCertificateHandler>(client.get());
  handlers->SetCertificateHandler(MakeObject<Handler>().get());
  EXPECT_EQ(Get(client, server.Url(), wrong), sOk);

  // What a handler has let pass serves again, until another one takes its place.
  const std::size_t connections = server.connections();
  EXPECT_EQ(Get(client, server.Url(), wrong), sOk);
  EXPECT_EQ(server.connections(), connections);
  handlers->SetCertificateHandler(nullptr);
  EXPECT_EQ(Get(client, server.Url(), wrong), eInvalidPeerCertificate);
}

TEST_F(Wrapper, CallbacksThatWaitDoNotWaitForThemselves) {
  const ScriptedServer server(Hello());
  const auto factory = NewFactory();
  ObjectPtr<IHttpRequestSender4> client;
  ObjectPtr<IHttpClient> deprecated;
  ASSERT_EQ(factory->CreateHttpClientEx(config_, client.Ref()), sOk);
  ASSERT_EQ(factory->CreateHttpClient(deprecated.Ref()), sOk);

  std::latch ready(3);  // both threads of the pool, and this one
  ObjectPtr<IHttpAsyncOperation2> operations[2];
  for (auto& operation : operations) {
    const auto callback = MakeObject<Callback<IHttpRequestCallbackC>>();
    callback->then = [&] {
      ready.arrive_and_wait();
      EXPECT_EQ(operation->Wait(), eInvalidState);
      EXPECT_EQ(Get(deprecated, server.Url()), sOk);
    };
    operation = Get(client, server.Url(), callback);
  }
  ready.count_down();
  for (const auto& operation : operations) EXPECT_EQ(operation->Wait(), sOk);
}

}  // namespace
}  // namespace network_services::http_client
