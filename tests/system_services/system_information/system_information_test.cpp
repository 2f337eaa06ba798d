#include <sys/stat.h>
#include <sys/sysmacros.h>

#include "platform/key_tree/key_tree.h"
#include "platform/process/os_info.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"
#include "system_services/system_information/system_information_impl.h"
#include "system_services/system_information/version_record.h"

namespace oxu {
namespace {

namespace fs = std::filesystem;
using Answer = std::pair<result_t, std::string>;

class SystemInformationTest : public testing::Test {
 protected:
  SystemInformationTest() {
    Object<SystemInformationImpl>::CreateInstance(services_.locator.get(), system_,
                                                  platform::MachineIdentity(sysfs_.path()));
  }
  void Set(const std::string& name, const std::string& value) {
    fs::create_directories((sysfs_.path() / name).parent_path());
    sysfs_.Write(name, value + "\n");
  }
  Answer Get(std::uint32_t kind) {
    types::variant_t value = true;
    const result_t result = system_->GetValue(kind, &value);
    if (auto* wide = value.get_if<wstring_t>()) return {result, std::string(text::ToUtf8(*wide))};
    if (auto* narrow = value.get_if<string_t>()) return {result, std::string(*narrow)};
    return {result, "tag " + std::to_string(value.tag())};
  }

  TestServices services_;
  TemporaryFolder sysfs_;
  ObjectPtr<SystemInformationImpl> system_;
};

TEST_F(SystemInformationTest, NamesTheRunningSystemUnlessTheHostGivesARecord) {
  EXPECT_EQ(Get(kSystemOsVendor), Answer(sOk, platform::GetOsInfo().name));
  EXPECT_EQ(Get(kSystemOsProduct), Answer(sOk, "Linux"));
  EXPECT_EQ(Get(kSystemConstantOne), Answer(sOk, "tag 9"));
  EXPECT_EQ(Get(4), Answer(eNotSupported, "tag 0"));
  EXPECT_EQ(Get(7), Answer(eNotImplemented, "tag 0"));

  using platform::KeyValue;
  platform::Key key(platform::KeyRoot::kLocalMachine);
  ASSERT_FALSE(key.Create(u"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion",
                          platform::kKeyReadWrite, &key));
  for (const auto& [name, number] : {std::pair{u"PlatformId", 2u},
                                     {u"MajorVersion", 10},
                                     {u"BuildNumber", 19045},
                                     {u"ProductType", 1}}) {
    ASSERT_FALSE(key.SetValue(name, KeyValue::OfNumber(number)));
  }
  ASSERT_FALSE(key.SetValue(u"EditionID", KeyValue::OfText(u"Core")));
  EXPECT_EQ(Get(kSystemOsVersionName), Answer(sOk, "10"));
  EXPECT_EQ(Get(kSystemOsEdition), Answer(sOk, "Core"));
  ASSERT_FALSE(key.DeleteValue(u"PlatformId"));
}

TEST(VersionRecord, GivesNameEditionAndServicePack) {
  const std::pair<VersionRecord, const char*> cases[] = {
      {{2, 10, 0, 22000, 0, 0, 0, 1}, "11||"},
      {{2, 10, 0, 17763, 0, 0, 0, 3}, "2019|Server|"},
      {{2, 10, 0, 26100, 0, 0, 0, 2}, "2025|Server|"},
      {{.major = 10,
        .product_type = 3,
        .edition_id = u"ServerRdsh",
        .product_name = u"10 Enterprise multi-session"},
       "10|Enterprise multi-session|"},
      {{2, 6, 1, 0, 1, 0, 0, 1, 4}, "7|Enterprise|Service Pack 1"},
      {{2, 6, 1, 0, 0, 0, 0x21, 2}, "2011|Small Business Server Domain Controller|"},
      {{2, 6, 4, 0, 0, 0, 0x01, 3}, "6.4|Server Standard Edition|"},
      {{2, 5, 2, 0, 2, 1, 0x8000, 3}, "|Home Server|Service Pack 2.1"},
      {{2, 5, 1, 0, 0, 0, 0, 1, 0, 1, 1}, "XP|Media Center Edition|"},
      {{2, 5, 0, 0, 0, 0, 0x02, 3}, "2000|Advanced Server|"},
      {{2, 11, 0, 0, 0, 0, 0, 3}, "11.0||"},
  };
  for (const auto& [r, words] : cases) {
    EXPECT_STREQ(
        text::ToUtf8(VersionNameOf(r) + u"|" + EditionOf(r) + u"|" + ServicePackOf(r)).c_str(),
        words);
  }
}

TEST_F(SystemInformationTest, ReadsTheFirmwareAndFallsBackOnTheHost) {
  struct Provider : Implements<IMachineIdProvider> {
    result_t GetMachineId(string_t* id) override { return *id = "host's", sOk; }
  };
  EXPECT_EQ(Get(kSystemMachineUuid), Answer(eNotFound, ""));
  services_.locator->Set<IMachineIdProvider>(MakeObject<Provider>());
  EXPECT_EQ(Get(kSystemMachineUuid), Answer(sOk, "host's"));
  Set("class/dmi/id/product_uuid", "1234");
  EXPECT_EQ(Get(kSystemMachineUuid), Answer(sOk, "1234"));

  Set("class/dmi/id/board_name", "Board");
  for (const auto& [serial, answer] : {std::pair{"77", Answer(sOk, "Board77")},
                                       {"nONe", {eNotFound, ""}},
                                       {"", {eUnspecified, ""}}}) {
    Set("class/dmi/id/board_serial", serial);
    EXPECT_EQ(Get(kSystemMainboardId), answer);
  }
}

TEST_F(SystemInformationTest, TakesTheFirstRealAdapter) {
  const auto add = [&](std::string name, const char* index, const char* type, const char* address) {
    Set("class/net/" + name + "/ifindex", index);
    Set("class/net/" + name + "/type", type);
    Set("class/net/" + name + "/address", address);
  };
  add("lo", "1", "772", "00:00:00:00:00:00");
  add("sit0", "2", "776", "00:00:00:00");
  EXPECT_EQ(Get(kSystemAdapterAddress), Answer(eNotFound, ""));
  add("bridge", "10", "1", "02:00:00:00:00:01");
  add("eth0", "3", "1", "0a:1b:2c:3d:4e:5f");
  EXPECT_EQ(Get(kSystemAdapterAddress), Answer(sOk, "0A:1B:2C:3D:4E:5F"));
}

TEST_F(SystemInformationTest, FollowsAVolumeDownToItsDisk) {
  string_t id;
  EXPECT_EQ(system_->GetDriveDiskId(u"/dev/null", &id), eInvalidArgument);
  EXPECT_EQ(system_->GetDriveDiskId(u"Q:", &id), eInvalidArgument);

  struct stat file;
  ASSERT_EQ(stat("/dev/null", &file), 0);
  const fs::path slaves =
      sysfs_.path() / "dev/block" /
      (std::to_string(major(file.st_dev)) + ':' + std::to_string(minor(file.st_dev))) / "slaves";
  fs::create_directories(slaves);
  fs::create_directory_symlink(sysfs_.path() / "sda/sda2", slaves / "sda2");
  Set("sda/sda2/partition", "2");
  Set("sda/device/model", "Stick");
  EXPECT_EQ(system_->GetDriveDiskId(u"/dev/null", &id), eNotFound);
  Set("idVendor", "0781");  // of a USB bridge that the disk is behind
  Set("serial", "USB-9");
  EXPECT_EQ(system_->GetDriveDiskId(u"/dev/null", &id), sOk);
  EXPECT_STREQ(id.c_str(), "USB-9");
  Set("sda/device/vpd_pg80", std::string("\0\x80\0\x09  XY-12  ", 13));
  EXPECT_EQ(system_->GetDriveDiskId(u"/dev/null", &id), sOk);
  EXPECT_STREQ(id.c_str(), "XY-12");
  Set("sda/serial", "bad\1");
  EXPECT_EQ(system_->GetDriveDiskId(u"/dev/null", &id), eNotFound);
  Set("sda/removable", "1");
  EXPECT_EQ(system_->GetDriveDiskId(u"/dev/null", &id), eInvalidArgument);
}

}  // namespace
}  // namespace oxu
