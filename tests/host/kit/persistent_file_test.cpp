/*
 * Damages persistent.xml in several ways and looks at what a host still finds in it. A first host
 * writes one schedule and one node, then each case puts back a changed copy of that text and
 * starts two hosts on it in turn. Text that can't be read loses both, a bad schedule record loses
 * the schedules but not the node, and a damaged text is kept in persistent.xml.bak.
 */
#include <oxu/host/persistent_file.h>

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
    // The old text must be there, as replace throws for a position of npos.
    return text.replace(text.find(old), old.size(), by);
  };
  const struct {
    const char* what;
    std::string text;
    std::size_t schedules;
    bool has_own;
  } kCases[] = {
      {"whole", whole, 1, true},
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
    // The second start meets what the first left behind, and must neither bring anything back nor
    // replace the .bak.
    for (int start = 0; start < 2; ++start) {
      const Host host(options);
      EXPECT_EQ(CountSchedules(*host.Get<IScheduler>()), schedules);
      ObjectPtr<IStorage> own;
      EXPECT_EQ(host.Get<IPersistentStorage>()->GetNode("own", own.Ref()) == sOk, has_own);
    }
    // An empty file also has no schedules, but nothing in it is worth keeping.
    const bool is_damaged = schedules == 0 && !text.empty();
    EXPECT_EQ(folder.Read("persistent.xml.bak"), is_damaged ? text : "");
  }
}

}  // namespace
}  // namespace oxu::host
