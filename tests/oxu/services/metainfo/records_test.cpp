// The described records of the runtime and the system services, as stored data and peers know them.
#include <cstdio>
#include <string>

#include <gtest/gtest.h>
#include <oxu/memory/cache_limits.h>
#include <oxu/runtime/records/credentials.h>
#include <oxu/runtime/records/error_report.h>
#include <oxu/serialization/address_records.h>
#include <oxu/services/schedule.h>
#include <oxu/threading/thread_settings.h>

namespace oxu {
namespace {

// What one descriptor has to say. The fields are kept as a single text in the form that FieldsOf
// writes, so a whole table can be compared at once and a mismatch prints both versions.
struct ExpectedRecord {
  // The table is constinit, so this has to be a constant expression. A descriptor that needed code
  // to run at start-up would stop the file from compiling.
  DescriptorCell descriptor;
  // Without namespaces: error_report::Event is plain Event.
  const char* name;
  // The same number stands as the type of fields that hold such a record. SourceLocation has
  // 0x1E8927A6, and the sourceLocation field of Error shows 1E8927A6 as its type, so a changed id
  // has to be changed in both places.
  serid_t serid;
  const char* fields;  // name:type, and :flags when there are any, in hexadecimal
};

// Constant data: complete before any code runs.
constinit const ExpectedRecord kRecords[] = {
    {DescriptorOf<error_report::Event>, "Event", 0x48365FB0, "name:21 context:1C75E492:12000"},
    {DescriptorOf<error_report::Error>, "Error", 0x2E45E966,
     "componentId:BEF53F3B:20010000 severity:12 what:21 sourceLocation:1E8927A6:20010000 "
     "callStack:3DE0E0C0:20010000 properties:1C75E492:12000"},
    {DescriptorOf<error_report::SourceLocation>, "SourceLocation", 0x1E8927A6, "file:21 line:12"},
    {DescriptorOf<error_report::CallStack>, "CallStack", 0x3DE0E0C0,
     "stackFrames:13:2000 loadedModules:917526CD:12000 pid:13"},
    {DescriptorOf<error_report::Property>, "Property", 0x1C75E492,
     "semanticCode:12 name:21 value:28"},
    {DescriptorOf<error_report::LoadedModule>, "LoadedModule", 0x917526CD,
     "name:21 id:21 loadedAddress:13 imageSize:13"},
    {DescriptorOf<error_report::ComponentId>, "ComponentId", 0xBEF53F3B, "name:21 version:21"},
    {DescriptorOf<Credentials>, "Credentials", 0x300C1B62,
     "userName:F:8000200F password:F:8000200F"},

    {DescriptorOf<ip_endpoint_t>, "ip_endpoint_t", 0x0202D02F, ":202D02F:60010000"},
    {DescriptorOf<ipv4_endpoint_t>, "ipv4_endpoint_t", 0xFADBE59C, ":FADBE59C:60010000"},
    {DescriptorOf<ipv6_endpoint_t>, "ipv6_endpoint_t", 0x16E07B03, ":16E07B03:60010000"},
    {DescriptorOf<ip_network_t>, "ip_network_t", 0x9ED26D30, ":9ED26D30:60010000"},
    {DescriptorOf<ipv6_t>, "ipv6_t", 0x5B61765E, ":5B61765E:60010000"},
    {DescriptorOf<ipv4_t>, "ipv4_t", 0x58E5A230, ":58E5A230:60010000"},
    {DescriptorOf<ip_t>, "ip_t", 0xB1550054, ":B1550054:60010000"},
    {DescriptorOf<ipv4_network_t>, "ipv4_network_t", 0x2549B7ED, ":2549B7ED:60010000"},
    {DescriptorOf<ipv6_network_t>, "ipv6_network_t", 0x7D250E2C, ":7D250E2C:60010000"},
    {DescriptorOf<mac48_address_t>, "mac48_address_t", 0xB5A0CBE9, "address:6E547F42:20010000"},
    {DescriptorOf<mac64_address_t>, "mac64_address_t", 0x5381C7B1, "address:B028788:20010000"},
    {DescriptorOf<mac48_value_type>, "mac48_value_type", 0x6E547F42, "addr:F:4000"},
    {DescriptorOf<mac64_value_type>, "mac64_value_type", 0x0B028788, "addr:F:4000"},
    {DescriptorOf<port_range_t>, "port_range_t", 0x434BF2C1, "start:11 end:11"},

    {DescriptorOf<ThreadPoolSettings>, "ThreadPoolSettings", 0x8447E76F,
     "minimumThreads:12 maximumThreads:12 taskQueueMaxLength:12 idleTimeout:12 "
     "asyncReservation:26"},
    {DescriptorOf<ThreadPoolParams>, "ThreadPoolParams", 0x31752E60,
     "MinimumThreads:12 MaximumThreads:12 DefaultThreadPriority:12 AllowTerminating:26 "
     "TerminateTimeout:12 YieldTimeout:12 TasksQueueMaxLen:12 MaxIdleTimeout:12"},
    {DescriptorOf<ThreadManagerSettings>, "ThreadManagerSettings", 0xB169848C,
     "maximumThreads:12 idleTimeout:12"},

    {DescriptorOf<ScheduleConditions>, "ScheduleConditions", 0xE3E842C7,
     "from:12 duration:12 weekDays:F monthDays:12 scheduleFrom:27 scheduleTo:27"},
    {DescriptorOf<ScheduleBase>, "ScheduleBase", 0xA27CC0F9,
     "flags:12 executionCount:12 postponeTime:12 conditions:E3E842C7:20010000 timeType:12"},
    {DescriptorOf<DailySchedule>, "DailySchedule", 0x8AFDEF28,
     "(null):A27CC0F9:20040080 periodInDays:12 timeOfDay:12"},
    {DescriptorOf<ExactTimeSchedule>, "ExactTimeSchedule", 0x5AAF69C8,
     "(null):A27CC0F9:20040080 exactTime:27"},
    {DescriptorOf<MonthlySchedule>, "MonthlySchedule", 0xA8860BAE,
     "(null):A27CC0F9:20040080 monthDays:12 timeOfDay:12"},
    {DescriptorOf<OnStartSchedule>, "OnStartSchedule", 0x6E3FBE91,
     "(null):A27CC0F9:20040080 delayInSeconds:12"},
    {DescriptorOf<SecondsSchedule>, "SecondsSchedule", 0x874A7FAA,
     "(null):A27CC0F9:20040080 periodInSeconds:12"},
    {DescriptorOf<WeeklySchedule>, "WeeklySchedule", 0xD6426858,
     "(null):A27CC0F9:20040080 weekDays:F timeOfDay:12"},
    {DescriptorOf<ScheduleDescriptor>, "ScheduleDescriptor", 0x141C3D6C,
     "scheduleReceiverId:F:4000 scheduleId:12 schedule:A27CC0F9:30000"},
    {DescriptorOf<ScheduleEntry>, "ScheduleEntry", 0xD5974E38,
     "schedule:141C3D6C:20010000 lastDeliveryTimeForStorage:27 isDisabled:26"},
    {DescriptorOf<SchedulerSettings>, "SchedulerSettings", 0xFA494D3A,
     "asyncConcurrentSchedulesProcessing:26"},

    {DescriptorOf<MemoryCacheSettings2>, "MemoryCacheSettings2", 0x554BA3B3,
     "minimumCacheSize:13 maximumCacheSize:13 shrinkAgeLimit:12"},
    {DescriptorOf<MemoryCacheSettings3>, "MemoryCacheSettings3", 0x224C9325,
     "minimumCacheSize:13 physicalMemoryPercentageLimit:12 absoluteCacheLimit:13 "
     "shrinkAgeLimit:12"},
};

// Writes the fields in the order of the table, with one space between them and none at the ends.
// The order is part of the comparison, so two swapped fields count as a difference. A descriptor
// without fields gives an empty text.
std::string FieldsOf(const StructureDescriptor& descriptor) {
  std::string text;
  // The table carries no length; the end entry is what stops the walk, and it is not written
  // itself.
  for (const FieldEntry* field = descriptor.fields; !field->IsEnd(); ++field) {
    if (!text.empty()) text += ' ';
    // Room for the longest case: two colons, two numbers of at most eight hexadecimal digits and
    // the closing null make 19.
    char type[24];
    // Flags of zero are left out, so a plain field reads file:21 while one with flags reads
    // context:1C75E492:12000. Leading zeros are not written either: the serid 0x0B028788 appears
    // as B028788 in the field of mac64_address_t.
    std::snprintf(type, sizeof(type), field->flags != 0 ? ":%X:%X" : ":%X", field->type,
                  field->flags);
    // A null name and an empty one must stay apart. The entry of a base has a null name and reads
    // (null):A27CC0F9:20040080, whereas the field of ipv4_t has an empty name and reads
    // :58E5A230:60010000.
    text += field->name ? field->name : "(null)";
    text += type;
  }
  return text;
}

// The checks don't stop at the first mismatch, so one run reports all the records that differ. The
// name is compared first without a label because it is the label of the other two.
TEST(Records, HaveTheirIdsAndFields) {
  for (const ExpectedRecord& expected : kRecords) {
    EXPECT_STREQ(expected.descriptor->name, expected.name);
    EXPECT_EQ(expected.descriptor->serid, expected.serid) << expected.name;
    // Adding, removing, renaming, reordering or retyping a field, or changing its flags, fails
    // here. Offsets and sizes are not in the text, so a change of layout alone goes unnoticed.
    EXPECT_EQ(FieldsOf(*expected.descriptor), expected.fields) << expected.name;
  }
}

// What the field tables can't show.
TEST(Records, HaveTheirDefaults) {
  // The conditions belong to the ScheduleBase part, so these defaults are seen through a derived
  // schedule that sets nothing of its own.
  const WeeklySchedule schedule;
  // The seven lowest bits are set here and the thirty-one lowest in monthDays, as many as a week
  // and the longest month have days. A default of zero would have no bit set at all.
  EXPECT_EQ(schedule.conditions.weekDays, 0x7F);
  EXPECT_EQ(schedule.conditions.monthDays, 0x7FFFFFFFu);
  EXPECT_EQ(schedule.conditions.duration, 0u);
  // A fresh entry has a time that doesn't count as valid, so it can be told from one with a real
  // delivery time.
  EXPECT_FALSE(ScheduleEntry().lastDeliveryTimeForStorage.IsValid());
  EXPECT_EQ(ThreadPoolParams().MaximumThreads, 8u);
}

}  // namespace
}  // namespace oxu
