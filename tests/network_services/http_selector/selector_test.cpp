/*
 * Runs the selectors that choose between two HTTP stacks and reads the choice from the returned
 * code. Each test builds a Host, which turns a map of flags into settings, and makes a selector
 * that gets its factories from Fakes. A fake answers creation calls with the code of its own
 * stack, so the code shows where the selector sent the call. Calls to Construct are recorded in a
 * list that all tests share and that each new Host empties.
 */
#include <map>
#include <string>

#include <gtest/gtest.h>

#include "network_services/http_selector/deprecated_factory_selector.h"
#include "network_services/http_selector/factory_selector.h"
#include "network_services/http_selector/feature_choice.h"
#include "network_services/http_selector/revocation_selector.h"
#include "support/test_services.h"

namespace network_services::http_client {
namespace {

using namespace oxu;
using namespace certificate_revocation_checker;
using Flags = std::map<std::string, std::string>;

// What the fakes answer to every question, so that it shows which one was asked.
constexpr result_t kCurl = eLessThan;
constexpr result_t kOwn = eMoreThan;

// Holds one entry for each Construct call that reached a fake, in the order of the calls.
std::vector<result_t> configured;

// One class has the interfaces of the current, the deprecated and the revocation factories, so it
// can be made for whichever class the selector asks for. The stack is a template argument because
// a free factory is made from a type alone.
template <result_t kWho>
class Fake : public Implements<IHttpClientFactory, IHttpClientFactory2, IHttpClientFactory3,
                               ISubComponentVersion, IHttpClientFactoryConstruct,
                               IDeprecatedHttpClientFactory, IDeprecatedHttpClientFactory2,
                               IDeprecatedTlsHttpClientFactory, IShutdown,
                               ICertificatesRevocationChecker, ICertificatesRevocationChecker2> {
 public:
  result_t CreateHttpClient(const HttpClientConfig&, IHttpRequestSender**) override { return kWho; }
  result_t CreateHttpClient2(const HttpClientConfig&, IHttpRequestSender**) override {
    return kWho;
  }
  result_t CreateHttpClient(const HttpClientConfig&, IHttpRequestSender3**) override {
    return kWho;
  }
  result_t CreateHttpClientEx(const HttpClientConfig&, IHttpRequestSender4**) override {
    return kWho;
  }
  // Both stacks succeed, but only the curl one writes a version text; the other leaves the
  // caller's range as it was. The revocation test depends on this difference.
  result_t GetVersionString(std::uint32_t, TextRange* version) override {
    if (kWho == kCurl) *version = std::string_view("7");
    return sOk;
  }
  // Returns success instead of the stack's code, because the tests expect Construct to succeed;
  // the record tells who was configured.
  result_t Construct(const HttpClientFactorySettings&) override {
    configured.push_back(kWho);
    return sOk;
  }
  result_t CreateHttpClient(IHttpClient**) override { return kWho; }
  result_t SetProxySettings(const HttpProxySettings*) override { return kWho; }
  result_t SetErrorHandler(IHttpErrorHandler*) override { return kWho; }
  result_t CreateHttpClient(std::uint32_t, IHttpClient**) override { return kWho; }
  result_t CreateHttpClient(const ShortTlsConfig&, IHttpClient**) override { return kWho; }
  result_t CreateQvInfrastructureCompatibleHttpClient(IHttpClient**) override { return kWho; }
  result_t Shutdown() override { return kWho; }
  result_t CheckCertificatesRevocation(DerChain, IRevocationCheckCallback*,
                                       IAsyncRequest**) override {
    return kWho;
  }
  result_t CheckCertificatesRevocation(DerChain, byte_range_t, CheckPolicy, datetime_t,
                                       IRevocationCheckCallback*, IAsyncRequest**) override {
    return kWho;
  }
  result_t CheckCertificatesRevocation(const RevocationRequestSettings*, string_view_t, DerChain,
                                       byte_range_t, CheckPolicy, datetime_t,
                                       IRevocationCheckCallback*, IAsyncRequest**) override {
    return kWho;
  }
};

// Lacks ISubComponentVersion, so its stack cannot be asked for and the flags have to decide.
class FactoryWithoutVersion : public Implements<IHttpClientFactory> {
  result_t CreateHttpClient(const HttpClientConfig&, IHttpRequestSender**) override { return sOk; }
};

// Two class IDs lead to the own stack and any other ID leads to curl, so a selector that asks for
// an unexpected class shows up as kCurl.
result_t Fakes(IServiceLocator* locator, clsid_t id, IObjectFactory** factory) {
  const bool own = id == CLSID_HttpClientFactoryPplImpl || id == CLSID_AsyncCertRevokeFacade;
  return (own ? kFreeFactory<Fake<kOwn>> : kFreeFactory<Fake<kCurl>>)(locator, id, factory);
}

struct Host : TestServices {
  // Prefixes each name, so the flag P is stored as HttpClient.P. Emptying the record here means
  // that a test with two hosts must check it before it makes the second.
  explicit Host(const Flags& values) {
    configured.clear();
    for (const auto& [name, value] : values) flags->Set("HttpClient." + name, value);
  }

  template <class Selector>
  ObjectPtr<Selector> Make() {
    return Object<Selector>::New(locator.get(), Fakes);
  }
};

const Flags::value_type kFilter{"PplIsSupportedByProductFilter", "true"};
const Flags::value_type kUse{"UsePplInProduction", "1"};
const Flags::value_type kUseHttp2{"EnableHttp2ForPplInProduction", "true"};
const Flags::value_type kStatistics{"UsePplForStatisticInProduction", "1"};
const Flags::value_type kStatisticsHttp2{"EnableHttp2ForPplForStatisticInProduction", "true"};

TEST(Selector, ChoosesForEachClient) {
  const struct {
    Flags flags;
    // Ordinary clients and then statistics clients, each for HTTP/1.1 and HTTP/2.
    result_t chosen[2][2];
  } cases[] = {
      {{kFilter}, {{kCurl, kCurl}, {kCurl, kCurl}}},
      {{kUse, kUseHttp2, kStatistics, kStatisticsHttp2}, {{kCurl, kCurl}, {kCurl, kCurl}}},
      {{kFilter, kUse}, {{kOwn, kCurl}, {kCurl, kCurl}}},
      {{kFilter, kUse, kUseHttp2}, {{kOwn, kOwn}, {kCurl, kCurl}}},
      {{kFilter, kUseHttp2, kStatistics}, {{kCurl, kCurl}, {kOwn, kCurl}}},
      {{kFilter, kStatisticsHttp2}, {{kCurl, kCurl}, {kCurl, kOwn}}},
  };
  // The protocol version indexes the inner array directly, so kHttp11 has to be 0 and kHttp2 has
  // to be 1. For example, the filter with UsePplInProduction moves only chosen[0][0] to the own
  // stack, while the four use flags without the filter move nothing.
  for (const auto& [flags, chosen] : cases) {
    SCOPED_TRACE(testing::PrintToString(flags));
    Host host(flags);
    const auto selector = host.Make<HttpFactorySelector>();
    for (const int statistics : {0, 1}) {
      for (const std::uint32_t version : {kHttp11, kHttp2}) {
        HttpClientConfig config;
        config.httpProtocolVersion = version;
        if (statistics) config.flags |= kStatisticsClient;
        IHttpRequestSender* older = nullptr;
        IHttpRequestSender4* newer = nullptr;
        EXPECT_EQ(selector->CreateHttpClientEx(config, &newer), chosen[statistics][version]);
        // The two older methods take no notice of the statistics flag. With the filter,
        // UsePplForStatisticInProduction and a statistics client for HTTP/1.1, CreateHttpClientEx
        // gives kOwn while these give kCurl.
        EXPECT_EQ(selector->CreateHttpClient(config, &older), chosen[0][version]);
        EXPECT_EQ(selector->CreateHttpClient2(config, &older), chosen[0][version]);
      }
    }
  }
}

TEST(Selector, ReadsProbabilities) {
  const std::pair<const char*, float> cases[] = {
      {"  0.9xyz", 0.9f}, {"+1", 1}, {"abc", 0}, {"1e99", 0}, {"", 0}};
  // Leading spaces, a plus sign and text after the number are accepted. Text without a number, or
  // with one too large for a float such as 1e99, counts as 0.
  for (const auto& [text, number] : cases) {
    Host host(Flags{{"P", text}});
    EXPECT_EQ(GetFeatureProbability(host.locator.get(), nullptr, "HttpClient.P"), number) << text;
  }
  // The expected count is 2000 * 0.3 = 600. Its variance is 2000 * 0.3 * 0.7 = 420, which makes a
  // standard deviation of about 20.5, so chance alone practically never leaves the margin of 150.
  Host host(Flags{{"P", "0.3"}});
  int drawn = 0;
  for (int i = 0; i < 2000; ++i) drawn += DrawFeature(host.locator.get(), nullptr, "HttpClient.P");
  EXPECT_NEAR(drawn, 600, 150);  // seven standard deviations
}

TEST(Selector, ConfiguresOnlyTheFactoriesThatItMakes) {
  HttpClientConfig http2;
  http2.httpProtocolVersion = kHttp2;
  IHttpRequestSender* client = nullptr;
  Host host({kFilter, kUse});
  // The own factory comes ready from the locator, so the selector does not make it and must not
  // configure it.
  host.locator->Set(ObjectPtr<IHttpClientFactory3>(MakeObject<Fake<kOwn>>()),
                    CLSID_HttpClientFactoryPplImpl);
  const auto selector = host.Make<HttpFactorySelector>();
  EXPECT_EQ(selector->Construct({}), sOk);
  // No client has been asked for yet, so no factory has been made that could be configured.
  EXPECT_TRUE(configured.empty());
  // HTTP/2 has no flag of its own here and goes to curl. This makes the curl factory, which gets
  // the settings at once; the next Construct reaches the same factory and adds the second entry.
  EXPECT_EQ(selector->CreateHttpClient(http2, &client), kCurl);
  EXPECT_EQ(selector->Construct({}), sOk);
  EXPECT_EQ(configured, std::vector({kCurl, kCurl}));
}

TEST(Selector, ChoosesOnceForTheDeprecatedInterfaces) {
  IHttpClient* client = nullptr;
  Host own(Flags{{"DeprecatedFactoriesUsePplInProduction", "1"}});
  auto selector = own.Make<HttpFactorySelectorForDeprecatedFactory>();
  EXPECT_EQ(selector->CreateHttpClient(&client), kOwn);
  // The fake's Shutdown would return kOwn, so sOk is the selector's own answer for a factory that
  // it made itself.
  EXPECT_EQ(selector->Shutdown(), sOk);
  EXPECT_EQ(selector->Construct({}), sOk);
  // The creation and the later Construct together configured the factory exactly once.
  EXPECT_EQ(configured, std::vector({kOwn}));

  Host shared({kFilter, kUse});
  shared.locator->Set(ObjectPtr<IDeprecatedHttpClientFactory>(MakeObject<Fake<kCurl>>()),
                      CLSID_AdvancedHttpClientFactoryOld);
  selector = shared.Make<HttpFactorySelectorForDeprecatedFactory>();
  EXPECT_EQ(selector->CreateQvInfrastructureCompatibleHttpClient(&client), kCurl);
  // For a factory that came from the locator the call is passed on, and the fake's code comes
  // back. Construct, on the other hand, leaves that factory alone.
  EXPECT_EQ(selector->Shutdown(), kCurl);
  EXPECT_EQ(selector->Construct({}), sOk);
  EXPECT_TRUE(configured.empty());
}

TEST(Selector, ChecksRevocationWithTheStackOfTheHostsFactory) {
  // A factory that tells its version fixes the stack, whatever UsePplInProduction says, but the
  // own stack still needs the filter. Without a version the flags decide, and a probability of
  // 0.01 is already enough: a draw would give kOwn only about once in a hundred runs, while this
  // row expects it each time.
  const struct {
    ObjectPtr<IHttpClientFactory> factory;
    Flags flags;
    result_t chosen;
  } cases[] = {
      {MakeObject<Fake<kCurl>>(), {kFilter, kUse}, kCurl},
      {MakeObject<Fake<kOwn>>(), {kFilter}, kOwn},
      {MakeObject<Fake<kOwn>>(), {}, kCurl},
      {MakeObject<FactoryWithoutVersion>(), {kFilter, {"UsePplInProduction", "0.01"}}, kOwn},
      {MakeObject<FactoryWithoutVersion>(), {kFilter}, kCurl},
      {nullptr, {}, eNoInterface},
  };
  for (const auto& test : cases) {
    Host host(test.flags);
    host.locator->Set(test.factory);
    // The selector is made inside the guard, so an exception from its constructor also becomes a
    // result code.
    const result_t result = Guarded([&] {
      return host.Make<CertRevokeFacadeSelector>()->CheckCertificatesRevocation({}, nullptr,
                                                                                nullptr);
    });
    // The pointer difference prints the index of the failing row.
    EXPECT_EQ(result, test.chosen) << &test - cases;
  }
}

}  // namespace
}  // namespace network_services::http_client
