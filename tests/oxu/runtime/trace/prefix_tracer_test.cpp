#include "oxu/runtime/trace/prefix_tracer.h"

#include <gtest/gtest.h>

#include <string>

#include "oxu/runtime/process/live_objects.h"
#include "support/collecting_tracer.h"

namespace oxu {
namespace {

TEST(PrefixTracer, PutsTheTagInFrontWithinTheSameBuffer) {
  const auto host = MakeObject<CollectingTracer>(kTraceNotable);
  const ObjectPtr<ITracer> tracer = MakePrefixTracer("cache", host);

  TraceBuffer line;
  EXPECT_EQ(tracer->GetBuffer(kTraceInfo, &line, 512), eNotMatched);
  EXPECT_EQ(tracer->GetBuffer(kTraceInfo, nullptr, 0), eTraceLevelProhibited);

  const std::string long_text(2000, 'x');
  Trace(tracer, kTraceNotable) << "text";
  Trace(tracer, kTraceNotable) << "long " << long_text;
  ASSERT_EQ(host->lines().size(), 2u);
  EXPECT_EQ(host->lines()[0].text, "cache\ttext");
  EXPECT_EQ(host->lines()[0].level, kTraceNotable);
  EXPECT_EQ(host->lines()[1].text, "cache\tlong " + long_text);
}

TEST(PrefixTracer, NestsWithTheInnerTagFirst) {
  const auto host = MakeObject<CollectingTracer>(kTraceNotable);
  const ObjectPtr<ITracer> client = MakePrefixTracer("dnsclnt", host);
  const ObjectPtr<ITracer> cache = MakePrefixTracer("cache", client);
  Trace(cache, kTraceNotable) << std::string(600, 'x');
  Trace(cache, kTraceInfo) << "unwanted";
  ASSERT_EQ(host->lines().size(), 1u);
  EXPECT_EQ(host->lines()[0].text, "dnsclnt\tcache\t" + std::string(600, 'x'));

  ObjectPtr<ITracePrefix> prefix;
  ASSERT_EQ(QueryInterface(cache.get(), prefix), sOk);
  EXPECT_STREQ(prefix->GetPrefix(), "cache\t");
}

TEST(PrefixTracer, LivesAndCountsAsAnObject) {
  const auto host = MakeObject<CollectingTracer>();
  const int before = ModuleObjectCounter;
  EXPECT_EQ(MakePrefixTracer("", host).get(), host.get());
  {
    const ObjectPtr<ITracer> tracer = MakePrefixTracer("cache", host);
    EXPECT_EQ(ModuleObjectCounter, before + 1);
  }
  EXPECT_EQ(ModuleObjectCounter, before);
  EXPECT_FALSE(MakePrefixTracer("cache", nullptr));
}

TEST(NullTracer, WantsNothingAndNeverDies) {
  const ObjectPtr<ITracer> tracer(NullTracer::Get());
  Trace(tracer, kTraceAlways) << "text";
  ObjectPtr<ITracer> again;
  EXPECT_EQ(QueryInterface(tracer.get(), again), sOk);
  EXPECT_EQ(again.get(), NullTracer::Get());
  ObjectPtr<ILevelReference> level;
  EXPECT_EQ(QueryInterface(tracer.get(), level), eNoInterface);
}

}  // namespace
}  // namespace oxu
