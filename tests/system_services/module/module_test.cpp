#include <gtest/gtest.h>
#include <oxu/filesystem_services/file_information.h>
#include <oxu/filesystem_services/hash_calculator.h>
#include <oxu/filesystem_services/packed_io.h>
#include <oxu/filesystem_services/shared_file.h>
#include <oxu/host/host.h>
#include <oxu/security_services/principals.h>
#include <oxu/system_services/memory_monitor.h>
#include <oxu/system_services/performance_manager.h>
#include <oxu/system_services/system_information.h>

namespace oxu {
namespace {

TEST(SystemServices, AreMadeByTheModule) {
  const host::Host host;
  EXPECT_TRUE(host.Make<ISharedFileAccessorFactory>(CLSID_SharedFileAccessorFactory));
  EXPECT_TRUE(host.Make<IPackedIoUnpacker>(CLSID_PackedIo));
  EXPECT_TRUE(host.Make<IHashCalculator2>(CLSID_HashCalculator));
  EXPECT_TRUE(host.Make<IIconExtractor>(CLSID_FileInformationExtractor));
  EXPECT_TRUE(host.Make<ISystemInformation>(CLSID_SystemInformation));
  EXPECT_TRUE(host.Make<IProcessPerformanceControl>(CLSID_PerformanceManager));
  EXPECT_TRUE(host.Make<ISessionPrincipalProvider>(CLSID_PrincipalProvider));
  EXPECT_TRUE(host.Make<IPrincipalEnumerator>(CLSID_ProfileEnumerator));
}

TEST(SystemServices, TheKitHasOnePerformanceManager) {
  const host::Host host;
  host.Get<IPerformanceManager>()->EnableRestrictions();
  ObjectPtr<IPerformanceScope> scope;
  ASSERT_EQ(host.Get<IThreadPerformanceControl>()->EnterScenario(nullptr, scope.Ref()), sOk);
  EXPECT_EQ(scope->Leave(), sOk);
}

TEST(SystemServices, TheMemoryMonitorWorksOnTheRealProcess) {
  const host::Host host;
  const auto monitor = host.Make<IMemoryMonitor>(CLSID_MemoryMonitor);
  QueryInterfaceOrThrow<IMemoryMonitorSettings>(monitor.get())->SetSettings({.samplingPeriod = 1});
  EXPECT_EQ(monitor->SetActive(true), sOk);
  std::uint64_t size = 0, uptime = 0;
  EXPECT_EQ(monitor->GetWorkingSetSize(&size), sOk);
  EXPECT_GT(size, 1u << 20);
  EXPECT_EQ(monitor->TrimWorkingSet(), sOk);
  EXPECT_EQ(host.Get<ISystemUptime>()->GetTimeSinceStart(&uptime), sOk);
  EXPECT_GT(uptime, 0u);
}

}  // namespace
}  // namespace oxu
