#include <map>
#include <mutex>
#include <thread>

#include <gmock/gmock.h>

#include "network_services/proxy_settings/async_proxy_settings_provider.h"
#include "network_services/proxy_settings/no_proxy.h"
#include "network_services/proxy_settings/proxy_detector.h"
#include "network_services/proxy_settings/proxy_settings_provider.h"
#include "network_services/proxy_settings/proxy_settings_provider_adapter.h"
#include "oxu/runtime/crypto/memory_cryptor.h"
#include "oxu/threading/io_context/task.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace network_services {
namespace {

using namespace oxu;

using Variables = std::map<std::string, std::string>;

std::string Narrow(wstring_view_t text) { return std::string(text::ToUtf8(text)); }

ProxySettings Proxy(const char16_t* user = u"", const char16_t* password = u"") {
  ProxySettings proxy{u"proxy", 3128, {}};
  if (*user) proxy.proxyAuth = {kProxyAuthBasic, user, password, {}, {}};
  return proxy;
}

// Answers when the test says so.
struct AsyncPrompt : Implements<IAsyncProxyAuthenticationPrompt, IPromptTaskController> {
  result_t PromptAuthenticationAsync(std::uint32_t, const ProxySettings&,
                                     IAsyncPromptCallbacks* callbacks,
                                     IPromptTaskController** controller) override {
    if (Failed(start)) return start;
    *controller = ObjectPtr<IPromptTaskController>(this).relinquish();
    const std::lock_guard guard(mutex);
    question = ObjectPtr(callbacks);
    return sOk;
  }
  result_t Cancel() override {
    ++cancels;
    return sOk;
  }
  ObjectPtr<IAsyncPromptCallbacks> WaitForQuestion() {
    ObjectPtr<IAsyncPromptCallbacks> callbacks;
    WaitFor([&] {
      const std::lock_guard guard(mutex);
      callbacks.swap(question);
      return callbacks != nullptr;
    });
    return callbacks;
  }

  result_t start = sOk;
  std::mutex mutex;
  ObjectPtr<IAsyncPromptCallbacks> question;
  std::atomic<int> cancels = 0;
};

struct BlockingPrompt : Implements<IProxyAuthenticationCallback> {
  result_t PromptAuthentication(std::uint32_t, ProxySettings* proxy) override {
    thread = std::this_thread::get_id();
    proxy->proxyAuth.password = u"typed";
    if (is_foreign) proxy->proxyAuth.encryptedUserName[0] ^= 1;
    return result;
  }

  result_t result = sOk;
  bool is_foreign = false;  // has the name as if another process had encrypted it
  std::thread::id thread;
};

struct Threads : Implements<IThreadProvider> {
  result_t Run(IRunnable* runnable) override {
    thread = std::jthread([task = ObjectPtr(runnable)] { task->Run(nullptr); });
    return sOk;
  }

  std::jthread thread;
};

struct Callbacks : Implements<IAsyncPromptCallbacks> {
  result_t CompleteSuccess(const ProxySettings& settings) override {
    answer = settings;
    return CompleteError(sOk);
  }
  result_t CompleteError(result_t error) override {
    results.push_back(error);
    return sOk;
  }

  ProxySettings answer;
  std::vector<result_t> results;
};

class ProxyTest : public testing::Test {
 protected:
  ProxyTest() { SetVariables({{"all_proxy", "proxy:3128"}}); }
  ~ProxyTest() override {
    Provide<IProxySettingsProvider>({});  // it holds the locator
    Provide<IThreadProvider>({});
    WaitFor([this] { return ModuleObjectCounter <= objects_before_; });
  }

  static void SetVariables(const Variables& variables) {
    for (const char* name : {"http_proxy", "HTTP_PROXY", "https_proxy", "HTTPS_PROXY", "all_proxy",
                             "ALL_PROXY", "no_proxy", "NO_PROXY"}) {
      unsetenv(name);
    }
    for (const auto& [name, value] : variables) setenv(name.c_str(), value.c_str(), 1);
  }

  template <class Service>
  void Provide(const ObjectPtr<Service>& service) {
    services_.locator->Set(service);
  }
  template <class T>
  ObjectPtr<T> Make() {
    return Object<T>::New(services_.locator.get());
  }

  // Encrypted credentials stand in braces.
  std::string Describe(const ProxySettings& proxy) {
    const ProxyAuthentication& auth = proxy.proxyAuth;
    std::string text;
    if (!auth.userName.empty()) text += Narrow(auth.userName) + ":" + Narrow(auth.password) + "@";
    if (!auth.encryptedUserName.empty()) {
      text += "{" + Narrow(cryptor_->DecryptWideString(auth.encryptedUserName)) + ":" +
              Narrow(cryptor_->DecryptWideString(auth.encryptedPassword)) + "}@";
      EXPECT_TRUE(auth.password.empty());
    }
    return text + Narrow(proxy.proxyHost) + ":" + std::to_string(proxy.proxyPort);
  }

  std::string Resolve(IProxySettingsProvider& provider, const char16_t* url = u"http://a.test/") {
    ProxyList proxies;
    const result_t result = provider.ResolveProxy(url, kResolveProxyMode, 1000, &proxies);
    if (Failed(result)) return std::string(ResultCodeToText(result));
    return proxies.empty() ? "direct" : Describe(proxies[0]);
  }

  const TestServices services_;
  const ObjectPtr<IMemoryCryptor> cryptor_ = MakeObject<MemoryCryptor>(nullptr);
  const ObjectPtr<Callbacks> callbacks_ = MakeObject<Callbacks>();
  const std::int32_t objects_before_ = ModuleObjectCounter;
};

TEST_F(ProxyTest, ReadsTheVariablesAsCurlDoes) {
  const char16_t* const kHttp = u"http://user:pw@www.a.test:8080/path";
  const char16_t* const kHttps = u"HTTPS://www.a.test";
  const struct {
    Variables variables;
    const char16_t* url;
    const char* outcome;
  } cases[] = {
      {{}, kHttp, "direct"},
      {{{"http_proxy", "http://p:1/"}, {"all_proxy", "q:2"}}, kHttp, "p:1"},
      {{{"http_proxy", "p:1"}}, kHttps, "direct"},
      {{{"HTTP_PROXY", "p:1"}}, kHttp, "direct"},
      {{{"HTTPS_PROXY", "p:1"}}, kHttps, "p:1"},
      {{{"https_proxy", "p:1"}, {"HTTPS_PROXY", "q:2"}}, kHttps, "p:1"},
      {{{"https_proxy", ""}, {"ALL_PROXY", "q"}}, kHttps, "q:1080"},
      {{{"all_proxy", "[::1]:8"}}, kHttp, "[::1]:8"},
      {{{"all_proxy", "d%5Cj%C3%B6:s%40cret%zz%4@p:1"}}, kHttp, "d\\jö:s@cret%zz%4@p:1"},
      {{{"all_proxy", "http://:secret@p:1"}}, kHttp, "p:1"},
      {{{"all_proxy", "p:1"}, {"NO_PROXY", "b.test,a.test"}}, kHttp, "direct"},
      {{{"all_proxy", "p:1"}, {"no_proxy", "b.test"}, {"NO_PROXY", "*"}}, kHttp, "p:1"},
      {{{"all_proxy", "socks5://u:secret@p:1"}}, kHttp, "Not supported"},
      {{{"all_proxy", "https://p:1"}}, kHttp, "Not supported"},
      {{{"all_proxy", "http://u:secret@p:65536"}}, kHttp, "Invalid argument"},
      {{{"all_proxy", "http://p:x"}}, kHttp, "Invalid argument"},
      {{{"all_proxy", "http://:1"}}, kHttp, "Invalid argument"},
      {{{"all_proxy", "http://:1/x@p:1"}}, kHttp, "Invalid argument"},
      {{{"all_proxy", "p q:1"}}, kHttp, "Invalid argument"},
      {{{"all_proxy", "u%0d%0a:secret@p:1"}}, kHttp, "Invalid argument"},
      {{{"all_proxy", "u:%ff@p:1"}}, kHttp, "Invalid argument"},
      {{{"all_proxy", "http://u:se@cret@p:1"}}, kHttp, "Invalid argument"},
      {{{"all_proxy", "u:1@2/cret@p:1"}}, kHttp, "Invalid argument"},
      {{{"all_proxy", "p:1"}}, u"", "Invalid argument"},
  };
  const auto provider = Make<ProxySettingsProvider>();
  for (const auto& test : cases) {
    SetVariables(test.variables);
    EXPECT_EQ(Resolve(*provider, test.url), test.outcome) << testing::PrintToString(test.variables);
  }
  EXPECT_TRUE(services_.tracer->Contains("The proxy in all_proxy is no HTTP proxy"));
  EXPECT_FALSE(services_.tracer->Contains("cret"));
}

TEST(NoProxy, MatchesNamesAndNetworks) {
  const std::tuple<const char*, const char*, bool> cases[] = {
      {"*", "a.test", true},
      {"*,b.test", "a.test", false},
      {"b.test, A.test", "www.a.TEST", true},
      {"b.test .a.test.", "a.test.", true},
      {"a.test", "aa.test", false},
      {",.,", "a.test", false},
      {"10.1.2.3", "10.1.2.3", true},
      {"2.3", "10.1.2.3", false},
      {"10.0.0.0/15", "10.1.2.3", true},
      {"10.0.0.0/16", "10.1.2.3", false},
      {"10.1.2.3/33,10.1.2.3/,10.1.2.3:80", "10.1.2.3", false},
      {"0:0::1", "[::1]", true},
      {"127.0.0.0/8", "127.1", true},
      {"127.0.0.1", "0x7f.1", true},
      {"fe80::1", "[fe80::1%25lo]", true},
      {"2001:db8::/65", "[2001:db8::7fff:0:0:1]", true},
      {"2001:db8::/65,0.0.0.0/0", "[2001:db8::8000:0:0:1]", false},
  };
  for (const auto& [list, host, matches] : cases) {
    EXPECT_EQ(MatchesNoProxy(list, host), matches) << list << " and " << host;
  }
}

TEST_F(ProxyTest, RemembersCredentialsThatWorked) {
  Provide(cryptor_);
  SetVariables({{"all_proxy", "set:pw@proxy:3128"}});
  const auto provider = Make<ProxySettingsProvider>();
  const wstring_t url = u"http://a.test";
  EXPECT_EQ(Resolve(*provider), "{set:pw}@proxy:3128");

  provider->UpdateProxy(url, Proxy(u"typed", u"pw"), eProxyUnreachable);
  EXPECT_EQ(Resolve(*provider), "{set:pw}@proxy:3128");
  provider->ConfirmProxy(url, Proxy(u"typed", u"pw"));
  provider->UpdateProxy(url, Proxy(), sOk);
  provider->UpdateProxy(url, Proxy(), eProxyUnreachable);
  EXPECT_EQ(Resolve(*provider), "{typed:pw}@proxy:3128");

  ProxyList detected;
  ASSERT_EQ(Make<ProxyDetector>()->DetectProxy(url, &detected), sOk);
  EXPECT_EQ(Describe(detected[0]), "{set:pw}@proxy:3128");

  provider->UpdateProxy(url, Proxy(), eProxyAccessDenied);
  EXPECT_EQ(Resolve(*provider), "{set:pw}@proxy:3128");

  provider->ConfirmProxy(url, Proxy(u"typed", u"pw"));
  SetVariables({{"all_proxy", "proxy:3129"}});
  EXPECT_EQ(Resolve(*provider), "proxy:3129");
  SetVariables({{"all_proxy", "proxy:3128"}});
  provider->InvalidateCache();
  EXPECT_EQ(Resolve(*provider), "proxy:3128");
}

TEST_F(ProxyTest, PassesOneAnswerOfThePromptOn) {
  Provide(cryptor_);
  const auto provider = Make<ProxySettingsProvider>();
  ObjectPtr<ITaskHandle> operation;
  const auto ask = [&] {
    return provider->GetProxyAuthenticationAsync(Proxy(), callbacks_.get(), operation.Ref());
  };
  EXPECT_EQ(ask(), eNotFound);

  const auto prompt = MakeObject<AsyncPrompt>();
  Provide<IAsyncProxyAuthenticationPrompt>(prompt);
  Provide<IProxyAuthenticationCallback>(MakeObject<BlockingPrompt>());
  prompt->start = eAccessDenied;
  EXPECT_EQ(ask(), eAccessDenied);

  prompt->start = sOk;
  ASSERT_EQ(ask(), sOk);
  EXPECT_EQ(operation->Cancel(), sOk);
  EXPECT_EQ(operation->Wait(), sOk);
  EXPECT_EQ(prompt->cancels, 1);
  prompt->WaitForQuestion()->CompleteSuccess(Proxy(u"late"));
  EXPECT_THAT(callbacks_->results, testing::IsEmpty());

  ASSERT_EQ(ask(), sOk);
  EXPECT_EQ(operation->WaitFor(1), eTimeout);
  const auto question = prompt->WaitForQuestion();
  question->CompleteSuccess(Proxy(u"user", u"pw"));
  question->CompleteError(eUnexpected);
  EXPECT_EQ(operation->Cancel(), eInvalidState);
  EXPECT_THAT(callbacks_->results, testing::ElementsAre(sOk));
  EXPECT_EQ(Describe(callbacks_->answer), "{user:pw}@proxy:3128");

  // Credentials that another process has encrypted are of no use, and hold up nobody.
  ProxySettings foreign = Proxy();
  foreign.proxyAuth.encryptedUserName = callbacks_->answer.proxyAuth.encryptedUserName;
  foreign.proxyAuth.encryptedUserName[0] ^= 1;
  provider->UpdateProxy(u"", callbacks_->answer, eProxyAccessDenied);
  for (int count = 0; count < 2; ++count) {
    callbacks_->results.clear();
    ASSERT_EQ(ask(), sOk);
    const auto next = prompt->WaitForQuestion();
    ASSERT_TRUE(next);
    next->CompleteSuccess(foreign);
    EXPECT_THAT(callbacks_->results, testing::ElementsAre(ePasswordInvalid));
  }
}

TEST_F(ProxyTest, AsksOnceForAllWhoAskMeanwhile) {
  Provide(cryptor_);
  const auto prompt = MakeObject<AsyncPrompt>();
  Provide<IAsyncProxyAuthenticationPrompt>(prompt);
  const auto provider = Make<ProxySettingsProvider>();
  const ObjectPtr<Callbacks> askers[] = {MakeObject<Callbacks>(), MakeObject<Callbacks>(),
                                         MakeObject<Callbacks>()};
  ObjectPtr<ITaskHandle> operations[3];
  const auto ask = [&](int i, const ProxySettings& refused = Proxy()) {
    ASSERT_EQ(provider->GetProxyAuthenticationAsync(refused, askers[i].get(), operations[i].Ref()),
              sOk);
  };
  const auto heard = [&] {
    std::string results;
    for (const auto& asker : askers) {
      for (const result_t result : std::exchange(asker->results, {})) {
        results += result == sOk ? Describe(asker->answer) : "refused";
      }
      results += "|";
    }
    return results;
  };
  const ProxySettings wrong = Proxy(u"user", u"wrong"), right = Proxy(u"user", u"right");
  const wstring_t url = u"http://a.test";

  for (const int i : {0, 1, 2}) ask(i);
  EXPECT_EQ(operations[0]->Cancel(), sOk);
  EXPECT_EQ(prompt->cancels, 0);
  prompt->WaitForQuestion()->CompleteSuccess(wrong);
  EXPECT_EQ(heard(), "|{user:wrong}@proxy:3128||");  // the others wait for what becomes of it
  provider->UpdateProxy(url, wrong, eProxyAccessDenied);
  ask(1, wrong);
  prompt->WaitForQuestion()->CompleteSuccess(right);
  EXPECT_EQ(heard(), "||{user:right}@proxy:3128|");
  provider->UpdateProxy(url, Proxy(), sOk);
  provider->UpdateProxy(url, wrong, eProxyAccessDenied);  // of a request that began before
  EXPECT_EQ(heard(), "|||");
  provider->UpdateProxy(url, right, sOk);
  EXPECT_EQ(heard(), "|{user:right}@proxy:3128||");

  // Who was under way needs no prompt, whatever he has tried.
  ask(0);
  ask(1, wrong);
  EXPECT_EQ(heard(), "{user:right}@proxy:3128|{user:right}@proxy:3128||");
  provider->UpdateProxy(url, wrong, eProxyAccessDenied);
  EXPECT_EQ(Resolve(*provider), "{user:right}@proxy:3128");

  // The same again is no answer, for nobody.
  provider->UpdateProxy(url, right, eProxyAccessDenied);
  ask(0, right);
  ask(1);
  prompt->WaitForQuestion()->CompleteSuccess(right);
  EXPECT_EQ(heard(), "refused|refused||");

  for (const int i : {0, 1, 2}) ask(i);
  for (const auto& operation : operations) EXPECT_EQ(operation->Cancel(), sOk);
  EXPECT_EQ(prompt->cancels, 1);
  prompt->WaitForQuestion()->CompleteSuccess(Proxy(u"late"));
  EXPECT_EQ(heard(), "|||");
}

TEST_F(ProxyTest, RunsABlockingPromptOnAnotherThread) {
  const auto prompt = MakeObject<BlockingPrompt>();
  Provide<IProxyAuthenticationCallback>(prompt);
  Provide<IThreadProvider>(MakeObject<Threads>());
  const auto provider = Make<ProxySettingsProvider>();
  for (const result_t result : {sOk, eCancelled}) {
    prompt->result = result;
    ObjectPtr<ITaskHandle> operation;
    ASSERT_EQ(
        provider->GetProxyAuthenticationAsync(Proxy(u"user"), callbacks_.get(), operation.Ref()),
        sOk);
    operation->Wait();
    provider->UpdateProxy(u"http://a.test", callbacks_->answer, eProxyAccessDenied);
  }
  EXPECT_NE(prompt->thread, std::this_thread::get_id());
  EXPECT_THAT(callbacks_->results, testing::ElementsAre(sOk, eCancelled));
  EXPECT_EQ(Describe(callbacks_->answer), "user:typed@proxy:3128");
}

TEST_F(ProxyTest, ResolvesWithTasksThroughTheHostsProviderOrItsOwn) {
  const auto alone = Make<AsyncProxySettingsProvider>();
  const auto shared = Make<ProxySettingsProvider>();
  Provide<IProxySettingsProvider>(shared);
  const auto provider = Make<AsyncProxySettingsProvider>();
  const CancellationSource stop;
  const auto resolve = [&](AsyncProxySettingsProvider& through) {
    std::string text;
    const result_t result = Guarded([&] {
      text = Describe(GetResult(through.ResolveProxy("https://a.test", stop.GetToken(), 1))[0]);
    });
    return Failed(result) ? std::string(ResultCodeToText(result)) : text;
  };

  provider->UpdateProxy("https://a.test", Proxy(u"user", u"pw"), sOk);
  EXPECT_EQ(resolve(*provider), "user:pw@proxy:3128");
  EXPECT_EQ(Resolve(*shared), "user:pw@proxy:3128");
  EXPECT_EQ(resolve(*alone), "proxy:3128");
  SetVariables({{"all_proxy", "socks4://p"}});
  EXPECT_EQ(resolve(*provider), "Not supported");
  stop.RequestStop();
  EXPECT_EQ(resolve(*provider), "Operation cancelled");
}

TEST_F(ProxyTest, PromptsWithTasks) {
  const auto prompt = MakeObject<AsyncPrompt>();
  Provide<IAsyncProxyAuthenticationPrompt>(prompt);
  const CancellationSource stop;
  // The tasks outlive their provider.
  const auto ask = [&] {
    return Make<AsyncProxySettingsProvider>()->GetProxyAuthentication(Proxy(), stop.GetToken());
  };

  Task<ProxySettings> task = ask();
  prompt->WaitForQuestion()->CompleteSuccess(Proxy(u"user", u"pw"));
  EXPECT_EQ(Describe(GetResult(task)), "user:pw@proxy:3128");

  task = ask();
  prompt->WaitForQuestion()->CompleteError(eAccessDenied);
  EXPECT_EQ(Guarded([&] { GetResult(task); }), eAccessDenied);

  task = ask();
  const auto unanswered = prompt->WaitForQuestion();
  stop.RequestStop();
  EXPECT_EQ(Guarded([&] { GetResult(task); }), eCancelled);
  EXPECT_EQ(prompt->cancels, 1);
}

TEST_F(ProxyTest, ServesOlderCallersInTheClear) {
  ObjectPtr<ProxySettingsProviderAdapter> adapter;
  const auto create = [&] {
    return Object<ProxySettingsProviderAdapter>::CreateInstance(services_.locator.get(), adapter);
  };
  Provide(cryptor_);
  Provide<IProxySettingsProvider>(Make<ProxySettingsProvider>());
  EXPECT_EQ(create(), eNoInterface);
  EXPECT_TRUE(
      services_.tracer->Contains("Cant get network_services::IProxyAuthenticationCallback"));
  const auto prompt = MakeObject<BlockingPrompt>();
  Provide<IProxyAuthenticationCallback>(prompt);
  ASSERT_EQ(create(), sOk);

  SetVariables({{"https_proxy", "user:pw@secure:1"}, {"no_proxy", "::1"}});
  vector_t<compatible::ProxySettings> proxies;
  for (const compatible::Endpoint& direct : {compatible::Endpoint{u"a.test", 80}, {u"::1", 443}}) {
    ASSERT_EQ(adapter->ResolveProxy(direct, 1, &proxies), sOk);
    EXPECT_TRUE(proxies.empty());
  }
  ASSERT_EQ(adapter->ResolveProxy({u"a.test", 443}, 1, &proxies), sOk);
  ASSERT_EQ(proxies.size(), 1u);
  compatible::ProxySettings& proxy = proxies[0];
  EXPECT_EQ(Narrow(proxy.proxyEndpoint.host), "secure");

  prompt->result = eCancelled;
  EXPECT_EQ(adapter->PromptProxyAuth(&proxy), eCancelled);
  EXPECT_EQ(Narrow(proxy.proxyAuth.password), "pw");
  prompt->result = sOk;
  EXPECT_EQ(adapter->PromptProxyAuth(&proxy), sOk);
  EXPECT_EQ(Narrow(proxy.proxyAuth.username) + ":" + Narrow(proxy.proxyAuth.password),
            "user:typed");
  prompt->is_foreign = true;
  EXPECT_EQ(adapter->PromptProxyAuth(&proxy), ePasswordInvalid);
}

}  // namespace
}  // namespace network_services
