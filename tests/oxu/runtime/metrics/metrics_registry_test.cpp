/*
 * Checks a metrics registry, built by CreateMetricsRegistry on top of test services, through its
 * public interface. The tests create metrics through factories, change them through FindMetric or
 * a collect callback, and then run Collect with a visitor that turns each snapshot into a line of
 * text. What the registry reports about its own scrape is kept apart from those lines, because it
 * includes a duration that differs from run to run. The remaining cases cover names already in
 * use, raised errors, callbacks that fail or leave, a visitor that stops early, and use from
 * several threads.
 */
#include "oxu/runtime/metrics/metrics_registry.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include <oxu/runtime/exception.h>

#include "support/test_services.h"

namespace oxu {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// Writes down what a scrape hands out.
class Visitor : public IMetricVisitor {
 public:
  // The order of the kinds in this line comes from the loops here and not from the registry; only
  // the order within one kind is the registry's.
  bool VisitGroup(const GroupSnapshot& group) override {
    std::string text = "group " + Name(group.metric) + " age " + std::to_string(group.age) + ":";
    for (const auto& member : group.summaries) text += " " + Name(member.metric);
    for (const auto& member : group.entry_lists) text += " " + Name(member.metric);
    for (const auto& member : group.values) text += " " + Name(member.metric);
    for (const auto& member : group.timed_values) text += " " + Name(member.metric);
    for (const auto* member : group.opaques) text += " " + Name(member);
    return Add(text);
  }
  bool VisitSummary(const SummarySnapshot& summary) override {
    std::string text = "summary " + Name(summary.metric) + " " + std::to_string(summary.count) +
                       " " + std::to_string(summary.sum) + ":";
    for (const auto& quantile : summary.quantiles) text += " " + std::to_string(quantile.estimate);
    return Add(text);
  }
  bool VisitOpaque(const OpaqueMetric& opaque) override {
    return Add("opaque " + Name(&opaque) + " " + std::to_string(opaque.data[0]));
  }
  bool VisitEntryList(const EntryListSnapshot& list) override {
    std::string text = "entries " + Name(list.metric) + " age " + std::to_string(list.age) + ":";
    // One number per entry is enough to tell entries apart: {1, 2, 3} and {4, 5, 6} come out as "3
    // 6".
    for (const auto& entry : list.entries) text += " " + std::to_string(entry.values[2]);
    return Add(text);
  }
  bool VisitValue(const ValueSnapshot& value) override {
    // Values under this prefix go to separate lists and do not count towards stop_after, so tests
    // can compare lines exactly. The cast below holds only while each value under the prefix is a
    // ScrapeMetric.
    if (Name(value.metric).starts_with("oxu.telemetry.metrics_registry.")) {
      about_scrape.push_back(static_cast<const ScrapeMetric*>(value.metric));
      about_scrape_ids.push_back(about_scrape.back()->id);
      about_scrape_values.push_back(value.value);
      return true;
    }
    return Add("value " + Name(value.metric) + " " + std::to_string(value.value));
  }
  bool VisitTimedValue(const TimedValueSnapshot& value) override {
    return Add("timed " + Name(value.metric) + " age " + std::to_string(value.age) + " " +
               std::to_string(value.value));
  }

  // Number of lines after which the visitor asks the scrape to end. The default lies above the 400
  // lines of the largest test, so a scrape runs through unless a test lowers it.
  std::size_t stop_after = 1000;
  std::vector<std::string> lines;
  std::vector<const ScrapeMetric*> about_scrape;
  std::vector<std::uint32_t> about_scrape_ids;
  std::vector<std::int64_t> about_scrape_values;

 private:
  static std::string Name(const Metric* metric) { return metric->name.c_str(); }
  // The line that reaches the limit is still stored: with stop_after 1 the first call keeps its
  // line and returns false.
  bool Add(std::string line) {
    lines.push_back(std::move(line));
    return lines.size() < stop_after;
  }
};

class MetricsRegistryTest : public ::testing::Test {
 protected:
  void CreateValue(const char* name) {
    // The factory holds name by reference, so it has to run before CreateValue returns.
    registry->CreateMetric(name, nullptr, [&] { return std::make_unique<ValueMetric>(name); });
  }
  // How many callbacks a scrape says it ran.
  std::int64_t CountCallbacks() {
    // This is a full scrape, so it also runs the registered callbacks. The count is the second
    // value the registry gives about itself; at() throws if there are fewer than two.
    Visitor visitor;
    EXPECT_EQ(registry->Collect(&visitor), sOk);
    return visitor.about_scrape_values.at(1);
  }

  // Must stay above registry: the initializer below uses the locator, and members are destroyed in
  // reverse order, so the registry goes before its services.
  TestServices host;
  ObjectPtr<IMetricsRegistry> registry = [&] {
    const ConstructionContext context{.locator = host.locator.get()};
    // Adopt takes over the reference that the factory function returns. The query then gets a
    // reference of its own, which keeps the registry alive when object goes away at the end of the
    // lambda.
    const auto object = ObjectPtr<IObject>::Adopt(CreateMetricsRegistry(context));
    ObjectPtr<IMetricsRegistry> found;
    EXPECT_EQ(QueryInterface(object.get(), found), sOk);
    return found;
  }();
};

// The kinds are created in one order and expected in the reverse one, groups last, so the scrape
// order cannot simply follow creation. Within a kind the expected order is that of creation: b
// before a.
TEST_F(MetricsRegistryTest, ScrapeReadsEveryKindInOrderAndThenDescribesItself) {
  using std::chrono_literals::operator""h;
  // Both factors belong to the quantile 0.5 with an error of 0.01: 2 * 0.01 / 0.5 = 0.04.
  const vector_t<TargetQuantile> median{{0.5, 0.04, 0.04}};
  // 2.9 seconds back in nanoseconds. The expected age is 2, so the fraction is cut off and not
  // rounded.
  const std::int64_t some_time_ago = MetricTime() - 2'900'000'000;

  registry->CreateMetric("group", nullptr, [&] {
    auto group = std::make_unique<MetricGroup>("group");
    group->summaries.emplace_front("s", median, 1, 1h);
    group->entry_lists.emplace_front("e");
    // Added at the front, so v2 has to come first for the group to list v1 before v2.
    group->values.emplace_front("v2");
    group->values.emplace_front("v1");
    group->timed_values.emplace_front("t");
    group->opaques.emplace_front("o");
    return group;
  });
  registry->CreateMetric("summary", nullptr, [&] {
    auto summary = std::make_unique<SummaryMetric>("summary", median, 1, 1h);
    // The values below go straight into a bucket, past whatever would keep the totals, so count
    // and sum are set by hand: three values, 30 + 10 + 20 = 60.
    summary->count = 3;
    summary->sum = 60;
    CkmsQuantiles& bucket = summary->window.buckets[0];
    // The values stay unsorted in the buffer and no InsertBatch follows, so the scrape itself has
    // to take them in before it can give the estimate 10.
    for (const int value : {30, 10, 20}) bucket.buffer[bucket.buffer_count++] = value;
    return summary;
  });
  registry->CreateMetric("no values", nullptr, [&] {
    // Without observations the summary still appears, with zero totals and no estimate after the
    // colon.
    return std::make_unique<SummaryMetric>("no values", median, 1, 1h);
  });
  registry->CreateMetric("opaque", nullptr, [] {
    auto opaque = std::make_unique<OpaqueMetric>("opaque");
    opaque->data[0] = 5;
    return opaque;
  });
  registry->CreateMetric("entries", nullptr, [&] {
    auto list = std::make_unique<EntryListMetric>("entries");
    list->creation_time = some_time_ago;
    list->entries = {{{1, 2, 3}}, {{4, 5, 6}}};
    return list;
  });
  CreateValue("b");
  CreateValue("a");
  registry->CreateMetric("timed", nullptr, [&] {
    auto timed = std::make_unique<TimedValueMetric>("timed");
    timed->creation_time = some_time_ago;
    timed->value = -1;
    return timed;
  });
  registry->RegisterCollectCallback(
      [&] { std::get<ValueMetric*>(registry->FindMetric("b", nullptr))->value = 42; });

  Visitor visitor;
  ASSERT_EQ(registry->Collect(&visitor), sOk);
  EXPECT_THAT(visitor.lines, ElementsAre("timed timed age 2 -1", "value b 42", "value a 0",
                                         "entries entries age 2: 3 6", "opaque opaque 5",
                                         "summary summary 3 60: 10", "summary no values 0 0:",
                                         "group group age 0: s e v1 v2 t o"));
  EXPECT_THAT(visitor.about_scrape_ids, ElementsAre(0xA3EEF100u, 0x3BFC164Cu, 0x4314CEC8u));
  EXPECT_EQ(visitor.about_scrape_values.at(1), 1);
  // The text stops at the equals sign because the duration after it varies.
  EXPECT_TRUE(host.tracer->Contains("collect metrics finished: callbacks=1, callbacksDuration="));
}

TEST_F(MetricsRegistryTest, NameIsTakenAcrossAllKinds) {
  CreateValue("requests");
  const MetricRef known = registry->FindMetric("requests", nullptr);

  MetricRef handled;
  registry->CreateMetric(
      "requests", [&](const MetricRef& metric) { handled = metric; },
      []() -> OwnedMetric {
        ADD_FAILURE() << "the metric exists";
        return std::make_unique<OpaqueMetric>("requests");
      });
  EXPECT_EQ(handled, known);
  EXPECT_TRUE(host.tracer->Contains("creating new metrics: name='requests'"));
}

TEST_F(MetricsRegistryTest, MissingMetricsAreRaised) {
  const auto expect = [](const char* text, auto operation) {
    // Only the library's own exception is caught, as the position is part of the check; a
    // different type would leave the lambda and fail the test.
    try {
      operation();
      ADD_FAILURE() << "nothing raised";
    } catch (const exception& error) {
      EXPECT_STREQ(error.position().file, "metrics_registry.cpp");
      EXPECT_NE(std::string(error.what()).find(text), std::string::npos);
    }
  };
  expect("Metric not found", [&] { registry->FindMetric("a", nullptr); });
  expect("Create metric callback returned nullptr", [&] {
    // The pointer has a metric type but is empty, so the registry has to look at the pointer
    // itself and not only at the kind returned.
    registry->CreateMetric("a", nullptr, [] { return std::unique_ptr<ValueMetric>(); });
  });
  CreateValue("a");  // the lock is free again
  registry->FindMetric("a", nullptr);
}

TEST_F(MetricsRegistryTest, CallbacksComeAndGoAndMayFail) {
  int runs = 0;
  const auto count = [&] { ++runs; };
  registry->RegisterCollectCallback([] { throw std::runtime_error("no data today"); });
  const std::int64_t second = registry->RegisterCollectCallback(count);
  registry->RegisterCollectCallback(count);

  // The callback that throws is counted too, hence 3, while the two others each ran once. Its
  // error goes to the trace and Collect still succeeds.
  EXPECT_EQ(CountCallbacks(), 3);
  EXPECT_EQ(runs, 2);
  EXPECT_TRUE(host.tracer->Contains("no data today"));

  registry->UnregisterCollectCallback(second);
  // Removing the same id again has no effect: the count drops by one, from 3 to 2.
  registry->UnregisterCollectCallback(second);
  EXPECT_EQ(CountCallbacks(), 2);

  // Ids are not handed out again. Otherwise the stale id in the next line would remove the new
  // callback, and the count would be 2 instead of 3.
  EXPECT_NE(registry->RegisterCollectCallback(count), second);
  registry->UnregisterCollectCallback(second);
  EXPECT_EQ(CountCallbacks(), 3);
}

TEST_F(MetricsRegistryTest, VisitorEndsTheScrape) {
  CreateValue("a");
  CreateValue("b");
  Visitor visitor;
  visitor.stop_after = 1;
  // Stopping early is not an error, but it also skips the values about the scrape and the closing
  // trace line.
  EXPECT_EQ(registry->Collect(&visitor), sOk);
  EXPECT_THAT(visitor.lines, SizeIs(1));
  EXPECT_THAT(visitor.about_scrape, IsEmpty());
  EXPECT_FALSE(host.tracer->Contains("collect metrics finished"));
}

TEST_F(MetricsRegistryTest, ServesManyThreads) {
  std::atomic<bool> done{false};
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&, thread] {
      for (int i = 0; i < 200; ++i) {
        // Threads 0 and 2 share the even names 0 to 398, threads 1 and 3 the odd names 1 to 399.
        // That makes 400 metrics, each created by two racing threads and raised once by each.
        const std::string name = std::to_string(i * 2 + thread % 2);
        CreateValue(name.c_str());
        std::get<ValueMetric*>(registry->FindMetric(name, nullptr))->value.fetch_add(1);
        // Keeps the callback list changing while the scraper walks through it.
        registry->UnregisterCollectCallback(registry->RegisterCollectCallback([] {}));
      }
    });
  }
  std::thread scraper([&] {
    while (!done) CountCallbacks();
  });
  // The workers finish before done is set, so scrapes overlap with all of their work. The last
  // Collect then runs alone and sees final numbers.
  for (std::thread& thread : threads) thread.join();
  done = true;
  scraper.join();

  Visitor visitor;
  ASSERT_EQ(registry->Collect(&visitor), sOk);
  EXPECT_THAT(visitor.lines, SizeIs(400));
  // A lost update, or a second metric that replaced the first under the same name, would leave a
  // line that ends in 1.
  for (const std::string& line : visitor.lines) EXPECT_TRUE(line.ends_with(" 2")) << line;
}

}  // namespace
}  // namespace oxu
