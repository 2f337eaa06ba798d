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

// One row of the tables below: the test creates the class by id and then asks the object for the
// telling interface. That interface need not be unique, and 0xA53230CB stands beside several
// classes, so a match alone does not identify a class.
struct Class {
  clsid_t id;
  iid_t telling;  // of its interfaces, one that few other classes have
};

// These classes are reached through GetObjectFactory and then CreateInstance. The table a row
// stands in decides which export is tested, so a row moves only if the module changes how it
// offers the class.
constexpr Class kMadeByFactories[] = {
    {0x79131E29, 0x16FB48D6}, {0x66053A85, 0xE2F30FB9}, {0x7BBEDF0D, 0x239FC1DB},
    {0x6DF6C1D8, 0x65507D11}, {0x3138F78D, 0x6E70FD8A}, {0x51EFB850, 0xCFD465F9},
    {0x624D978F, 0x570372FA}, {0x6332D8FD, 0x47EAA67D}, {0x0D08A85C, 0x2D52630A},
    {0x387255CD, 0xBC8460F1}, {0x4F75655B, 0xCB835067}, {0xA5FD79B7, 0xED899BA4},
    {0x1B494082, 0x0BAD44EB}, {0x81AC2EDF, 0xA574505F}, {0x0BD71EB0, 0xCCD50778},
    {0x002849BC, 0xCCD50778}, {0x16FAFD30, 0x6EF3329B}, {0x45D26B24, 0x76ECFC46},
    {0x9EC3658A, 0x70C7905A}, {0x50BCFEFB, 0x5D1E0A27}, {0xB493890B, 0x5D1E0A27},
    {0xC916B7E2, 0x2F96D5A8}, {0x3D3C6B28, 0x46295B21}, {0xD175B2A3, 0x76ECFC46},
    {0x9E242D65, 0x76ECFC46}, {0xCFC85774, 0x4ECB4CA0}, {0x50346620, 0x8B877874},
    {0x4887D3F5, 0xDCF1A7DF}, {0xD7F83506, 0x9F0EFFD8}, {0x59E90960, 0x3E301F74},
    {0xA762E747, 0x1DAA4E9A}, {0x88130F32, 0x58FA01BF}, {0x525425F5, 0xA53230CB},
    {0xE8A0F48B, 0xA53230CB}, {0xCA52FE06, 0xA53230CB}, {0x2839FB5E, 0x0CB0DB9C},
    {0x27C14243, 0x84B5BC07}, {0xA126B8E4, 0x5B27B9C0}, {0xFDFF45E2, 0x1C0E6B36},
    {0x10594D35, 0x5B27B9C0}, {0xF0E3A378, 0xE1202C9E}, {0x6BBEA5CA, 0x03ED713C},
    {0x4C090AC5, 0x36515112}, {0xBC40D42B, 0xB3842A60}, {0xCFE29D72, 0x2FB0A599},
    {0x7E38CEC9, 0x326456FA}, {0xEB5102DC, 0x1B313F0A}, {0x112DCF1D, 0x1B313F0A},
    {0xFD469982, 0x1B313F0A}, {0x054CCE5B, 0xFB64FE7C}, {0x2BCEB3A9, 0x7916923B},
    {0xF092C894, 0xBD2CE545}, {0xE8E3BD9C, 0x2B7B7D60}, {0x20658302, 0xB7CF83D9},
    {0x3677E27A, 0xDEA3DAAD}, {0x4A83EA56, 0x0B1D0D6B}, {0x5284BBC5, 0x8C2A356B},
    {0x5C1C251B, 0x0B1D0D6B}, {0x69DCD555, 0xF623E84A}, {0x75E7EF2F, 0xFB248FA5},
    {0x7D90F6B6, 0x8C2A356B}, {0x9980C789, 0xFB248FA5}, {0x9B0A591C, 0xFB248FA5},
    {0xBF0109B1, 0x0B1D0D6B}, {0x89A14D89, 0x89D6A965}, {0x6C3802C3, 0xBD2CE545},
    {0xD7EB7D14, 0xA7F8A299}, {0x38255634, 0x7EEC5F72}, {0xB4CB1E28, 0xF6664E8D},
    {0xD2B2F545, 0x948CB0B1}, {0xD5119343, 0xDD4C14C3}, {0xE9117943, 0x36EE6FAD},
    {0xFE1BBCE7, 0x36EE6FAD}, {0x0C2AD33A, 0x7604C479}, {0x13950C5E, 0xAB2FC8B9},
    {0xF294E839, 0x18B77E6C}, {0xF897565B, 0x731E4202}, {0xD8990A41, 0xA4543023},
    {0x87FB2816, 0x7F157C47}, {0x4371CD4B, 0xFF89859B}, {0xF374F01C, 0xFB765BCB},
    {0xF8A6F064, 0x5FD8DDFF}, {0x3D9491CC, 0x0CB0DB9C}, {0xB25DC118, 0xA53230CB},
    {0x025856DE, 0x5A039E5E}, {0x0AFAF352, 0xDA9951FC}, {0x119EE611, 0x60C2A293},
    {0x20318C3D, 0x9890BE5D}, {0x2077B2FD, 0x5E5D84C0}, {0x311E10A1, 0xB9A5309B},
    {0x3655F989, 0xD410E281}, {0x605DC840, 0xACA5A566}, {0x621F0CF0, 0xB9A5309B},
    {0x75DBFB2A, 0x0000000A}, {0xD008F851, 0xB9A5309B}, {0xD4B48789, 0xE001284A},
    {0xB1E62722, 0xA53230CB}, {0x5999BFCD, 0x0CB0DB9C}, {0x7A9F68A5, 0xC44E6673},
    {0xCD270E61, 0x009EAFAB}};
// These go through CreateObject in one step, without a factory.
constexpr Class kMadeDirectly[] = {
    {0xA24DD4B6, 0xA53230CB}, {0xE8A2813D, 0x0CB0DB9C}, {0xF40BE3DE, 0xFD330CCE},
    {0xCA01541F, 0xFD330CCE}, {0x5B9352E5, 0x64E17921}, {0x7E97CBD7, 0x9EC15E99},
    {0xB685344B, 0x58FAD148}, {0x6DD4FC44, 0x1D40F599}, {0xB4949346, 0x9B7F19F4},
    {0xB4A63A17, 0x554CBC93}, {0x313422C8, 0x5E5D84C0}, {0xA8B8B2F5, 0x5A039E5E},
    {0x769225D4, 0xD410E281}, {0xBCEB4377, 0x71845EBF}, {0x13F7059B, 0x34D95390},
    {0x618FA0F7, 0xF36907D8}, {0x04E8F95B, 0x0E1B5BE9}, {0x665A8512, 0xAC638BDD},
    {0xCD1CBBD3, 0x685437F9}, {0xEA9DF730, 0x36EE6FAD}, {0x2CFF7440, 0x2D08D87C}};
// A row added or lost by accident stops the build here, so the numbers have to be changed along
// with the tables.
static_assert(std::size(kMadeByFactories) == 100 && std::size(kMadeDirectly) == 21);

// Answers each request for proxy credentials with a cancellation, so that no test waits for a
// user.
struct NobodyToAsk : Implements<network_services::IProxyAuthenticationCallback> {
  result_t PromptAuthentication(std::uint32_t, network_services::ProxySettings*) override {
    return eCancelled;
  }
};

// The assertion on the result leaves this function alone, so the loops of the caller go on with
// the next class. It must come first, because the object may be null after a failure.
void ExpectWorking(result_t made, const ObjectPtr<IObject>& object, iid_t telling) {
  ASSERT_EQ(made, sOk) << ResultCodeToText(made);
  ObjectPtr<IObject> other;
  EXPECT_EQ(QueryInterface(object.get(), other), sOk);
  other.reset();
  // The id is known only at run time, so the query goes to the object directly; the helper above
  // takes the id from the pointer's type.
  EXPECT_EQ(object->QueryInterface(telling, other.RefVoid()), sOk);
  other.reset();
  // An object that says yes to any id would pass the queries above, but not this one.
  EXPECT_EQ(object->QueryInterface(0x12345678, other.RefVoid()), eNoInterface);
}

TEST(Classes, AllMakeAnObjectAndLeaveNoneAlive) {
  // This second handle to the module outlives the host, so that it can still be asked once the
  // host is gone.
  const host::Module module;
  // Stands outside the block so that it outlives the root and its plugin.
  varnel::ReportStore reports;
  {
    host::Host host;
    // What only a real host can have: a user to ask, and the older framework.
    host.Provide<network_services::IProxyAuthenticationCallback>(MakeObject<NobodyToAsk>());
    const auto root = MakeObject<varnel::FakeRoot>();
    varnel::AddReportPlugin(*root, reports);
    host.Provide<IGRootProvider>(root);

    for (const auto [id, telling] : kMadeByFactories) {
      // Adds the class id in hexadecimal to each failure, since the line number is the same for
      // the whole table.
      SCOPED_TRACE(testing::Message() << std::hex << id);
      ObjectPtr<IObjectFactory> factory;
      EXPECT_EQ(host.module().GetObjectFactory(host.locator(), id, factory), sOk);
      // A missing factory fails the test but does not hide the results of the classes after it.
      if (!factory) continue;
      ObjectPtr<IObject> object;
      // The object is taken by reference, so it is read inside ExpectWorking, after CreateInstance
      // has filled it. Passed by value, it could be copied while still empty, as the order of
      // arguments is not fixed.
      ExpectWorking(factory->CreateInstance(host.locator(), telling, object.RefVoid()), object,
                    telling);
      ObjectPtr<IShutdown> end;
      // Objects that offer a shutdown get it before their last pointer here goes; for the others
      // the query fails and nothing is called.
      if (object && Succeeded(QueryInterface(object.get(), end))) end->Shutdown();
    }
    for (const auto [id, telling] : kMadeDirectly) {
      SCOPED_TRACE(testing::Message() << std::hex << id);
      ObjectPtr<IObject> object;
      ExpectWorking(host.module().CreateObject(id, {.locator = host.locator()}, object), object,
                    telling);
    }
    // The pointers of the loops are gone, but the host still keeps the module in use. This shows
    // that the count works, without which the check after the block would prove little.
    EXPECT_FALSE(module.CanUnload());
  }
  EXPECT_TRUE(module.CanUnload());
}

}  // namespace
}  // namespace oxu
