// The classes as a host gets them, with the services of the kit.
#include <filesystem>

#include <gtest/gtest.h>
#include <oxu/host/host.h>
#include <oxu/network_services/network_info/dns_resolver.h>
#include <oxu/network_services/network_info/network_adapters.h>
#include <oxu/network_services/network_info/network_category.h>
#include <oxu/network_services/network_info/network_status.h>
#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/network_info/wlan_api.h>
#include <oxu/network_services/url_normalizer/url_normalizer.h>

namespace network_services {
namespace {

using namespace oxu;

// Takes both kinds of event into one count. Its results are 1 and then 2, yet the dispatchers are
// expected to return sOk, so a listener's result is not passed on to the sender.
struct Listener : Implements<INetworkCategoryEvents, IWlanEvents> {
  result_t OnNetworkCategoryChanged(const NetworkCategoryChange&) override { return ++calls; }
  result_t OnWlanEvent(const WlanNetwork&) override { return ++calls; }
  int calls = 0;
};

TEST(NetworkInfoModuleTest, TellsOfTheMachine) {
  const host::Host host;
  NetworkStatus status;
  EXPECT_EQ(host.Get<INetworkStatus>()->GetNetworkStatus(&status), sOk);
  NetworkCategory category;
  // The loopback device exists but has no category, which is reported as not found.
  EXPECT_EQ(host.Get<INetworkCategoryProvider>()->GetNetworkCategory(u"lo", &category), eNotFound);

  vector_t<NetworkAdapter> adapters;
  const auto events = host.Make<INetworkAdapters>(CLSID_NetworkConfigurationChangedEvents);
  ASSERT_EQ(events->GetAdapters(&adapters), sOk);
  // Relies on the loopback device being listed first, and on the list not being empty.
  EXPECT_EQ(string_view_t(adapters.front().description), "lo");
}

TEST(NetworkInfoModuleTest, TheDispatchersRelay) {
  const host::Host host;
  const auto listener = MakeObject<Listener>();
  EXPECT_EQ(host.Get<INetworkCategoryEventsSubscription>()->Subscribe(listener.get()), sOk);
  EXPECT_EQ(host.Get<IWlanEventsSubscription>()->Subscribe(listener.get()), sOk);
  EXPECT_EQ(host.Get<INetworkCategoryEvents>()->OnNetworkCategoryChanged({}), sOk);
  EXPECT_EQ(host.Get<IWlanEvents>()->OnWlanEvent({}), sOk);
  EXPECT_EQ(listener->calls, 2);
}

TEST(NetworkInfoModuleTest, WithoutAWlanApiNothingIsKnown) {
  host::Host host;
  // Before anything is made, so that all three classes start without the API.
  host.Withhold(wlan_api::IWlanApi::Id);
  for (const auto& provider : {host.Make<IWlanAdaptersInfo>(CLSID_WlanInfoProvider),
                               host.Make<IWlanAdaptersInfo>(CLSID_WlanInfoWorkService),
                               host.Make<IWlanAdaptersInfo>(CLSID_WlanInfoProviderProxy)}) {
    // Starts with one element, so the size of 1 below shows that the call succeeds and leaves the
    // caller's list alone.
    vector_t<WlanAdapter> adapters(1);
    EXPECT_EQ(provider->GetWlanAdapters(&adapters), sOk);
    EXPECT_EQ(adapters.size(), 1u);
  }

  // Element 0, the network's name, with a length of 1 and the text "t". The final 0 begins another
  // element that has no length, and the parser still succeeds with what came before.
  const vector_t<std::uint8_t> elements = {0, 1, 't', 0};
  WlanAccessPoint point;
  const auto parser = host.Make<IWiFiBeaconParser>(CLSID_WiFiBeaconParser);
  EXPECT_EQ(parser->ParseBeaconFrame(elements, false, &point), sOk);
  EXPECT_EQ(point.ssid, "t");
}

TEST(NetworkInfoModuleTest, TheKitAsksTheKernelForWirelessDevices) {
  const host::Host host;
  const auto api = host.Get<wlan_api::IWlanApi>();
  wlan_api::Handle handle = nullptr;
  std::uint32_t version = 0;
  // Compares two answers instead of expecting one, so the test holds on machines with wireless
  // devices and on those without.
  EXPECT_EQ(api->WlanOpenHandle(2, &version, &handle) == 0,
            std::filesystem::exists("/sys/class/ieee80211"));
  // The handle stays null if opening failed, and then there is nothing to close.
  if (handle) {
    EXPECT_EQ(api->WlanCloseHandle(handle), 0u);
  }
}

TEST(NetworkInfoModuleTest, MakesResolversWithAndWithoutTheCache) {
  using namespace dns_resolver;
  host::Host host;
  for (const FactoryClass id : {CLSID_DnsForwardResolver, CLSID_CachingResolver}) {
    // An address stands for itself, so nothing is sent.
    constexpr ForwardResolveRequest kOne{1};
    vector_t<string_t> addresses;
    EXPECT_EQ(host.Make<IDnsForwardResolver>(id)->Resolve(u"192.0.2.1", &kOne, &addresses), sOk);
    EXPECT_EQ(addresses, vector_t<string_t>{"192.0.2.1"});
  }
  // Nobody has subscribed, which gives sFalse and not a failure.
  EXPECT_EQ(host.Make<IResolverEventsSource>(CLSID_DnsReverseLookuper)->Unsubscribe(nullptr),
            sFalse);
  EXPECT_TRUE(host.Make<IDnsReverseLookuper>(CLSID_CachingResolver));
  // The class makes resolvers of both directions, but does not hand out the cache that they use.
  EXPECT_THROW(host.Make<IDnsCache>(CLSID_CachingResolver), oxu::exception);
  // Withheld last, as the caching resolvers made above need it. Without a cache, making one fails;
  // it does not fall back to a plain resolver.
  host.Withhold(IDnsCache::Id);
  EXPECT_THROW(host.Make<IDnsForwardResolver>(CLSID_CachingResolver), oxu::exception);
}

// A host may rely on it, and never release it.
TEST(NetworkInfoModuleTest, CountsNobodyWhoHasTheFactoryOfCachingResolvers) {
  const host::Module module;
  const auto get = [&] {
    ObjectPtr<IObjectFactory> factory;
    EXPECT_EQ(module.GetObjectFactory(nullptr, dns_resolver::CLSID_CachingResolver, factory), sOk);
    // Gives up the pointer without releasing it, so each call leaves a reference behind. The
    // module must still say that it can be unloaded, and both calls must yield the same object.
    return factory.relinquish();
  };
  EXPECT_EQ(get(), get());
  EXPECT_TRUE(module.CanUnload());
}

TEST(NetworkInfoModuleTest, Normalizes) {
  using namespace url_normalizer;
  const host::Host host;
  string_t url;
  const auto normalizer = host.Make<IUrlNormalizerV1>(CLSID_UrlNormalizer);
  // Scheme and host become lower case, "me@" is dropped, and "/a/../b" shrinks to "/b".
  EXPECT_EQ(normalizer->Normalize("HTTP://me@Host.Test/a/../b", UrlForm::kTechnical, &url), sOk);
  EXPECT_EQ(url, "http://host.test/b");
}

}  // namespace
}  // namespace network_services
