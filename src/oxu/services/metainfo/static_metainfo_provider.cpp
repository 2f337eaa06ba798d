#include "oxu/services/metainfo/static_metainfo_provider.h"

#include <algorithm>

#include <oxu/memory/cache_limits.h>
#include <oxu/runtime/records/credentials.h>
#include <oxu/runtime/records/disk.h>
#include <oxu/runtime/records/error_report.h>
#include <oxu/serialization/address_records.h>
#include <oxu/services/schedule.h>
#include <oxu/threading/thread_settings.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu {
namespace {

// Callers see the tables in these orders.

constexpr DescriptorCell kScheduleRecords[] = {
    DescriptorOf<ScheduleConditions>,    DescriptorOf<ScheduleBase>,
    DescriptorOf<DailySchedule>,         DescriptorOf<ExactTimeSchedule>,
    DescriptorOf<MonthlySchedule>,       DescriptorOf<OnStartSchedule>,
    DescriptorOf<SecondsSchedule>,       DescriptorOf<WeeklySchedule>,
    DescriptorOf<ScheduleDescriptor>,    DescriptorOf<ScheduleEntry>,
    DescriptorOf<SchedulerSettings>,     DescriptorOf<PhysicalDiskGeometry>,
    DescriptorOf<DiskPartitionLocation>, DescriptorOf<LogicalDriveInfo>,
};

constexpr DescriptorCell kThreadRecords[] = {
    DescriptorOf<ThreadPoolSettings>,
    DescriptorOf<ThreadManagerSettings>,
    DescriptorOf<ThreadPoolParams>,
};

constexpr DescriptorCell kValueRecords[] = {
    DescriptorOf<ipv4_t>,
    DescriptorOf<ipv6_t>,
    DescriptorOf<ip_t>,
    DescriptorOf<ipv4_endpoint_t>,
    DescriptorOf<ipv6_endpoint_t>,
    DescriptorOf<ip_endpoint_t>,
    DescriptorOf<ipv4_network_t>,
    DescriptorOf<ipv6_network_t>,
    DescriptorOf<ip_network_t>,
    DescriptorOf<mac48_address_t>,
    DescriptorOf<mac64_address_t>,
    DescriptorOf<port_range_t>,
    DescriptorOf<Credentials>,
    DescriptorOf<ScheduleConditions>,
    DescriptorOf<ScheduleBase>,
    DescriptorOf<DailySchedule>,
    DescriptorOf<ExactTimeSchedule>,
    DescriptorOf<MonthlySchedule>,
    DescriptorOf<OnStartSchedule>,
    DescriptorOf<SecondsSchedule>,
    DescriptorOf<WeeklySchedule>,
    DescriptorOf<ScheduleDescriptor>,
    DescriptorOf<ScheduleEntry>,
    DescriptorOf<SchedulerSettings>,
    DescriptorOf<ThreadManagerSettings>,
    DescriptorOf<ThreadPoolSettings>,
    DescriptorOf<MemoryCacheSettings2>,
    DescriptorOf<MemoryCacheSettings3>,
};

constexpr DescriptorCell kErrorReportRecords[] = {
    DescriptorOf<error_report::ComponentId>,    DescriptorOf<error_report::Property>,
    DescriptorOf<error_report::SourceLocation>, DescriptorOf<error_report::LoadedModule>,
    DescriptorOf<error_report::CallStack>,      DescriptorOf<error_report::Error>,
    DescriptorOf<error_report::Event>,
};

}  // namespace

result_t StaticMetaInfoProvider::GetSerIds(vector_t<serid_t>* out) {
  return Guarded([&] {
    out->resize(table_.size());
    std::ranges::transform(table_, out->begin(), &StructureDescriptor::serid);
  });
}

result_t StaticMetaInfoProvider::GetMetaInfo(serid_t serid, const StructureDescriptor** out) {
  const auto found = std::ranges::find(table_, serid, &StructureDescriptor::serid);
  if (found == table_.end()) return eNotFound;
  *out = *found;
  return sOk;
}

ScheduleMetaInfoProvider::ScheduleMetaInfoProvider(IServiceLocator*)
    : StaticMetaInfoProvider(kScheduleRecords) {}
ThreadMetaInfoProvider::ThreadMetaInfoProvider(IServiceLocator*)
    : StaticMetaInfoProvider(kThreadRecords) {}
ValueMetaInfoProvider::ValueMetaInfoProvider(IServiceLocator*)
    : StaticMetaInfoProvider(kValueRecords) {}
ErrorReportMetaInfoProvider::ErrorReportMetaInfoProvider(IServiceLocator*)
    : StaticMetaInfoProvider(kErrorReportRecords) {}

IObject* CreateErrorReportMetaInfoProvider(const ConstructionContext& context) {
  return static_cast<IMetaInfoCatalog*>(
      Object<ErrorReportMetaInfoProvider>::New(context.locator).relinquish());
}

}  // namespace oxu
