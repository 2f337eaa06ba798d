// Every class of the module, in a host built from the kit. The ids are written out here, because
// they are what hosts have compiled in.
#include <gtest/gtest.h>

#include <oxu/host/host.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/runtime/shutdown.h>

#include "support/varnel/fake_report.h"
#include "support/varnel/fake_varnel.h"

namespace oxu {
namespace {

constexpr clsid_t kMadeByFactories[] = {
    0x79131E29, 0x66053A85, 0x7BBEDF0D, 0x6DF6C1D8, 0x3138F78D, 0x51EFB850, 0x624D978F, 0x6332D8FD,
    0x0D08A85C, 0x387255CD, 0x4F75655B, 0xA5FD79B7, 0x1B494082, 0x81AC2EDF, 0x0BD71EB0, 0x002849BC,
    0x16FAFD30, 0x45D26B24, 0x9EC3658A, 0x50BCFEFB, 0xB493890B, 0xC916B7E2, 0x3D3C6B28, 0xD175B2A3,
    0x9E242D65, 0xCFC85774, 0x50346620, 0x4887D3F5, 0xD7F83506, 0x59E90960, 0xA762E747, 0x88130F32,
    0x525425F5, 0xE8A0F48B, 0xCA52FE06, 0x2839FB5E, 0x27C14243, 0xA126B8E4, 0xFDFF45E2, 0x10594D35,
    0xF0E3A378, 0x6BBEA5CA, 0x4C090AC5, 0xBC40D42B, 0xCFE29D72, 0x7E38CEC9, 0xEB5102DC, 0x112DCF1D,
    0xFD469982, 0x054CCE5B, 0x2BCEB3A9, 0xF092C894, 0xE8E3BD9C, 0x20658302, 0x3677E27A, 0x4A83EA56,
    0x5284BBC5, 0x5C1C251B, 0x69DCD555, 0x75E7EF2F, 0x7D90F6B6, 0x9980C789, 0x9B0A591C, 0xBF0109B1,
    0x89A14D89, 0x6C3802C3, 0xD7EB7D14, 0x38255634, 0xB4CB1E28, 0xD2B2F545, 0xD5119343, 0xE9117943,
    0xFE1BBCE7, 0x0C2AD33A, 0x13950C5E, 0xF294E839, 0xF897565B, 0xD8990A41, 0x87FB2816, 0x4371CD4B,
    0xF374F01C, 0xF8A6F064, 0x3D9491CC, 0xB25DC118, 0x025856DE, 0x0AFAF352, 0x119EE611, 0x20318C3D,
    0x2077B2FD, 0x311E10A1, 0x3655F989, 0x605DC840, 0x621F0CF0, 0x75DBFB2A, 0xD008F851, 0xD4B48789,
    0xB1E62722, 0x5999BFCD, 0x7A9F68A5, 0xCD270E61};
constexpr clsid_t kMadeDirectly[] = {
    0xA24DD4B6, 0xE8A2813D, 0xF40BE3DE, 0xCA01541F, 0x5B9352E5, 0x7E97CBD7, 0xB685344B,
    0x6DD4FC44, 0xB4949346, 0xB4A63A17, 0x313422C8, 0xA8B8B2F5, 0x769225D4, 0xBCEB4377,
    0x13F7059B, 0x618FA0F7, 0x04E8F95B, 0x665A8512, 0xCD1CBBD3, 0xEA9DF730, 0x2CFF7440};
static_assert(std::size(kMadeByFactories) == 100 && std::size(kMadeDirectly) == 21);

// One factory stands for two classes, and tells them apart by the interface.
iid_t InterfaceToAskOf(clsid_t id) { return id == 0x6C3802C3 ? 0xBD2CE545 : IObject::Id; }

struct NobodyToAsk : Implements<network_services::IProxyAuthenticationCallback> {
  result_t PromptAuthentication(std::uint32_t, network_services::ProxySettings*) override {
    return eCancelled;
  }
};

void ExpectWorking(result_t made, const ObjectPtr<IObject>& object) {
  ASSERT_EQ(made, sOk) << ResultCodeToText(made);
  ObjectPtr<IObject> other;
  EXPECT_EQ(QueryInterface(object.get(), other), sOk);
  EXPECT_EQ(object->QueryInterface(0x12345678, other.RefVoid()), eNoInterface);
}

TEST(Classes, AllMakeAnObjectAndLeaveNoneAlive) {
  varnel::ReportStore reports;
  {
    host::Host host;
    // What only a real host can have: a user to ask, and the older framework.
    host.Provide<network_services::IProxyAuthenticationCallback>(MakeObject<NobodyToAsk>());
    const auto root = MakeObject<varnel::FakeRoot>();
    varnel::AddReportPlugin(*root, reports);
    host.Provide<IGRootProvider>(root);

    for (const clsid_t id : kMadeByFactories) {
      SCOPED_TRACE(testing::Message() << std::hex << id);
      ObjectPtr<IObjectFactory> factory;
      EXPECT_EQ(host.module().GetObjectFactory(host.locator(), id, factory), sOk);
      if (!factory) continue;
      ObjectPtr<IObject> object;
      ExpectWorking(factory->CreateInstance(host.locator(), InterfaceToAskOf(id), object.RefVoid()),
                    object);
      ObjectPtr<IShutdown> end;
      if (object && Succeeded(QueryInterface(object.get(), end))) end->Shutdown();
    }
    for (const clsid_t id : kMadeDirectly) {
      SCOPED_TRACE(testing::Message() << std::hex << id);
      ObjectPtr<IObject> object;
      ExpectWorking(host.module().CreateObject(id, {.locator = host.locator()}, object), object);
    }
  }
  EXPECT_TRUE(host::Module().CanUnload());
}

}  // namespace
}  // namespace oxu
