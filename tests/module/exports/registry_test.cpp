/*
 * Loads a registry file into the module's own registry, watches a key, changes a value and saves
 * the file again. The change travels from SetValue through the monitor's callback into a promise
 * on which the test waits.
 */
#include <gtest/gtest.h>

#include <future>

#include <oxu/serialization/registry_storage.h>
#include <oxu/services/handle_monitor.h>

#include <oxu/host/module.h>
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace oxu {
namespace {

// All that a host does with the registry, through the three exports alone.
TEST(RegistryTest, HostsFillWatchAndKeepTheRegistry) {
  const TemporaryFolder folder;
  const TestServices services;
  const host::Module module(OXU_MODULE_PATH);
  {
    ObjectPtr<IRegistryStorageFactory> registry;
    ObjectPtr<IRegistryFile> file;
    ObjectPtr<IStorage> proxy;
    ASSERT_EQ(module.Create(services.locator.get(), CLSID_RegistryStorageFactory, registry), sOk);
    ASSERT_EQ(QueryInterface(registry.get(), file), sOk);
    // Numbers after dword: are hexadecimal, so the port starts as 0x50 = 80.
    const std::u16string settings = folder.Write(
        "settings.reg",
        "Windows Registry Editor Version 5.00\n[HKEY_CURRENT_USER\\Proxy]\n\"Port\"=dword:50\n");
    ASSERT_EQ(file->Load(settings.c_str()), sOk);
    ASSERT_EQ(registry->OpenRegistryStorage("hkcu\\Proxy", proxy.Ref(), false), sOk);

    ObjectPtr<IObject> monitor;
    ObjectPtr<IRegistryChangeMonitor> changes;
    ASSERT_EQ(module.CreateObject(CLSID_HandleMonitor, {}, monitor), sOk);
    ASSERT_EQ(QueryInterface(monitor.get(), changes), sOk);
    std::promise<std::uint32_t> port;
    // The callback holds references to port and proxy, so both must outlive the watch. It asks for
    // "port" although the value is "Port", since names ignore case. A second call would make
    // set_value throw.
    const KeyWatch watch = changes->WatchKey(proxy.get(), false, kKeyChangeValues, [&] {
      variant_t value = std::uint32_t{0};
      EXPECT_EQ(proxy->GetValue("port", &value, nullptr), sOk);
      port.set_value(*value.get_if<std::uint32_t>());
    });
    const variant_t value = std::uint16_t{8080};
    ASSERT_EQ(proxy->SetValue("Port", &value, nullptr), sOk);
    EXPECT_EQ(port.get_future().get(), 8080u);
    EXPECT_TRUE(changes->CloseWatch(watch.event));

    ASSERT_EQ(file->Save(settings.c_str()), sOk);
    // The 16-bit 8080 is saved as a dword of eight hexadecimal digits, 0x1f90.
    EXPECT_NE(folder.Read("settings.reg").find("\"Port\"=dword:00001f90"), std::string::npos);
  }
  // The block above has released its objects, without which the module could not be unloaded.
  EXPECT_TRUE(module.CanUnload());
}

}  // namespace
}  // namespace oxu
