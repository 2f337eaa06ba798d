#include <gtest/gtest.h>
#include <oxu/host/host.h>
#include <oxu/services/statistics_sender.h>
#include <oxu/system_services/drives/drive_information.h>

#include "support/temporary_folder.h"

namespace oxu {
namespace {

struct CountingStatistics : Implements<IStatisticsSendChecker, IStatisticsSender> {
  result_t NeedToSend(range_t<const char16_t*>, IStatisticsSender** out) override {
    return AddRef(), *out = this, sOk;
  }
  result_t Send(const anyptr_view_t*) override { return ++sent, sOk; }
  result_t Reserved() override { return eNotImplemented; }

  int sent = 0;
};

TEST(DrivesOfThisMachine, AreListedByTheSystem) {
  const host::Host host;
  const auto system = host.Make<ISystemDriveInformation>(CLSID_SystemDriveInformation);
  vector_t<SystemDriveRecord> drives;
  ASSERT_EQ(system->DriveEnumerate(&drives, nullptr), sOk);
  for (const SystemDriveRecord& drive : drives) EXPECT_TRUE(drive.path.starts_with("/dev/"));
}

TEST(DrivesOfThisMachine, AreToldToTheStatisticsOnceThroughTheKitsStorage) {
  host::Host host;
  const auto counter = MakeObject<CountingStatistics>();
  host.Provide<IStatisticsSendChecker>(counter);
  const auto look = [&] {
    const auto service = host.Make<IDriveInformation>(CLSID_DriveInformation);
    vector_t<string_t> descriptors;
    EXPECT_EQ(service->GetAllDrives(&descriptors), sOk);
    for (const string_t& descriptor : descriptors) {
      DriveInformation drive;
      EXPECT_EQ(service->GetDriveInformation(descriptor, &drive), sOk);
      EXPECT_FALSE(drive.model.empty());
    }
    return std::exchange(counter->sent, 0);
  };
  if (look() == 0) GTEST_SKIP() << "No drive here is known only by the system's description";
  EXPECT_EQ(look(), 0);
}

// The host would save them when it ends, over what another process has saved meanwhile.
TEST(DrivesOfThisMachine, AreKnownWithoutTheHostsSettings) {
  const TemporaryFolder folder;
  {
    const host::Host host({.data_folder = folder.path()});
    host.Make<IDriveInformation>(CLSID_DriveInformation);
  }
  EXPECT_FALSE(exists(folder.path() / "persistent.xml"));
}

}  // namespace
}  // namespace oxu
