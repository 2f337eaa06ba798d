#include <oxu/host/persistent_file.h>

#include <sys/resource.h>

#include <map>

#include <gtest/gtest.h>

#include <oxu/host/host.h>
#include <oxu/services/persistent_storage.h>
#include <oxu/services/scheduler.h>

#include "support/temporary_folder.h"

namespace oxu::host {
namespace {

constexpr schedule_receiver_id_t kReceiver = {1};

std::size_t CountSchedules(IScheduler& scheduler) {
  vector_t<ScheduleDescriptor> schedules;
  EXPECT_EQ(scheduler.GetSchedules(kReceiver, &schedules), sOk);
  return schedules.size();
}

TEST(PersistentFile, ADamagedOneIsSetAside) {
  const TemporaryFolder folder;
  const HostOptions options{.data_folder = folder.path()};
  {
    const Host host(options);
    SecondsSchedule hourly;
    hourly.periodInSeconds = 3600;
    EXPECT_EQ(host.Get<IScheduler>()->SetSchedule(kReceiver, 7, anyptr_t(hourly)), sOk);
    ObjectPtr<IStorage> own;
    EXPECT_EQ(host.Get<IPersistentStorage>()->AddNode("own", own.Ref()), sOk);
  }
  const std::string whole = folder.Read("persistent.xml");
  const auto replaced = [&whole](std::string_view old, std::string_view by) {
    std::string text = whole;
    return text.replace(text.find(old), old.size(), by);
  };
  std::string deep = "</descriptor>";
  for (int level = 0; level < 200; ++level) deep = "<a>" + deep.insert(deep.size() - 13, "</a>");
  const struct {
    const char* what;
    std::string text;
    std::size_t schedules;
    bool has_own;
  } kCases[] = {
      {"whole", whole, 1, true},
      {"deep", replaced("</descriptor>", deep), 1, true},
      {"empty", "", 0, false},
      {"cut", whole.substr(0, whole.size() / 2), 0, false},
      {"zeros", std::string(whole.size(), '\0'), 0, false},
      {"bad number", replaced("scheduleId=\"7\"", "scheduleId=\"x\""), 0, true},
      {"unknown record", replaced("descriptor unique_id=\"", "descriptor unique_id=\"1"), 0, true},
  };
  for (const auto& [what, text, schedules, has_own] : kCases) {
    SCOPED_TRACE(what);
    std::filesystem::remove(folder.path() / "persistent.xml.bak");
    folder.Write("persistent.xml", text);
    for (int start = 0; start < 2; ++start) {
      const Host host(options);
      EXPECT_EQ(CountSchedules(*host.Get<IScheduler>()), schedules);
      ObjectPtr<IStorage> own;
      EXPECT_EQ(host.Get<IPersistentStorage>()->GetNode("own", own.Ref()) == sOk, has_own);
    }
    const bool is_damaged = schedules == 0 && !text.empty();
    EXPECT_EQ(folder.Read("persistent.xml.bak"), is_damaged ? text : "");
  }
}

TEST(PersistentFile, ProcessesKeepEachOthersSchedules) {
  const TemporaryFolder folder;
  const HostOptions options{.data_folder = folder.path()};
  const auto set = [](const Host& host, std::uint32_t id, std::uint32_t period) {
    SecondsSchedule schedule;
    schedule.periodInSeconds = period;
    EXPECT_EQ(host.Get<IScheduler>()->SetSchedule(kReceiver, id, anyptr_t(schedule)), sOk);
  };
  const auto periods = [&] {
    const Host host(options);
    std::map<std::uint32_t, std::uint32_t> found;
    vector_t<ScheduleDescriptor> schedules;
    EXPECT_EQ(host.Get<IScheduler>()->GetSchedules(kReceiver, &schedules), sOk);
    for (const ScheduleDescriptor& each : schedules) {
      found[each.scheduleId] = each.schedule.get_if<SecondsSchedule>()->periodInSeconds;
    }
    return found;
  };
  using Periods = std::map<std::uint32_t, std::uint32_t>;
  const types::variant_t one(std::uint64_t{1});
  {
    const Host reader(options);  // there is no file yet
    reader.Get<IPersistentStorage>();
    const Host first(options);
    first.Get<IScheduler>();
    const Host second(options);
    set(second, 1, 100);
    EXPECT_EQ(second.Get<IPersistentStorage>()->SetValue("value", &one, nullptr), sOk);
  }
  EXPECT_EQ(periods(), (Periods{{1, 100}}));
  {
    const Host first(options);
    first.Get<IScheduler>();
    {
      const Host second(options);
      set(second, 1, 101);
      set(second, 2, 200);
    }
    EXPECT_EQ(periods(), (Periods{{1, 101}, {2, 200}}));
    set(first, 3, 300);
  }
  EXPECT_EQ(periods(), (Periods{{1, 101}, {2, 200}, {3, 300}}));
  {
    const Host first(options), second(options);
    second.Get<IScheduler>();
    EXPECT_EQ(first.Get<IScheduler>()->RemoveSchedule(kReceiver, 2), sOk);
    set(second, 3, 301);
  }
  EXPECT_EQ(periods(), (Periods{{1, 101}, {3, 301}}));
  {
    const Host first(options), second(options);
    first.Get<IScheduler>();
    set(second, 1, 102);
    set(second, 3, 302);
    set(first, 1, 103);
    EXPECT_EQ(first.Get<IScheduler>()->RemoveSchedule(kReceiver, 3), sOk);
  }
  EXPECT_EQ(periods(), (Periods{{1, 103}, {3, 302}}));
  {
    const Host first(options);
    const auto storage = first.Get<IPersistentStorage>();
    set(Host(options), 1, 104);
    ObjectPtr<IStorage> node = storage;
    for (const char* const delivered : {"", "lastDeliveryTimeForStorage", "", "executionCount"}) {
      ObjectPtr<IStorage> below;
      ASSERT_EQ(node->GetNode(0u, below.Ref()), sOk);
      node = below;
      if (*delivered) {
        ASSERT_EQ(node->SetValue(delivered, &one, nullptr), sOk);
      }
    }
    EXPECT_EQ(storage->Flush(), sOk);
  }
  EXPECT_EQ(periods(), (Periods{{1, 104}, {3, 302}}));
  {
    const Host reader(options);
    reader.Get<IScheduler>();
    const Host writer(options);
    ObjectPtr<IStorage> own;
    EXPECT_EQ(writer.Get<IPersistentStorage>()->AddNode("own", own.Ref()), sOk);
    set(Host(options), 1, 105);
  }
  EXPECT_EQ(periods(), (Periods{{1, 105}, {3, 302}}));
  {
    const Host host(options);
    const auto storage = host.Get<IPersistentStorage>();
    ObjectPtr<IStorage> own;
    EXPECT_EQ(storage->GetNode("own", own.Ref()), sOk);
    types::variant_t value;
    EXPECT_EQ(storage->GetValue("value", &value, nullptr), sOk);
    rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &limit), 0);
    for (const rlim_t size : {rlim_t{0}, limit.rlim_cur}) {  // the disk is full, and then no more
      const rlimit now{size, limit.rlim_max};
      ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &now), 0);
      storage->RemoveNode("schedules");
      EXPECT_EQ(Succeeded(storage->Flush()), size != 0);
    }
  }
  EXPECT_EQ(periods(), Periods());
}

}  // namespace
}  // namespace oxu::host
