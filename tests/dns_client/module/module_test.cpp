// The classes of the DNS client and of the proxy settings, as a host gets them.
#include <gmock/gmock.h>

#include <oxu/host/host.h>
#include <oxu/network_services/proxy/proxy_settings_compatible.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>

#include "support/dns/dnsmasq.h"
#include "support/dns/scripted_dns_server.h"
#include "support/wait_for.h"

namespace dns_client {
namespace {

using namespace oxu;
using namespace network_services;
using testing::UnorderedElementsAre;

// Cancels at once, so no test waits for somebody to enter a password.
struct Prompt : Implements<IProxyAuthenticationCallback> {
  result_t PromptAuthentication(std::uint32_t, ProxySettings*) override { return eCancelled; }
};

TEST(Module, MakesEachClassWithItsInterfaces) {
  // The first three classes below must all offer this same set.
  const std::vector<iid_t> kClient = {0x1B313F0A, 0x287444E6, 0x7996082A, 0xB610D145, 0xC117E1D3,
                                      0xEB9CA926, 0x9A1ADA7A, 0xFBFF7309, 0xA545F662, 0xA5129861};
  // The ids are written out as numbers. If one changes in the module, hosts built with the old one
  // would fail, and so does this test.
  const std::pair<FactoryClass, std::vector<iid_t>> classes[] = {
      {{0xFD469982}, kClient},
      {{0xEB5102DC}, kClient},
      {{0x112DCF1D}, kClient},
      {{0x054CCE5B}, {0xFB64FE7C}},
      {{0x38255634}, {0x7EEC5F72, 0x8A7079F3, 0x70CC5244, 0x00BF4877, 0x83B126DE}},
      {{0xB4CB1E28}, {0xF6664E8D, 0x93ADC311, 0x25A4DA49}},
      {{0xD2B2F545}, {0x948CB0B1, 0x8558B3BF}},
      {{0xD5119343}, {0xDD4C14C3, 0x219BD025, 0x4D1789F3, 0x8BAC76D5, 0xBA763A50}},
  };
  host::Host host;
  host.Provide<IProxyAuthenticationCallback>(MakeObject<Prompt>());
  for (const auto& [id, interfaces] : classes) {
    const auto object = host.Make<IObject>(id);
    ObjectPtr<IObject> found;
    for (const iid_t interface : interfaces) {
      // The id goes into the message, as one loop covers all classes.
      EXPECT_EQ(object->QueryInterface(interface, found.RefVoid()), sOk) << std::hex << interface;
    }
    // The counter-check: an object that says yes to any id would pass the loop above.
    EXPECT_EQ(object->QueryInterface(IAllocator::Id, found.RefVoid()), eNoInterface);
  }
}

TEST(Module, ResolvesWithARealServer) {
  Dnsmasq server({"--host-record=host.test,192.0.2.1,2001:db8::1",
                  "--host-record=host.test,192.0.2.2", "--cname=www.test,host.test,60"});
  // Outside the block, because it is asked again once the host and the resolver are gone.
  const host::Module module(OXU_MODULE_PATH);
  {
    host::Host host;
    host.Provide<IDnsServerList>(MakeObject<FakeDnsServerList>(server.port()));
    const auto resolver = host.Get<IHostResolver5>();
    const auto all = UnorderedElementsAre("192.0.2.1", "192.0.2.2", "2001:db8::1");

    vector_t<string_t> addresses;
    std::uint32_t ttl = 0;
    ASSERT_EQ(resolver->ResolveHostAddressTtlWithTimeout("www.test", 5000, &addresses, &ttl), sOk);
    EXPECT_THAT(addresses, all);
    // The alias was set up with 60 seconds, but that is not the time the caller gets.
    EXPECT_EQ(ttl, 300u);
    EXPECT_EQ(resolver->ResolveHost("unknown.test", &addresses), eNotFound);

    server.Stop();
    // Otherwise the old addresses could pass for the cached ones.
    addresses.clear();
    EXPECT_EQ(resolver->ResolveHost("www.test", &addresses), sOk);
    EXPECT_THAT(addresses, all);
    EXPECT_EQ(resolver->ResolveHost("host.test", &addresses), eNotFound);
  }
  WaitFor([&] { return module.CanUnload(); });
}

TEST(Module, GivesNewSocketsToTheHostsCallback) {
  // Refuses each new socket. Its result has to reach the caller of ResolveHost unchanged.
  struct Forbidding : Implements<IDnsSocketCallback> {
    result_t OnSocketCreated(const DnsSocketInfo*) override { return eAccessDenied; }
  };
  const ScriptedDnsServer server;
  host::Host host;
  // With a server on the list, the lookup can't fail for want of one.
  host.Provide<IDnsServerList>(MakeObject<FakeDnsServerList>(server.port()));
  ObjectPtr<IHostResolver2> resolver;
  // The test keeps no reference to the callback, so the resolver must hold its own until the
  // lookup below.
  ASSERT_EQ(host.Make<IDnsClientConstruct>(CLSID_PplxDnsClientConstruct)
                ->CreateHostResolver(MakeObject<Forbidding>().get(), resolver.Ref()),
            sOk);
  vector_t<string_t> addresses;
  EXPECT_EQ(resolver->ResolveHost("a.test", &addresses), eAccessDenied);
}

}  // namespace
}  // namespace dns_client
