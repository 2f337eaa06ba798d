#include <thread>

#include <sys/resource.h>

#include <gtest/gtest.h>

#include "oxu/runtime/process/os_version.h"
#include "oxu/runtime/process/product_version.h"
#include "oxu/runtime/process/shared_library.h"
#include "oxu/runtime/sync/thread_priority.h"
#include "platform/threads/thread.h"

namespace oxu {
namespace {

TEST(SharedLibrary, RaisesWhatIsMissing) {
  SharedLibrary library;
  try {
    library.Load(u"libabsent_for_sure.so");
    FAIL();
  } catch (const exception& failure) {
    EXPECT_EQ(failure.GetProperty<wstring_t>("oxu.moduleName"),
              wstring_t(u"libabsent_for_sure.so"));
    EXPECT_EQ(failure.GetProperty<std::uint32_t>("os.result"), 126u);
    EXPECT_EQ(failure.GetResultCode(), eModuleNotFound);
    EXPECT_NE(std::string(failure.what()).find("Can't load module"), std::string::npos);
  }
  library.Load(u"libm.so.6");
  EXPECT_EQ(library.GetFunction<double(double)>("cos")(0), 1);
  try {
    library.GetSymbol("absent_for_sure");
    FAIL();
  } catch (const exception& failure) {
    EXPECT_EQ(failure.GetProperty<string_t>("oxu.symbolName"), string_t("absent_for_sure"));
    EXPECT_EQ(failure.GetResultCode(), eSymbolNotFound);
  }
}

TEST(ModuleHandles, FindLoadedLibrariesOnly) {
  UnownedModuleHandle c_library;
  EXPECT_EQ(c_library.Open(u"libc.so.6"), 0u);
  EXPECT_NE(c_library.get(), nullptr);
  EXPECT_EQ(c_library.Open(u"libabsent_for_sure.so"), 126u);

  void* handle = &c_library;
  EXPECT_EQ(GetModuleHandleByAddress(nullptr, &handle), 0u);
  EXPECT_EQ(handle, nullptr);
  EXPECT_EQ(GetModuleHandleByAddress(reinterpret_cast<void*>(&std::exit), &handle), 0u);
  EXPECT_NE(handle, nullptr);
}

TEST(OsVersion, PacksSoThatNumbersOrderLikeVersions) {
  constexpr struct {
    OsVersionInfo version;
    std::uint32_t packed;
  } kCases[] = {{{10, 0, 19045}, 0x0A004A65}, {{6, 1, 7601}, 0x06010000}, {{5, 1, 0}, 0x05010000}};
  for (const auto& [version, packed] : kCases) EXPECT_EQ(PackOsVersion(version), packed);
}

TEST(OsVersion, IsThatOfTheRelease) {
  const OsVersionInfo* version = nullptr;
  if (GetOsVersionInfo(&version) == sOk) {
    EXPECT_EQ(GetWindowsVersion(), PackOsVersion(*version));
  } else {
    EXPECT_THROW(GetWindowsVersion(), CheckResultFailedException);
  }
}

TEST(ProductVersion, IsMadeOfNumbers) {
  const string_t version = GetThisModuleProductVersion();
  EXPECT_EQ(version.find_first_not_of("0123456789."), npos);
  EXPECT_TRUE(version.contains('.'));
}

TEST(ThreadPriority, KnownClassesOnly) {
  std::uint32_t value = 99;
  EXPECT_EQ(QueryCurrentThreadInformation(kThreadPagePriority, &value), sOk);
  EXPECT_EQ(value, 5u);
  EXPECT_EQ(QueryCurrentThreadInformation(1, &value), eNotSupported);
  EXPECT_LE(GetCurrentThreadIoPriority(), 3u);
  EXPECT_EQ(GetCurrentThreadMemoryPriority(), 5u);
}

// A thread can only become less urgent without special rights, so each case goes down from the
// last.
TEST(ThreadPriority, FollowsTheNiceValue) {
  std::thread([] {
    const int start = platform::CurrentThreadNiceValue();
    for (const auto& [nice_value, priority] : {std::pair{0, 0}, {5, -1}, {10, -2}, {19, -15}}) {
      if (nice_value < start) continue;
      setpriority(PRIO_PROCESS, platform::CurrentThreadId(), nice_value);
      EXPECT_EQ(GetCurrentThreadCpuPriority(), priority);
    }
  }).join();
}

TEST(ThreadPriority, IsSetInItsOwnSteps) {
  std::thread([] {
    EXPECT_EQ(SetThreadCpuPriority(3), eInvalidArgument);
    EXPECT_EQ(SetThreadCpuPriority(-15), sOk);
    EXPECT_EQ(getpriority(PRIO_PROCESS, platform::CurrentThreadId()), 19);
  }).join();
}

}  // namespace
}  // namespace oxu
