// The classes as a host gets them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "../temporary_folder.h"
#include "host/module.h"
#include "host/service_locator.h"
#include "oxu/trace/prefix_tracer.h"
#include "trace_lines.h"

namespace oxu {
namespace {

TEST(TraceModuleTest, AnswersTheInterfacesOfItsClasses) {
  constexpr struct {
    clsid_t id;
    iid_t interfaces[3];
  } kClasses[] = {
      {0x16FAFD30, {ITracer::Id, ITraceSinkHolder::Id, ILevelReference::Id}},
      {0x45D26B24, {ITraceChannelLevel::Id, ITraceChannel::Id}},
      {0x9EC3658A, {ITraceChannel::Id, ITraceSplitter::Id}},
      {0x50BCFEFB, {IFileChannelCreator::Id, IFileChannelFactory::Id}},
      {0xB493890B, {IFileChannelCreator::Id, IFileChannelFactory::Id}},
      {0xC916B7E2, {IRotatingFileChannelFactory::Id, IRotatingFileChannelFactory2::Id}},
      {0x3D3C6B28, {ITraceChannel::Id, IFormattingChannel::Id}},
      {0xD175B2A3, {ITraceChannelLevel::Id, ITraceChannel::Id}},
      {0x9E242D65, {ITraceChannelLevel::Id, ITraceChannel::Id}},
  };
  const host::Module module(OXU_MODULE_PATH);
  host::Services services;
  for (const auto& [id, interfaces] : kClasses) {
    ObjectPtr<IObject> object;
    ASSERT_EQ(module.Create(services.locator.get(), id, object), sOk) << std::hex << id;
    for (const iid_t interface : interfaces) {
      ObjectPtr<IObject> found;
      EXPECT_EQ(object->QueryInterface(interface, found.RefVoid()), sOk) << std::hex << id;
    }
    EXPECT_EQ(object->QueryInterface(IObjectFactory::Id, ObjectPtr<IObject>().RefVoid()),
              eNoInterface);
    EXPECT_FALSE(module.CanUnload());
  }
  EXPECT_TRUE(module.CanUnload());
}

TEST(TraceModuleTest, LineGoesFromTracerToFile) {
  const TemporaryFolder folder;
  const host::Module module(OXU_MODULE_PATH);
  host::Services services;
  IServiceLocator* const locator = services.locator.get();
  {
    ObjectPtr<ITracer> tracer;
    ObjectPtr<ITraceSinkHolder> holder;
    ObjectPtr<IFormattingChannel> formatting;
    ObjectPtr<ITraceChannel> first, file;
    ObjectPtr<IRotatingFileChannelFactory2> factory;
    ASSERT_EQ(module.Create(locator, 0x16FAFD30, tracer), sOk);
    ASSERT_EQ(module.Create(locator, 0x3D3C6B28, formatting), sOk);
    ASSERT_EQ(module.Create(locator, 0xC916B7E2, factory), sOk);
    ASSERT_EQ(QueryInterface(tracer.get(), holder), sOk);
    ASSERT_EQ(QueryInterface(formatting.get(), first), sOk);

    SimpleRotatingFileChannelSettings settings;
    settings.base_name = u"host";
    settings.folder = folder.Name("none");
    folder.Write("none", "");
    EXPECT_EQ(factory->CreateSimple(&settings, false, nullptr, 0, file.Ref()), eInvalidPathName);
    EXPECT_TRUE(services.tracer->Contains("Can't create trace channel: "));
    settings.folder = folder.Name("logs");
    ASSERT_EQ(factory->CreateSimple(&settings, false, "Host", 0, file.Ref()), sOk);
    formatting->SetNext(file.get());
    holder->SetSink(first.get());
    Trace(MakePrefixTracer("dnsclnt", tracer), kTraceInfo) << "-> Resolve " << 7;
  }
  EXPECT_TRUE(module.CanUnload());
  const auto entry = *std::filesystem::directory_iterator(folder.path() / "logs");
  EXPECT_THAT(folder.Read("logs/" + entry.path().filename().string()),
              testing::ContainsRegex("Host\r\n\r\n[0-9:.]{12}\t0x[0-9a-f]+\tINF\tdnsclnt\t"
                                     "-> Resolve 7\r\nEnd of trace file"));
}

}  // namespace
}  // namespace oxu
