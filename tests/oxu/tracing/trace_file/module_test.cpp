// The classes as a host gets them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <oxu/host/module.h>
#include "oxu/runtime/trace/prefix_tracer.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"
#include "trace_lines.h"

namespace oxu {
namespace {

// Creates each class through the loaded module, as a host would, and asks the object for the
// interfaces its users rely on.
TEST(TraceModuleTest, AnswersTheInterfacesOfItsClasses) {
  constexpr struct {
    clsid_t id;
    iid_t interfaces[3];
  } kClasses[] = {
      {CLSID_Tracer, {ITracer::Id, ITraceSinkHolder::Id, ILevelReference::Id}},
      {CLSID_ConsoleChannel, {ITraceChannelLevel::Id, ITraceChannel::Id}},
      {CLSID_SplitterChannel, {ITraceChannel::Id, ITraceSplitter::Id}},
      {CLSID_MappedFileChannelFactory, {IFileChannelCreator::Id, IFileChannelFactory::Id}},
      {CLSID_QueuedFileChannelFactory, {IFileChannelCreator::Id, IFileChannelFactory::Id}},
      {CLSID_RotatingFileChannelFactory,
       {IRotatingFileChannelFactory::Id, IRotatingFileChannelFactory2::Id}},
      {CLSID_FormattingChannel, {ITraceChannel::Id, IFormattingChannel::Id}},
      {CLSID_MemoryRingChannel, {ITraceChannelLevel::Id, ITraceChannel::Id}},
      {CLSID_DebugOutputChannel, {ITraceChannelLevel::Id, ITraceChannel::Id}},
  };
  const host::Module module(OXU_MODULE_PATH);
  TestServices services;
  for (const auto& [id, interfaces] : kClasses) {
    ObjectPtr<IObject> object;
    ASSERT_EQ(module.Create(services.locator.get(), FactoryClass{id}, object), sOk)
        << std::hex << id;
    for (const iid_t interface : interfaces) {
      ObjectPtr<IObject> found;
      EXPECT_EQ(object->QueryInterface(interface, found.RefVoid()), sOk) << std::hex << id;
    }
    // The object must not pass for its own factory.
    EXPECT_EQ(object->QueryInterface(IObjectFactory::Id, ObjectPtr<IObject>().RefVoid()),
              eNoInterface);
    // The object of this round still lives, so the module has to stay loaded. After the loop each
    // one has been released, and the answer changes.
    EXPECT_FALSE(module.CanUnload());
  }
  EXPECT_TRUE(module.CanUnload());
}

// Sends one line the whole way: from a prefix tracer to the tracer, through the formatting channel
// and into a rotating file.
TEST(TraceModuleTest, LineGoesFromTracerToFile) {
  const TemporaryFolder folder;
  const host::Module module(OXU_MODULE_PATH);
  TestServices services;
  IServiceLocator* const locator = services.locator.get();
  {
    ObjectPtr<ITracer> tracer;
    ObjectPtr<ITraceSinkHolder> holder;
    ObjectPtr<IFormattingChannel> formatting;
    ObjectPtr<ITraceChannel> first, file;
    ObjectPtr<IRotatingFileChannelFactory2> factory;
    ASSERT_EQ(module.Create(locator, CLSID_Tracer, tracer), sOk);
    ASSERT_EQ(module.Create(locator, CLSID_FormattingChannel, formatting), sOk);
    ASSERT_EQ(module.Create(locator, CLSID_RotatingFileChannelFactory, factory), sOk);
    ASSERT_EQ(QueryInterface(tracer.get(), holder), sOk);
    // SetSink takes an ITraceChannel, so the formatting channel is needed under this second
    // interface as well.
    ASSERT_EQ(QueryInterface(formatting.get(), first), sOk);

    SimpleRotatingFileChannelSettings settings;
    settings.base_name = u"host";
    settings.folder = folder.Name("none");
    // An ordinary file with this name stands where the folder should be, so the folder can't be
    // made and CreateSimple fails. The folder "logs" doesn't exist either, but there nothing is in
    // the way.
    folder.Write("none", "");
    EXPECT_EQ(factory->CreateSimple(&settings, false, nullptr, 0, file.Ref()), eInvalidPathName);
    EXPECT_TRUE(services.tracer->Contains("Can't create trace channel: "));
    settings.folder = folder.Name("logs");
    ASSERT_EQ(factory->CreateSimple(&settings, false, "Host", 0, file.Ref()), sOk);
    // The chain is joined from its end, so it is complete before the tracer gets its sink and the
    // first line comes.
    formatting->SetNext(file.get());
    holder->SetSink(first.get());
    Trace(MakePrefixTracer("dnsclnt", tracer), kTraceInfo) << "-> Resolve " << 7;
  }
  // The block has released all objects of the module. This also closed the file, so its footer can
  // be expected below.
  EXPECT_TRUE(module.CanUnload());
  // The channel chooses the file's name from the base name, so the test takes the entry it finds
  // in the folder.
  const auto entry = *std::filesystem::directory_iterator(folder.path() / "logs");
  // The 12 characters are a time such as 09:07:03.042. No format was set, so time, thread and
  // level come from the default one, and "dnsclnt" from the prefix tracer.
  EXPECT_THAT(folder.Read("logs/" + entry.path().filename().string()),
              testing::ContainsRegex("Host\r\n\r\n[0-9:.]{12}\t0x[0-9a-f]+\tINF\tdnsclnt\t"
                                     "-> Resolve 7\r\nEnd of trace file"));
}

}  // namespace
}  // namespace oxu
