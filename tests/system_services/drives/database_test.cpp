/*
 * Checks, with SQLite files made on the spot, how the drive database is searched and how the store
 * that serves it chooses, copies and replaces its file. The fixture names two temporary folders in
 * the environment, fills them through Deliver, and judges the outcome by the version a store
 * reports. A store works on a private copy with the prefix qmrt_temp_drives_, so counting such
 * files shows what was left behind. In the update tests VerifyUpdate has to come before
 * HandleUpdate, which makes the switch.
 */
#include <unistd.h>

#include <gtest/gtest.h>

#include "support/sqlite/shell.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"
#include "system_services/drives/database/mask.h"
#include "system_services/drives/database/updatable_database.h"

namespace oxu::drives {
namespace {

class DrivesDb : public testing::Test {
 protected:
  DrivesDb() {
    services_.environment->Set(u"Data", data_.path().u16string());
    services_.environment->Set(u"BaseFolder", base_.path().u16string());
  }

  // Removes the previous file first, because the schema has to be run in an empty database.
  static std::filesystem::path Deliver(const TemporaryFolder& folder, const std::string& rows) {
    const auto path = folder.path() / "drives.db";
    std::filesystem::remove(path);
    EXPECT_EQ(Sql(path, "PRAGMA synchronous = OFF;" + (kDriveDatabaseSchema + rows)), "");
    return path;
  }
  // The major number is in the upper 32 bits: 0x200000000 + 5 is read back as 2.5.
  static std::string Version(std::uint64_t minor) {
    return "INSERT INTO Version VALUES(" + std::to_string(0x200000000 + minor) + ", 'new');";
  }
  static int Copies(const TemporaryFolder& folder) {
    int count = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
      count += entry.path().filename().native().starts_with("qmrt_temp_drives_");
    }
    return count;
  }
  static std::string VersionOf(UpdatableDatabase& store) {
    DatabaseVersion version;
    const result_t result =
        store.Read([&](auto& database) { return database.GetVersion(version); });
    if (result == eNotInitialized) return "none";
    return std::to_string(version.major) + "." + std::to_string(version.minor);
  }
  UpdatableDatabase Start() { return {services_.tracer, *services_.environment}; }

  TestServices services_;
  TemporaryFolder data_, base_;
  const vector_t<UpdatedCategory> update_ = {{u"other", {}}, {u"QMRT", {{u"drives.db"}}}};
};

TEST_F(DrivesDb, FindsTheFirstRowThatMatches) {
  DriveDatabase database(services_.tracer);
  // Row ids follow the order of insertion, from 1. Row 1 has a broken model mask and row 2 has
  // NULL, so neither matches though '%' fits the name, and the search has to go on past them.
  ASSERT_EQ(database.Open(Deliver(base_, R"(
      INSERT INTO UsbDevice VALUES(1921, 21863, '', 31);
      INSERT INTO Device VALUES('%', '([', '', 0, 0), ('%', NULL, '', 0, 0),
          ('Disk%', 'Disk \d+', 'F[12]', 7, 8), ('Disk%', 'Disk (1|2)', NULL, 0, 0);
      INSERT INTO AttributeDescriptor VALUES(7, 9, 1, 1), (7, 9, 17179869189, -1), (7, 256, 1, 1),
          (7, -1, 1, 1), (6, 10, 1, 1);
      INSERT INTO HealthFormula VALUES(8, 3, -0.5, 30), (8, 14, 0.25, 0);)")
                              .u16string()),
            sOk);
  // A mask has to fit the whole text, case included: F11 fails F[12] and falls through to row 4,
  // whose firmware mask is NULL, while "Disk 1x" and "disk 1" find nothing.
  const struct {
    const char *model, *firmware;
    std::uint64_t row;
  } cases[] = {{"Disk 1", "F1", 3}, {"Disk 1", "F11", 4}, {"Disk 1", "", 4},
               {"disk 1", "F1", 0}, {"Disk 1x", "F1", 0}, {"' OR 1 --", "", 0}};
  for (const auto& [model, firmware, row] : cases) {
    DeviceMatch match;
    EXPECT_EQ(database.FindDevice(model, firmware, match), row ? sOk : eNotFound) << model;
    EXPECT_EQ(match.deviceRowId, row) << model << firmware;
    EXPECT_EQ(match.formula.size(), row == 3 ? 2u : 0u);
  }
  EXPECT_TRUE(services_.tracer->Contains("device 1 has invalid model mask"));
  // Patterns prone to runaway backtracking or size, back references and the like are refused as
  // invalid, not reported as a mere mismatch.
  for (const char* const mask :
       {"(([A-Z0-9 ]+)*)*x", "(?:.+){1000}", "\\1*", "(.)\\2", "(?#why?).*",
        "((((((((((((((((((((.*)*)*)*)*)*)*)*)*)*)*)*)*)*)*)*)*)*)*)*)*"}) {
    EXPECT_EQ(MatchMask(mask, "SAMSUNG MZVLB1T0HBLR"), MaskMatch::kInvalidMask) << mask;
  }

  DeviceMatch match;
  ASSERT_EQ(database.FindDevice("Disk 77", "F2", match), sOk);
  // 17179869189 is 4 * 2^32 + 5: the type is the low half and the extension the high one. The
  // later row for attribute 9 wins over the earlier.
  EXPECT_EQ(match.descriptors[9].type, 5u);
  EXPECT_EQ(match.descriptors[9].extension, 4u);
  EXPECT_EQ(match.descriptors[9].readMode, ~0ull);
  // The row for attribute 10 belongs to set 6, while this device uses set 7.
  EXPECT_EQ(match.descriptors[10].type, 0u);
  EXPECT_EQ(match.formula[0].weight, -0.5);
  EXPECT_EQ(match.formula[0].limit, 30u);

  UsbDeviceMatch bridge;
  EXPECT_EQ(database.FindUsbDevice(1921, 1, bridge), eNotFound);
  ASSERT_EQ(database.FindUsbDevice(1921, 21863, bridge), sOk);
  EXPECT_EQ(bridge.controllerType, 31u);
}

TEST_F(DrivesDb, ComesFromTheFirstFolderWithASoundOne) {
  const auto version = [&] {
    UpdatableDatabase store = Start();
    return VersionOf(store);
  };
  EXPECT_EQ(version(), "none");
  Deliver(base_, "");
  EXPECT_EQ(version(), "1.0");
  Deliver(data_, Version(5));
  EXPECT_EQ(version(), "2.5");
  // Data is preferred to BaseFolder until its file is damaged.
  DamagePage(data_.path() / "drives.db", 3);
  EXPECT_EQ(version(), "1.0");
  Deliver(base_, "DROP TABLE Device;");
  EXPECT_EQ(version(), "none");
  Sql(Deliver(base_, ""), "PRAGMA journal_mode = WAL;");
  EXPECT_EQ(version(), "none");
  EXPECT_EQ(Copies(data_) + Copies(base_), 0);
}

TEST_F(DrivesDb, SweepsOnlyTheCopiesThatNobodyHolds) {
  Deliver(base_, "");
  // A leftover that no store holds. The second start must remove neither the first store's copy
  // nor its own, which makes two.
  base_.Write("qmrt_temp_drives_LEFT", "");
  const UpdatableDatabase first = Start(), second = Start();
  EXPECT_EQ(Copies(base_), 2);
}

TEST_F(DrivesDb, IsCopiedElsewhereWhenItsFolderIsNotWritable) {
  std::filesystem::permissions(Deliver(base_, Version(5)), std::filesystem::perms(0444));
  std::filesystem::permissions(base_.path(), std::filesystem::perms(0555));
  // Permissions don't bind root, so the test drops to another user id for as long as the store
  // lives.
  const bool root = geteuid() == 0;
  ASSERT_TRUE(!root || seteuid(65534) == 0);
  {
    UpdatableDatabase store = Start();
    EXPECT_EQ(VersionOf(store), "2.5");
    EXPECT_EQ(Copies(base_), 0);
  }
  ASSERT_TRUE(!root || seteuid(0) == 0);
  // The folder must be writable again before it can be emptied and removed.
  std::filesystem::permissions(base_.path(), std::filesystem::perms::owner_all);
}

TEST_F(DrivesDb, IsSwitchedOnlyToAVerifiedOne) {
  Deliver(base_, Version(1));
  UpdatableDatabase store = Start();
  const auto after_switch = [&] {
    store.HandleUpdate();
    EXPECT_EQ(Copies(base_), 1);
    return VersionOf(store);
  };
  Deliver(base_, Version(2));
  // Category names are compared with their case. In the next call the category fits but drives.db
  // isn't listed, so it succeeds with nothing to switch to.
  EXPECT_EQ(store.VerifyUpdate({{u"qmrt", {{u"drives.db"}}}}), eNotFound);
  EXPECT_EQ(store.VerifyUpdate({{u"QMRT", {{u"other.db"}}}}), sOk);
  EXPECT_EQ(after_switch(), "2.1");

  EXPECT_EQ(store.VerifyUpdate(update_), sOk);
  store.RollbackUpdate();
  EXPECT_EQ(after_switch(), "2.1");

  EXPECT_EQ(store.VerifyUpdate(update_), sOk);
  EXPECT_EQ(VersionOf(store), "2.1");
  EXPECT_EQ(after_switch(), "2.2");

  base_.Write("drives.db", std::string(8192, 'Z'));
  EXPECT_EQ(store.VerifyUpdate(update_), eUnspecified);
  EXPECT_EQ(after_switch(), "2.2");
}

}  // namespace
}  // namespace oxu::drives
